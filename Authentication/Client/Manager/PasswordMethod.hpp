#pragma once

#include <initializer_list>

#include "Authentication/Client/Manager/StatefulMethod.hpp"

namespace Authentication::Client {

/// The frame of the methods that log on with a password in two round trips. Braces mark a nested collection:
///
///     AUTHENTICATE   name, client challenge
///     reply          name, { the server's challenge }
///     CONNECT        name, { the answer to it }
///     reply          name, { session cookie, ... } or an empty parameter
///
/// A method supplies the answer, and may change the first request and the reading of the last reply.
class PasswordMethod : public StatefulMethod {
protected:
    /// `name` and `label` are static texts.
    PasswordMethod(zemtc::allocator& allocator, MethodType type, const char* name, const char* label) noexcept
        : StatefulMethod(allocator, type, name, label), m_clientChallenge(allocator) {}

    bool step(const CodecParameters& parameters, EvalStatus& status) override;

    // The steps. One that fails returns what `setErrorStatus` does.

    /// Adds what follows the name in the first request.
    virtual void addInitialParameters(CodecParameterCollection& request) const;
    /// Takes the embedded parameters of the first reply and ends with `sendAnswer`.
    virtual bool answerChallenge(const CodecParameters& challenge, EvalStatus& status) = 0;
    /// Takes the second parameter of the last reply. Unless overridden it keeps the cookie and checks nothing.
    virtual bool checkCompletion(const Crypto::Buffer& completion, EvalStatus& status);

    // What the steps are made of.

    const Crypto::Buffer& clientChallenge() const noexcept { return m_clientChallenge; }
    const Crypto::Buffer& password() const noexcept { return verifier(); }

    /// Makes the CONNECT request, with these values in its nested collection.
    bool sendAnswer(std::initializer_list<Crypto::ReferenceBuffer> answer, EvalStatus& status);

private:
    bool initialStep(EvalStatus& status);
    bool proofStep(const CodecParameters& parameters, EvalStatus& status);
    bool completionStep(const CodecParameters& parameters, EvalStatus& status);

    Crypto::DynamicBuffer m_clientChallenge;
};

}  // namespace Authentication::Client
