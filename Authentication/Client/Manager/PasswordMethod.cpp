#include "Authentication/Client/Manager/PasswordMethod.hpp"

#include "Authentication/Shared/Manager/Trace.hpp"

namespace Authentication::Client {
namespace {

constexpr std::size_t clientChallengeLength = 64;
constexpr std::size_t longestCookie = 64;
constexpr std::size_t replyParameterCount = 2;

/// Indexed by state.
constexpr const char* internalStatusText[] = {
    "INITIALIZED", "REQUEST VERIFIED", "CLIENT NONCE SENT", "SERVER NONCE SENT", "COMPLETED", "AUTHENTICATED", "ERROR",
};

}  // namespace

PasswordMethod::PasswordMethod(zemtc::allocator& allocator, MethodType type, const char* name,
                               const char* label) noexcept
    : Method(allocator, type, name),
      m_label(label),
      m_outputParameters(allocator),
      m_clientChallenge(allocator),
      m_password(allocator),
      m_errorText(allocator) {}

bool PasswordMethod::isApplicableToken(const CodecParameters& parameters) const {
    if (parameters.size() != replyParameterCount) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Wrong count of parameters (" << parameters.size() << ")";
        return false;
    }
    return parameters[0].view() == getName();
}

bool PasswordMethod::setPlainVerifier(const void* data, std::size_t length) {
    if (data == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "No data for plain verifier";
        return false;
    }
    m_password.assign(data, length);
    return true;
}

void PasswordMethod::getError(zemtc::string& text) const {
    text.clear();
    if (!m_errorText.empty()) {
        text.append(m_label).append(": ").append(m_errorText);
    }
}

bool PasswordMethod::evaluate(const CodecParameters& parameters, Crypto::ReferenceBuffer& output, EvalStatus& status) {
    output = Crypto::ReferenceBuffer();
    m_outputParameters.clear();
    if (!step(parameters, status)) {
        return false;
    }
    if (!m_outputParameters.empty()) {
        output = m_outputParameters;
    }
    return true;
}

bool PasswordMethod::step(const CodecParameters& parameters, EvalStatus& status) {
    switch (m_state) {
    case State::Initialized: return initialStep(status);
    case State::ClientNonceSent:
        if (m_password.empty()) {
            m_state = State::RequestVerified;
            status = EvalStatus::VerifierRequest;
            return true;
        }
        return proofStep(parameters, status);
    case State::RequestVerified:
        if (m_password.empty()) {
            return setErrorStatus(status, "Empty password is not supported");
        }
        return proofStep(parameters, status);
    case State::Completed: return completionStep(parameters, status);
    default: return setErrorStatus(status, "Invalid state");
    }
}

bool PasswordMethod::initialStep(EvalStatus& status) {
    m_clientChallenge.resize(clientChallengeLength, false, true);
    m_clientChallenge.randomFill();

    CodecParameterCollection request(m_allocator);
    request.addParameter(getName());
    addInitialParameters(request);
    if (!encodeRequest(request, "Error writing the output for the initial AUTH request", status)) {
        return false;
    }
    m_state = State::ClientNonceSent;
    status = EvalStatus::Continue;
    return true;
}

void PasswordMethod::addInitialParameters(CodecParameterCollection& request) const {
    request.addParameter(m_clientChallenge);
}

bool PasswordMethod::proofStep(const CodecParameters& parameters, EvalStatus& status) {
    CodecParameters challenge(m_allocator);
    return checkReply(parameters, status) && readEmbedded(parameters[1], challenge, status) &&
           answerChallenge(challenge, status);
}

bool PasswordMethod::sendAnswer(std::initializer_list<Crypto::ReferenceBuffer> answer, EvalStatus& status) {
    CodecParameterCollection request(m_allocator);
    request.addParameter(getName());
    const auto nested = request.addParameterCollection();
    for (const Crypto::ReferenceBuffer& value : answer) {
        nested->addParameter(value);
    }
    if (!encodeRequest(request, "Error writing the output for the CONNECT request", status)) {
        return false;
    }
    m_state = State::Completed;
    status = EvalStatus::Final;
    return true;
}

bool PasswordMethod::completionStep(const CodecParameters& parameters, EvalStatus& status) {
    if (!checkReply(parameters, status) || !checkCompletion(parameters[1], status)) {
        return false;
    }
    m_state = State::Authenticated;
    status = EvalStatus::Complete;
    return true;
}

bool PasswordMethod::checkCompletion(const Crypto::Buffer& completion, EvalStatus& /*status*/) {
    CodecParameters embedded(m_allocator);
    if (!completion.empty() && CodecParameter::readParameters(completion.get(), completion.size_used(), embedded)) {
        takeCookie(embedded.front());  // the reader accepts no empty collection
    }
    return true;
}

void PasswordMethod::takeCookie(const Crypto::Buffer& cookie) {
    if (cookie.empty()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Empty session cookie";
    } else if (cookie.size_used() > longestCookie) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning)
            << "Session cookie with length " << cookie.size_used() << " ignored";
    } else {
        setCookie(cookie.get(), cookie.size_used());
    }
}

bool PasswordMethod::checkReply(const CodecParameters& parameters, EvalStatus& status) {
    if (parameters.size() != replyParameterCount) {
        return fail(status, "Unexpected count of parameters", parameters.size());
    }
    if (parameters[0].view() != getName()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "Method name does not match: " << parameters[0];
        return setErrorStatus(status, "Method name does not match");
    }
    return true;
}

bool PasswordMethod::readEmbedded(const Crypto::Buffer& parameter, CodecParameters& embedded, EvalStatus& status) {
    return CodecParameter::readParameters(parameter.get(), parameter.size_used(), embedded) ||
           fail(status, "Could not read embedded parameters");
}

bool PasswordMethod::checkEmbeddedCount(const CodecParameters& embedded, std::size_t expected, EvalStatus& status) {
    return embedded.size() == expected || fail(status, "Unexpected count of embedded parameters", embedded.size());
}

bool PasswordMethod::encodeRequest(const CodecParameterCollection& request, const char* failureText,
                                   EvalStatus& status) {
    return request.tryAssignTo(m_outputParameters, failureText) || setErrorStatus(status, failureText);
}

bool PasswordMethod::setErrorStatus(EvalStatus& status, const char* message) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "status=" << internalStatusText[static_cast<std::size_t>(m_state)];
    m_state = State::Error;
    status = EvalStatus::Error;
    m_errorText.assign(message);
    return false;
}

bool PasswordMethod::fail(EvalStatus& status, const char* message) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << message;
    return setErrorStatus(status, message);
}

bool PasswordMethod::fail(EvalStatus& status, const char* message, std::int64_t detail) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << message << ": " << detail;
    return setErrorStatus(status, message);
}

}  // namespace Authentication::Client
