// The two rounds of a password logon on one connection.
#pragma once

#include <optional>

#include "testserver/reply.hpp"
#include "testserver/request.hpp"
#include "testserver/settings.hpp"

namespace testserver {

/// What a client got by logging on.
struct Session {
    std::string user;
    std::string method;
    std::int64_t sessionId = 0;
    std::int32_t connectionId = 0;
    Bytes cookie;  ///< Empty when none was given.
};

class Logon {
public:
    explicit Logon(Settings const& settings) : m_settings(settings) {}

    /// Chooses the first offered method that the user may use, and challenges the client.
    Reply authenticate(Request const& request, Findings& findings);

    /// Judges the client's proof. A challenge is good for one try.
    Reply connect(Request const& request, Findings& findings);

    /// Set from an accepted proof on.
    std::optional<Session> const& session() const { return m_session; }

private:
    struct Attempt {
        std::string user;
        std::string method;
        Challenges challenges;
    };

    /// After it the client has nothing left to do but to close.
    Reply refuse();
    User const* findUser(std::string const& name) const;
    Session openSession(Attempt const& attempt) const;

    Settings const& m_settings;
    std::optional<Attempt> m_attempt;
    std::optional<Session> m_session;
    bool m_refused = false;
};

}  // namespace testserver
