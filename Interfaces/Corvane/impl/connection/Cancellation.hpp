#pragma once

#include <chrono>
#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// One run of `Connection::cancel`, on another thread than the one that holds the connection. It logs on to the server
/// of the running request with a connection of its own, and has that server cancel the session.
class Cancellation {
public:
    explicit Cancellation(Connection& connection);

    /// Throws `zemtc::bad_alloc`.
    Corvane_Retcode run(bool force, std::uint32_t waitTime);

private:
    using Clock = std::chrono::steady_clock;

    bool reachCancellationPoint(std::uint32_t waitTime);
    void copyLogon();
    void limitAnswers(std::uint32_t waitTime);
    Corvane_Retcode connect();
    /// Returns whether the request had to be aborted.
    bool abortAt(Clock::time_point deadline);

    Connection& m_connection;
    ExecutionRecord::Request m_request;
    std::uint32_t m_answerLimit = 0;  ///< Milliseconds for the logon and for the statement; 0 for no limit.

    // Copied while the connection's thread waits for its reply.
    zemtc::auto_ptr<Connection> m_cancelConnection;
    ConnectProperties m_properties;
    EncodedString m_userName;
    EncodedString m_password;
};

}  // namespace Corvane
