#pragma once

#include "Authentication/Client/Manager/StatefulMethod.hpp"

namespace Authentication::Client {

/// Logs a user on again with the cookie of an earlier logon. It needs a logon name, reads nothing of the server's
/// replies, and reports no error text.
///
///     AUTHENTICATE   name, the cookie followed by the client's id
///     CONNECT        name, an empty parameter
class MethodSessionCookie final : public StatefulMethod {
public:
    using Initiator = MethodSessionCookie;

    explicit MethodSessionCookie(zemtc::allocator& allocator) noexcept
        : StatefulMethod(allocator, MethodType::SessionCookie, METHOD_NAME_SESSIONCOOKIE, nullptr) {}

private:
    bool step(const CodecParameters& parameters, EvalStatus& status) override;
    bool send(const Crypto::Buffer& value, State next, EvalStatus result, EvalStatus& status);
};

}  // namespace Authentication::Client
