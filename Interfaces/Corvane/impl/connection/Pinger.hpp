// The two ways to ask a session whether it still answers. Used under the lock of the connection.
#pragma once

#include <cstdint>

#include "include/Corvane.h"

namespace Corvane {

class Connection;
class PhysicalConnection;

class Pinger {
public:
    explicit Pinger(Connection& connection) noexcept : m_connection(connection) {}
    virtual ~Pinger() = default;

    /// `timeout` is milliseconds; 0 stands for the communication time-out. `usable` tells that the session has not
    /// failed to answer. Errors go to the connection's diagnostics.
    virtual Corvane_Retcode ping(std::int32_t connectionID, std::uint32_t timeout, bool& usable) = 0;

protected:
    Connection& m_connection;
};

/// Sends CLIENT PING. It fails at once on a busy session, and never reconnects.
class PingMessage final : public Pinger {
public:
    using Pinger::Pinger;
    Corvane_Retcode ping(std::int32_t connectionID, std::uint32_t timeout, bool& usable) override;

private:
    Corvane_Retcode exchange(PhysicalConnection& session, std::uint32_t timeout);
};

/// Runs a query, for servers without CLIENT PING. When that leads to a reconnect it succeeds, but clears `usable`.
class PingQuery final : public Pinger {
public:
    /// The text must outlive the pinger.
    explicit PingQuery(Connection& connection, const char* sql = "SELECT 'ping' FROM DUMMY WHERE 1=0") noexcept
        : Pinger(connection), m_sql(sql) {}
    Corvane_Retcode ping(std::int32_t connectionID, std::uint32_t timeout, bool& usable) override;

private:
    const char* m_sql;
};

}  // namespace Corvane
