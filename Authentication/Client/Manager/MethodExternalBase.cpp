#include "Authentication/Client/Manager/MethodExternalBase.hpp"

#include <atomic>
#include <string_view>

#include "Authentication/Shared/Manager/Trace.hpp"
#include "BasisClient/Diagnose/TraceEntryExit.hpp"

#ifndef TALVO_LOGON_TICKET_PREFIX
#define TALVO_LOGON_TICKET_PREFIX ""
#endif

namespace Authentication::Client {
namespace {

constinit std::atomic<const char*> g_logonTicketPrefix = TALVO_LOGON_TICKET_PREFIX;

}  // namespace

bool MethodExternalBase::verifyTicketPrefix() const {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug)
        << "Expecting prefix '" << m_ticketPrefix << "' for method " << getName();
    const std::string_view prefix = m_ticketPrefix;
    if (verifier().size_used() < prefix.size()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << "Ticket size too small: " << verifier().size_used();
        return false;
    }
    return !prefix.empty() && verifier().view().starts_with(prefix);  // every password begins with the empty text
}

bool MethodExternalBase::step(const CodecParameters& parameters, EvalStatus& status) {
    const DiagnoseClient::TraceEntryExit call(TRACE_AUTHENTICATION, DiagnoseClient::TraceLevel::Interface,
                                              "MethodExternalBase::evaluate", __FILE__, __LINE__);
    traceState("status=");
    if (state() == State::Initialized && !getLogonName().empty()) {
        return setErrorStatus(status, "Invalid state; username should be empty");
    }
    const bool succeeded = dispatch(parameters, status);
    traceState("status after evaluate=");
    return succeeded;
}

bool MethodExternalBase::dispatch(const CodecParameters& parameters, EvalStatus& status) {
    switch (state()) {
    case State::Initialized: return processAuthRequest(status);
    case State::Completed: return processAuthReply(parameters, status);
    case State::Authenticated:
    case State::AuthenticationFailed: return processConnectReply(parameters, status);
    default: return setErrorStatus(status, "Invalid state; can't continue in error state");
    }
}

bool MethodExternalBase::processAuthRequest(EvalStatus& status) {
    return encodeRequest(verifier(), INITIAL_REQUEST_FAILED, status) &&
           advance(State::Completed, EvalStatus::Continue, status);
}

bool MethodExternalBase::processAuthReply(const CodecParameters& parameters, EvalStatus& status) {
    if (!checkReply(parameters, status)) {
        return false;
    }
    const Crypto::Buffer& user = parameters[1];
    setLogonName(user.get(), user.size_used());
    // Without a user the exchange goes on all the same: the reply to the CONNECT has the server's verdict.
    return encodeRequest(Crypto::ReferenceBuffer(), CONNECT_REQUEST_FAILED, status) &&
           advance(user.empty() ? State::AuthenticationFailed : State::Authenticated, EvalStatus::Final, status);
}

bool MethodExternalBase::processConnectReply(const CodecParameters& parameters, EvalStatus& status) {
    if (!checkReply(parameters, status)) {
        return false;
    }
    takeCookie(parameters[1]);
    return advance(State::Authenticated, EvalStatus::Final, status);
}

MethodOrvikLogon::MethodOrvikLogon(zemtc::allocator& allocator) noexcept
    : MethodExternalBase(allocator, MethodType::OrvikLogon, METHOD_NAME_ORVIKLOGON, g_logonTicketPrefix) {}

const char* MethodOrvikLogon::exchangeTicketPrefix(const char* prefix) noexcept {
    return g_logonTicketPrefix.exchange(prefix);
}

}  // namespace Authentication::Client
