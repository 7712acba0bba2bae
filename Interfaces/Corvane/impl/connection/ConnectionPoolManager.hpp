// The pools of one environment: an application that connects again with the same server, user, password and properties
// gets a session that is logged on already.
#pragma once

#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectionPool.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "zemt/map.hpp"
#include "zemt/set.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class ConnectProperties;

/// The arguments of a connect. Texts may be null; lengths are bytes or `EncodedString::ZERO_TERMINATED`.
struct ConnectRequest {
    struct Text {
        const char* start;
        long long length;
    };

    Text server;  ///< ASCII, whatever the encoding.
    Text database;
    Text user;
    Text password;
    Corvane_StringEncodingType::Encoding encoding;
    const ConnectProperties& properties;
};

/// Any thread may call it; calls run one at a time, connects included. Its mutex comes before the locks of the idle
/// connections, and nobody who takes it holds the lock of a connection that another thread may want from a pool.
class ConnectionPoolManager : private RuntimeItem {
public:
    struct Loan {
        Connection* connection;  ///< Null when memory runs out.
        Corvane_Retcode result;  ///< Of its connect; CORVANE_OK when none was needed.
    };

    explicit ConnectionPoolManager(Environment& environment);
    /// Destroys all connections, also those that are in use.
    ~ConnectionPoolManager();

    /// Returns `current` (may be null) if that is a connected loan from the same pool, else an idle connection, else a
    /// new one, even if its connect fails. It is in use until `returnConnection`. Throws `zemtc::bad_alloc`.
    Loan getConnection(Connection* current, const ConnectRequest& request);

    /// Takes back a connection that its borrower has closed and unlocked, and removes the borrower's callbacks. From
    /// now on another thread may use or destroy it. Does nothing for one that is not in use.
    void returnConnection(Connection& connection) noexcept;

    std::uint64_t PoolCount();
    std::uint64_t TotalConnectionInUseCount();
    std::uint64_t TotalIdlePooledConnectionsCount();

    /// Destroys all pools and returns the number of their connections; returns -1, and destroys nothing, while a
    /// connection is in use.
    std::int64_t clearAndDestroyConnectionPools() noexcept;

private:
    /// Returns a secure text that two requests share only if either may have the other's session.
    EncodedString createConnectStr(const ConnectRequest& request) const;
    ConnectionPool& poolFor(const EncodedString& key, const ConnectProperties& properties);
    Loan lend(ConnectionPool& pool, const ConnectRequest& request);

    Environment& m_environment;
    SynchronizationClient::SystemMutex m_mutex;
    zemtc::set<Connection*> m_inUse;
    zemtc::map<EncodedString, zemtc::shared_ptr<ConnectionPool>> m_pools;  ///< A pool's id is its address.
};

}  // namespace Corvane
