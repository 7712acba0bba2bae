#pragma once

#include "Authentication/Client/Manager/Method.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"

namespace Authentication::Client {

/// What all methods have in common: a state, a verifier, the latest request and an error text. Every message, in either
/// direction, is the method's name and one more parameter. Every fault of the peer ends in `setErrorStatus`.
class StatefulMethod : public Method {
public:
    bool isApplicableToken(const CodecParameters& parameters) const override;
    bool evaluate(const CodecParameters& parameters, Crypto::ReferenceBuffer& output, EvalStatus& status) final;
    bool isAuthenticated() const override { return m_state == State::Authenticated; }
    /// Refuses an empty verifier.
    bool setPlainVerifier(const void* data, std::size_t length) override;
    /// The method's label and the error text; empty without an error.
    void getError(zemtc::string& text) const override;

protected:
    /// Each method passes through some of these.
    enum class State : std::int32_t {
        Initialized,
        RequestVerified,  ///< The password has been asked for.
        ClientNonceSent,
        AuthenticationRequestSent,
        Completed,  ///< The credential, or the proof of it, has been sent.
        Authenticated,
        AuthenticationFailed,  ///< The server has named no user for a token.
        Error,
    };

    // The error texts for a request that can't be encoded.
    static constexpr const char* INITIAL_REQUEST_FAILED = "Error writing the output for the initial AUTH request";
    static constexpr const char* CONNECT_REQUEST_FAILED = "Error writing the output for the CONNECT request";

    /// `name` and `label` are static texts. A method whose label is null reports no error text.
    StatefulMethod(zemtc::allocator& allocator, MethodType type, const char* name, const char* label) noexcept;

    /// The work of `evaluate`, whose output is the request that this encodes, if any.
    virtual bool step(const CodecParameters& parameters, EvalStatus& status) = 0;

    // What the steps are made of. One that fails has called `setErrorStatus`.

    State state() const noexcept { return m_state; }
    /// Writes `words` and the name of the state to the trace.
    void traceState(const char* words) const;
    /// The password, token or cookie.
    const Crypto::Buffer& verifier() const noexcept { return m_verifier; }

    /// Whether a reply is the method's name and one more parameter.
    bool checkReply(const CodecParameters& parameters, EvalStatus& status);
    /// Succeeds with at least one embedded parameter.
    bool readEmbedded(const Crypto::Buffer& parameter, CodecParameters& embedded, EvalStatus& status);
    bool checkEmbeddedCount(const CodecParameters& embedded, std::size_t expected, EvalStatus& status);
    /// Keeps a cookie of 1 to 64 bytes.
    void takeCookie(const Crypto::Buffer& cookie);

    bool encodeRequest(const CodecParameterCollection& request, const char* failureText, EvalStatus& status);
    /// The same for the method's name and this value.
    bool encodeRequest(const Crypto::Buffer& value, const char* failureText, EvalStatus& status);

    /// Ends a step that has succeeded. Always true.
    bool advance(State next, EvalStatus result, EvalStatus& status) noexcept;
    /// Ends the exchange with this error text. Always false.
    bool setErrorStatus(EvalStatus& status, const char* message);
    /// Traces the message, then `setErrorStatus`.
    bool fail(EvalStatus& status, const char* message);
    /// The same, with a number after the message in the trace.
    bool fail(EvalStatus& status, const char* message, std::int64_t detail);

private:
    const char* stateName() const noexcept;

    const char* const m_label;
    State m_state = State::Initialized;
    Crypto::DynamicBuffer m_outputParameters;  ///< The request of the latest step, if it made one.
    Crypto::DynamicBuffer m_verifier;
    zemtc::string m_errorText;
};

}  // namespace Authentication::Client
