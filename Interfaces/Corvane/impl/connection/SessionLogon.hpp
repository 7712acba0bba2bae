#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "Authentication/Client/Configuration/Configuration.hpp"
#include "Interfaces/Corvane/impl/connection/AuthenticateData.hpp"

namespace Corvane {

class Connection;
class PhysicalConnection;
struct Diagnostics;

/// One logon over an open physical connection, with the credentials and the allowed methods of its connection: that of
/// the anchor, of a further session, or of a session that moves to a new socket.
///
///     SessionLogon logon(connection, session, diagnostics);
///     if (logon.run(watch) == SessionLogon::Verdict::Session) { ... logon.reply() ... }
///
/// It closes nothing: after any verdict but the one it hoped for, the caller gives the socket up.
class SessionLogon {
public:
    enum class Verdict {
        Session,     ///< The server has opened a session; `reply` describes it.
        Redirect,    ///< The server names another one, in the connection's `LogonData`.
        Reattached,  ///< The server has given the session of `askForReattach` back.
        Refused,     ///< By the server or by the client itself. The reason is in the diagnostics, as for the next.
        Lost,        ///< The server has closed the connection or answered nonsense, or not in time.
    };

    /// Throws `zemtc::bad_alloc`, and `zemtc::invalid_argument` for an unknown name in "authenticationMethods".
    SessionLogon(Connection& connection, PhysicalConnection& session, Diagnostics& diagnostics);

    /// Sends the text of a workload replay along; it may be null.
    void setReplayText(const char* text);
    /// Asks for an existing session in place of a new one. The token must outlive `run`.
    void askForReattach(std::uint64_t sessionID, const void* token, std::size_t tokenLength) noexcept;

    /// Talks to the server, once, and adds the time to that of the running call. Unless it is a reattach, the
    /// connection takes over the method, the cookie and the redirect. Throws `zemtc::bad_alloc`.
    Verdict run(const support::StopWatch& watch);

    /// The reply that opened the session. It lives as long as this object.
    Communication::Protocol::ReplySegment reply() const { return m_data.replyPacket.GetFirstSegment(); }
    /// Whether the session came with warnings, which are in the diagnostics.
    bool hasWarnings() const noexcept { return m_hasWarnings; }
    bool usedCookie() const noexcept { return m_data.sessionCookieLength != 0; }
    bool requestedReplica() const noexcept { return m_data.replicaRequested; }

private:
    void takeOverResults();
    Verdict judgeReply();
    /// Records the entries of the reply's ERROR part, and returns false when one is more than a warning.
    bool readErrorPart();
    Verdict refuse(const char* internalError);

    Connection& m_connection;
    PhysicalConnection& m_session;
    Diagnostics& m_diagnostics;
    std::optional<Authentication::Client::Configuration> m_configuration;
    AuthenticateData m_data;
    bool m_hasWarnings = false;
};

}  // namespace Corvane
