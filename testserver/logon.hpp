// The two rounds of a logon, by any method, on one connection.
#pragma once

#include <optional>

#include "testserver/parameters.hpp"
#include "testserver/reply.hpp"
#include "testserver/request.hpp"
#include "testserver/session_record.hpp"
#include "testserver/shared.hpp"

namespace testserver {

class Logon {
public:
    explicit Logon(Shared& shared) : m_shared(shared), m_settings(shared.settings) {}

    /// Answers DB CONNECT INFO, which may come before the logon.
    Reply locateDatabase(const Request& request, Findings& findings) const;

    /// Chooses the first offered method that the user may use, and challenges the client.
    Reply authenticate(const Request& request, Findings& findings);

    /// Judges the client's proof. A challenge is good for one try.
    Reply connect(const Request& request, Findings& findings);

    /// Whether the latest AUTHENTICATE has shown a valid cookie.
    bool hasShownCookie() const;

    /// Set from an accepted proof on.
    const std::optional<SessionRecord>& session() const { return m_session; }

private:
    struct Attempt {
        std::string user;  ///< As the CONNECT must name it.
        std::string method;
        Challenges challenges;
    };

    /// Whom a proof has shown the client to be, and the method's last words. A new cookie joins them.
    struct Admission {
        std::string user;
        Parameters lastWords = {};
    };

    /// After it the client has nothing left to do but to close.
    Reply refuse();
    const User* findUser(const std::string& name) const;

    // Each returns the data of the reply to an offer, or nothing when the method is not for this client.
    std::optional<Bytes> answerOffer(Attempt& attempt, const Bytes& offer) const;
    std::optional<Bytes> takeCookie(const Attempt& attempt, const Bytes& cookie) const;
    std::optional<Bytes> takeToken(Attempt& attempt, const Bytes& token) const;
    std::optional<Bytes> challengeForCertificate(Attempt& attempt) const;
    Bytes challengeForLdap(Attempt& attempt, const Bytes& offer) const;
    Bytes challengeForScram(Attempt& attempt, const Bytes& offer) const;

    // Each takes the fields of a proof that has the method's shape, and returns nothing unless it is right.
    std::optional<Admission> judge(const Attempt& attempt, const Parameters& proof, std::size_t connection);
    std::optional<Admission> judgeCertificate(const Attempt& attempt, const Parameters& proof) const;
    std::optional<Admission> judgeScram(const Attempt& attempt, const Bytes& proof) const;

    /// Opens the session.
    Reply accept(const std::string& method, Admission admission, const Request& request);

    Shared& m_shared;
    const Settings& m_settings;
    std::optional<Attempt> m_attempt;
    std::optional<SessionRecord> m_session;
    bool m_refused = false;
};

/// The user for whom a token or a certificate in DER belongs to this method; null when there is none.
const User* findBearer(const Settings& settings, const std::string& method, const Bytes& credential);

/// Gives the session a new cookie for its user, which holds in the whole landscape.
void giveCookie(SessionRecord& session, const Shared& shared);

}  // namespace testserver
