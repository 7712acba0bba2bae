#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

class ConnectReply;
class SessionLogon;

/// One attempt to open a further session of a connection, for a statement that belongs on another server.
///
/// A failure never fails the statement. It becomes a routing warning and a remark for the server, starts the back-off
/// of its route, and names the session to use instead.
class SessionOpening {
public:
    SessionOpening(Connection& connection, const Connection::Target& target, Diagnostics& diagnostics) noexcept;
    SessionOpening(const SessionOpening&) = delete;
    SessionOpening& operator=(const SessionOpening&) = delete;
    /// Closes a session that has not joined the set.
    ~SessionOpening();

    /// Returns the id of the new session, or of the one to fall back to, or 0 for the primary one.
    std::int32_t run(bool skipReadinessChecks);

    /// For a hint route that is backing off: says so, and returns the session to fall back to.
    std::int32_t fallBackFromPausedHintRoute();

private:
    std::int32_t open(bool skipReadinessChecks);
    /// Returns whether the route may be taken at all.
    bool checkValidOpenConnection();
    bool isStatementRoutePaused();
    bool isTargetFree();
    void traceEstablished() const;
    std::int32_t logOn(const support::StopWatch& watch);
    std::int32_t evaluateReply(const SessionLogon& logon);
    bool isSameDatabase(ConnectReply& reply);
    /// Returns what is wrong with the server that was reached, or null.
    const char* checkLocation();
    void join(ConnectReply& reply);
    /// Returns why the server has refused the connection's modes; empty when it has not.
    zemtc::string passModes();

    /// The common end of a failed attempt.
    std::int32_t handleOpenConnectionGenericError(const char* text);
    std::int32_t failWithInternalError(const char* text);
    /// Starts or prolongs the pause of the route, and returns the session to fall back to.
    std::int32_t backOff();
    bool refuse(const char* step, const char* reason);

    Connection& m_connection;
    const Connection::Target m_target;
    const RouteKind m_route;
    Diagnostics& m_diagnostics;
    zemtc::smart_ptr<Location> m_location;
    Connection::SessionPtr m_session;
};

}  // namespace Corvane
