#include "Authentication/Client/Manager/StatefulMethod.hpp"

#include "Authentication/Shared/Manager/Trace.hpp"

namespace Authentication::Client {
namespace {

constexpr std::size_t LONGEST_COOKIE = 64;
constexpr std::size_t REPLY_PARAMETER_COUNT = 2;

}  // namespace

StatefulMethod::StatefulMethod(zemtc::allocator& allocator, MethodType type, const char* name,
                               const char* label) noexcept
    : Method(allocator, type, name),
      m_label(label),
      m_outputParameters(allocator),
      m_verifier(allocator),
      m_errorText(allocator) {}

bool StatefulMethod::isApplicableToken(const CodecParameters& parameters) const {
    if (parameters.size() != REPLY_PARAMETER_COUNT) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Wrong count of parameters (" << parameters.size() << ")";
        return false;
    }
    return parameters[0].view() == getName();
}

bool StatefulMethod::setPlainVerifier(const void* data, std::size_t length) {
    if (data == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "No data for plain verifier";
        return false;
    }
    m_verifier.assign(data, length);
    return true;
}

void StatefulMethod::getError(zemtc::string& text) const {
    if (m_label == nullptr) {
        return;
    }
    text.clear();
    if (!m_errorText.empty()) {
        text.append(m_label).append(": ").append(m_errorText);
    }
}

bool StatefulMethod::evaluate(const CodecParameters& parameters, Crypto::ReferenceBuffer& output, EvalStatus& status) {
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

const char* StatefulMethod::stateName() const noexcept {
    switch (m_state) {
    case State::Initialized: return "INITIALIZED";
    case State::RequestVerified: return "REQUEST VERIFIED";
    case State::ClientNonceSent: return "CLIENT NONCE SENT";
    case State::AuthenticationRequestSent: return "AUTHENTICATION REQUEST SENT";
    case State::Completed: return "COMPLETED";
    case State::Authenticated: return "AUTHENTICATED";
    case State::AuthenticationFailed: return "AUTHENTICATION_FAILED";
    case State::Error: break;
    }
    return "ERROR";
}

void StatefulMethod::traceState(const char* words) const {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << words << stateName();
}

void StatefulMethod::takeCookie(const Crypto::Buffer& cookie) {
    if (cookie.empty()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Empty session cookie";
    } else if (cookie.size_used() > LONGEST_COOKIE) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning)
            << "Session cookie with length " << cookie.size_used() << " ignored";
    } else {
        setCookie(cookie.get(), cookie.size_used());
    }
}

bool StatefulMethod::checkReply(const CodecParameters& parameters, EvalStatus& status) {
    if (parameters.size() != REPLY_PARAMETER_COUNT) {
        return fail(status, "Unexpected count of parameters", parameters.size());
    }
    if (parameters[0].view() != getName()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "Method name does not match: " << parameters[0];
        return setErrorStatus(status, "Method name does not match");
    }
    return true;
}

bool StatefulMethod::readEmbedded(const Crypto::Buffer& parameter, CodecParameters& embedded, EvalStatus& status) {
    return CodecParameter::readParameters(parameter.get(), parameter.size_used(), embedded) ||
           fail(status, "Could not read embedded parameters");
}

bool StatefulMethod::checkEmbeddedCount(const CodecParameters& embedded, std::size_t expected, EvalStatus& status) {
    return embedded.size() == expected || fail(status, "Unexpected count of embedded parameters", embedded.size());
}

bool StatefulMethod::encodeRequest(const CodecParameterCollection& request, const char* failureText,
                                   EvalStatus& status) {
    return request.tryAssignTo(m_outputParameters, failureText) || setErrorStatus(status, failureText);
}

bool StatefulMethod::encodeRequest(const Crypto::Buffer& value, const char* failureText, EvalStatus& status) {
    CodecParameterCollection request(m_allocator);
    request.addParameter(getName());
    request.addParameter(value);
    return encodeRequest(request, failureText, status);
}

bool StatefulMethod::advance(State next, EvalStatus result, EvalStatus& status) noexcept {
    m_state = next;
    status = result;
    return true;
}

bool StatefulMethod::setErrorStatus(EvalStatus& status, const char* message) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "status=" << stateName();
    m_state = State::Error;
    status = EvalStatus::Error;
    m_errorText.assign(message);
    return false;
}

bool StatefulMethod::fail(EvalStatus& status, const char* message) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << message;
    return setErrorStatus(status, message);
}

bool StatefulMethod::fail(EvalStatus& status, const char* message, std::int64_t detail) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << message << ": " << detail;
    return setErrorStatus(status, message);
}

}  // namespace Authentication::Client
