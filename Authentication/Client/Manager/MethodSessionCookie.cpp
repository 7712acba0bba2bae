#include "Authentication/Client/Manager/MethodSessionCookie.hpp"

namespace Authentication::Client {

bool MethodSessionCookie::step(const CodecParameters& /*parameters*/, EvalStatus& status) {
    switch (state()) {
    case State::Initialized:
        if (getLogonName().empty()) {
            return fail(status, "Empty logon name");
        }
        return send(verifier(), State::Completed, EvalStatus::Continue, status);
    case State::Error: return setErrorStatus(status, "");
    default: return send(Crypto::ReferenceBuffer(), State::Authenticated, EvalStatus::Final, status);
    }
}

bool MethodSessionCookie::send(const Crypto::Buffer& value, State next, EvalStatus result, EvalStatus& status) {
    advance(next, result, status);
    if (!encodeRequest(value, "Error writing outputParameters", status)) {
        return false;
    }
    traceState("status=");
    return true;
}

}  // namespace Authentication::Client
