#pragma once

#include <initializer_list>

#include "Authentication/Client/Manager/Method.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"

namespace Authentication::Client {

/// The frame of the methods that log on with a password in two round trips. Braces mark a nested collection:
///
///     AUTHENTICATE   name, client challenge
///     reply          name, { the server's challenge }
///     CONNECT        name, { the answer to it }
///     reply          name, { session cookie, ... } or an empty parameter
///
/// A method supplies the answer, and may change the first request and the reading of the last reply. Every fault of
/// the peer ends in `setErrorStatus`.
class PasswordMethod : public Method {
public:
    bool isApplicableToken(const CodecParameters& parameters) const override;
    bool evaluate(const CodecParameters& parameters, Crypto::ReferenceBuffer& output, EvalStatus& status) override;
    bool isAuthenticated() const override { return m_state == State::Authenticated; }
    /// Refuses an empty password.
    bool setPlainVerifier(const void* data, std::size_t length) override;
    /// The method's label and the error text; empty without an error.
    void getError(zemtc::string& text) const override;

protected:
    /// `name` and `label` are static texts.
    PasswordMethod(zemtc::allocator& allocator, MethodType type, const char* name, const char* label) noexcept;

    // The steps. One that fails answers what `setErrorStatus` does.

    /// Adds what follows the name in the first request.
    virtual void addInitialParameters(CodecParameterCollection& request) const;
    /// Takes the embedded parameters of the first reply and ends with `sendAnswer`.
    virtual bool answerChallenge(const CodecParameters& challenge, EvalStatus& status) = 0;
    /// Takes the second parameter of the last reply. Unless overridden it keeps the cookie and checks nothing.
    virtual bool checkCompletion(const Crypto::Buffer& completion, EvalStatus& status);

    // What the steps are made of.

    const Crypto::Buffer& clientChallenge() const noexcept { return m_clientChallenge; }
    const Crypto::Buffer& password() const noexcept { return m_password; }

    bool readEmbedded(const Crypto::Buffer& parameter, CodecParameters& embedded, EvalStatus& status);
    bool checkEmbeddedCount(const CodecParameters& embedded, std::size_t expected, EvalStatus& status);
    /// Makes the CONNECT request, with these values in its nested collection.
    bool sendAnswer(std::initializer_list<Crypto::ReferenceBuffer> answer, EvalStatus& status);
    /// Keeps a cookie of 1 to 64 bytes.
    void takeCookie(const Crypto::Buffer& cookie);

    /// Ends the exchange with this error text. Always false.
    bool setErrorStatus(EvalStatus& status, const char* message);
    /// Traces the message, then `setErrorStatus`.
    bool fail(EvalStatus& status, const char* message);
    /// The same, with a number behind the message in the trace.
    bool fail(EvalStatus& status, const char* message, std::int64_t detail);

private:
    enum class State : std::int32_t {
        Initialized,
        RequestVerified,  ///< The password has been asked for.
        ClientNonceSent,
        ServerNonceSent,  ///< Only a server gets here.
        Completed,        ///< The answer has been sent.
        Authenticated,
        Error,
    };

    bool step(const CodecParameters& parameters, EvalStatus& status);
    bool initialStep(EvalStatus& status);
    bool proofStep(const CodecParameters& parameters, EvalStatus& status);
    bool completionStep(const CodecParameters& parameters, EvalStatus& status);
    bool checkReply(const CodecParameters& parameters, EvalStatus& status);
    bool encodeRequest(const CodecParameterCollection& request, const char* failureText, EvalStatus& status);

    const char* const m_label;
    State m_state = State::Initialized;
    Crypto::DynamicBuffer m_outputParameters;  ///< The request of the latest step, if it made one.
    Crypto::DynamicBuffer m_clientChallenge;
    Crypto::DynamicBuffer m_password;
    zemtc::string m_errorText;
};

}  // namespace Authentication::Client
