// The logon by a token that a third party has issued: a SAML assertion, a logon ticket or a JSON web token.
#pragma once

#include "Authentication/Client/Manager/StatefulMethod.hpp"

namespace Authentication::Client {

/// Sends the token as it is, and learns the user from the server. It refuses to start with a logon name.
///
///     AUTHENTICATE   name, token
///     reply          name, user
///     CONNECT        name, an empty parameter
///     reply          name, session cookie or an empty parameter
class MethodExternalBase : public StatefulMethod {
public:
    /// Whether the token begins with the method's prefix. Nothing else of it is looked at.
    bool verifyTicketPrefix() const override;

protected:
    /// The texts are static. With an empty prefix no token is of this method's kind.
    MethodExternalBase(zemtc::allocator& allocator, MethodType type, const char* name,
                       const char* ticketPrefix) noexcept
        : StatefulMethod(allocator, type, name, name), m_ticketPrefix(ticketPrefix) {}

private:
    bool step(const CodecParameters& parameters, EvalStatus& status) override;
    bool dispatch(const CodecParameters& parameters, EvalStatus& status);
    bool processAuthRequest(EvalStatus& status);
    bool processAuthReply(const CodecParameters& parameters, EvalStatus& status);
    bool processConnectReply(const CodecParameters& parameters, EvalStatus& status);

    const char* const m_ticketPrefix;
};

class MethodSAML final : public MethodExternalBase {
public:
    explicit MethodSAML(zemtc::allocator& allocator) noexcept
        : MethodExternalBase(allocator, MethodType::SAML, METHOD_NAME_SAML, "<") {}
};

class MethodJWT final : public MethodExternalBase {
public:
    explicit MethodJWT(zemtc::allocator& allocator) noexcept
        : MethodExternalBase(allocator, MethodType::JWT, METHOD_NAME_JWT, "ey") {}
};

/// The prefix of a logon ticket belongs to its issuer's format, and is the build's TALVO_LOGON_TICKET_PREFIX.
class MethodOrvikLogon final : public MethodExternalBase {
public:
    using Initiator = MethodOrvikLogon;

    explicit MethodOrvikLogon(zemtc::allocator& allocator) noexcept;

    /// For tests: gives the methods that are made from now on another prefix, a static text. Returns the former one.
    static const char* exchangeTicketPrefix(const char* prefix) noexcept;
};

}  // namespace Authentication::Client
