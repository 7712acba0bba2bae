#include "Authentication/Client/Manager/PasswordMethod.hpp"

namespace Authentication::Client {
namespace {

constexpr std::size_t CLIENT_CHALLENGE_LENGTH = 64;

}  // namespace

bool PasswordMethod::step(const CodecParameters& parameters, EvalStatus& status) {
    switch (state()) {
    case State::Initialized: return initialStep(status);
    case State::ClientNonceSent:
        if (password().empty()) {
            return advance(State::RequestVerified, EvalStatus::VerifierRequest, status);
        }
        return proofStep(parameters, status);
    case State::RequestVerified:
        if (password().empty()) {
            return setErrorStatus(status, "Empty password is not supported");
        }
        return proofStep(parameters, status);
    case State::Completed: return completionStep(parameters, status);
    default: return setErrorStatus(status, "Invalid state");
    }
}

bool PasswordMethod::initialStep(EvalStatus& status) {
    m_clientChallenge.resize(CLIENT_CHALLENGE_LENGTH, false, true);
    m_clientChallenge.randomFill();

    CodecParameterCollection request(m_allocator);
    request.addParameter(getName());
    addInitialParameters(request);
    return encodeRequest(request, INITIAL_REQUEST_FAILED, status) &&
           advance(State::ClientNonceSent, EvalStatus::Continue, status);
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
    return encodeRequest(request, CONNECT_REQUEST_FAILED, status) &&
           advance(State::Completed, EvalStatus::Final, status);
}

bool PasswordMethod::completionStep(const CodecParameters& parameters, EvalStatus& status) {
    return checkReply(parameters, status) && checkCompletion(parameters[1], status) &&
           advance(State::Authenticated, EvalStatus::Complete, status);
}

bool PasswordMethod::checkCompletion(const Crypto::Buffer& completion, EvalStatus& /*status*/) {
    CodecParameters embedded(m_allocator);
    if (!completion.empty() && CodecParameter::readParameters(completion.get(), completion.size_used(), embedded)) {
        takeCookie(embedded.front());  // the reader accepts no empty collection
    }
    return true;
}

}  // namespace Authentication::Client
