#include "Interfaces/Corvane/impl/connection/Exchange.hpp"

#include <utility>

#include "Interfaces/Corvane/impl/connection/Reattach.hpp"
#include "Interfaces/Corvane/impl/connection/ReplyProcessing.hpp"
#include "Interfaces/Corvane/impl/connection/StatementContextUpdate.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"
#include "interfaces-common/SecureWipe.hpp"
#include "protocol/RoutingParts.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::TracedCall;

Exchange::Exchange(Connection& connection, Connection::SessionPtr session, RequestPacket& request,
                   const ExecutionFlags& flags, Diagnostics& diagnostics, std::uint32_t timeout) noexcept
    : m_connection(connection),
      m_session(std::move(session)),
      m_request(request),
      m_flags(flags),
      m_diagnostics(diagnostics),
      m_timeout(timeout),
      m_received(request, connection.getAllocator()) {
    ++m_connection.m_runningExchanges;
    m_request.setMayBeRepeated(false);
    m_diagnostics.dropOrDowngradeErrors();
}

Exchange::~Exchange() {
    endRecord();
    --m_connection.m_runningExchanges;
}

Corvane_Retcode Exchange::execute(ReplyPacket& reply, bool sendDuringReconnect, bool allowSessionFallback) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::vexaexecute_clientconnection", &m_connection);
    const MessageTypeEnum messageType = m_request.getFirstSegment().getMessageType();
    const bool autoCommit = m_request.isAutoCommit();
    m_request.setPacketOption(Protocol::PacketOptionEnum::REATTACH,
                              m_connection.settings().sessionReattach && messageType != MessageTypeEnum::DISCONNECT);

    const Sending sending = doSend(sendDuringReconnect);
    if (sending == Sending::Refused) {
        return call.returns(CORVANE_NOT_OK);
    }
    const bool wasSent = sending == Sending::Sent;
    if (wasSent && m_flags.has(ExecutionFlags::DISCONNECT)) {
        return call.returns(CORVANE_OK);
    }
    const bool answered = wasSent && receiveAnswer();
    notePreparedExecution();
    endRecord();
    if (answered) [[likely]] {
        return call.returns(processReply(reply, messageType, autoCommit));
    }
    handleFailure(messageType, wasSent, allowSessionFallback);
    m_connection.setDiagnostics(m_diagnostics);
    return call.returns(CORVANE_NOT_OK);
}

Corvane_Retcode Exchange::send() {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::vexasend_clientconnection", &m_connection);
    const Sending sending = doSend(false);
    if (sending == Sending::Refused) {
        return call.returns(CORVANE_NOT_OK);
    }
    notePreparedExecution();
    if (sending == Sending::Sent) {
        m_ownsRecord = false;  // the exchange that receives the reply ends it
        return call.returns(CORVANE_OK);
    }
    endRecord();
    return call.returns(handleFailureOfHalf("VEXASEND", false));
}

Corvane_Retcode Exchange::receive(ReplyPacket& reply, MessageTypeEnum messageType, bool autoCommit) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::vexareceive_clientconnection", &m_connection);
    if (!m_session || m_connection.isReconnectInProgress()) {
        refuse(ErrorCode::SessionNotConnected);
        return call.returns(CORVANE_NOT_OK);
    }
    beginRecord();
    const bool received = doReceive();
    endRecord();
    return call.returns(received ? processReply(reply, messageType, autoCommit)
                                 : handleFailureOfHalf("VEXARECEIVE", true));
}

void Exchange::beginRecord() noexcept {
    m_connection.m_execution.begin(m_session);
    m_ownsRecord = true;
}

void Exchange::endRecord() noexcept {
    if (std::exchange(m_ownsRecord, false)) {
        m_connection.m_execution.end();
    }
}

void Exchange::notePreparedExecution() noexcept {
    if (m_flags.has(ExecutionFlags::PREPARED)) {
        m_connection.m_lastExecutedConnectionID = m_session->getClientConnectionID();
    }
}

template <class... Arguments>
bool Exchange::refuse(ErrorCode code, const Arguments&... arguments) {
    m_diagnostics.errors.setRuntimeError(m_connection, code, arguments...);
    return false;
}

// ---- Sending

Exchange::Sending Exchange::doSend(bool sendDuringReconnect) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::doSend", &m_connection);
    Sending sending = Sending::Refused;
    if (!m_session || (m_connection.isReconnectInProgress() && !sendDuringReconnect)) {
        refuse(ErrorCode::SessionNotConnected);
    } else if (collectPrefetch() && completeRequest()) {
        sending = transmit() ? Sending::Sent : Sending::Failed;
    }
    if (m_flags.has(ExecutionFlags::MASK_PACKET_TRACE) && m_request.isValid()) [[unlikely]] {
        InterfacesCommon::secureWipe(m_request.getRawPacket(), m_request.getLength());
    }
    return sending;
}

bool Exchange::collectPrefetch() {
    OutstandingPrefetch* const prefetch = std::exchange(m_connection.m_outstandingPrefetch, nullptr);
    if (prefetch == nullptr) [[likely]] {
        return true;
    }
    const WriteRecord& writes = m_connection.writes();
    const WriteRecord::Note before = writes.note();
    if (!succeeded(prefetch->receiveAndCachePrefetchReply(m_diagnostics))) {
        return false;
    }
    m_diagnostics.dropOrDowngradeErrors();  // those of the connection have got the prefetch's loss as well
    const bool hasNothingToLose =
        m_flags.has(ExecutionFlags::ROLLBACK) || (m_flags.has(ExecutionFlags::COMMIT) && writes.mayCommit());
    if (!writes.hasLostSince(before) || hasNothingToLose) {
        return true;
    }
    // The error of a request that may not reconnect, such as a drop, is as a rule not shown to the application.
    if (!m_connection.isErrorReported(m_flags) || m_flags.has(ExecutionFlags::NO_RECONNECT)) {
        return refuse(ErrorCode::SessionNotConnected);
    }
    m_connection.reportLostWrites(m_diagnostics);
    return false;
}

bool Exchange::completeRequest() {
    if (m_request.getNumberOfSegments() != 1) {
        return refuse(ErrorCode::RequestBuildFailed,
                      "attempting to send a packet which has more or less than one segment");
    }
    if (m_session->getSessionID() == 0) {
        return refuse(ErrorCode::InternalError, "Attempting to send a request with an invalid session id");
    }
    m_request.setSessionID(static_cast<std::int64_t>(m_session->getSessionID()));
    if (updateStatementContextInRequest(m_connection, m_request, m_diagnostics) != CORVANE_OK) {
        return false;
    }
    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_INFO)) [[unlikely]] {
        m_session->sqlTrace(*stream);
    }
    if (!m_diagnostics.errors) [[likely]] {
        return true;
    }

    m_session->setSendRecvFailed(true);
    if (m_diagnostics.errors.getErrorCode() == Error::MEMORY_ALLOCATION_FAILED) {
        return false;
    }
    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_FATAL)) {
        m_diagnostics.errors.sqltrace(*stream << "Internal error: Error set before send:" << zemtc::endl);
        m_connection.getTracer()->flushTrace();
    }
    return refuse(ErrorCode::InternalError, "Error set before send");
}

bool Exchange::transmit() {
    const MessageTypeEnum messageType = m_request.getFirstSegment().getMessageType();
    const std::uint64_t length = m_request.getLength();
    m_request.setPacketCount(static_cast<std::int32_t>(m_session->getPacketCount()));
    beginRecord();
    m_request.storeProfile(m_session->getLastSendDuration(), m_session->getLastReceiveDuration());

    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_INFO)) [[unlikely]] {
        *stream << "CONNECTION OBJECT : " << InterfacesCommon::tracepointer(&m_connection) << zemtc::endl;
    } else {
        TRACE_LINE(m_connection, PACKET_DEBUG, "CONNECTION ID: " << m_session->getServerConnectionID());
    }
    tracePacket(m_connection.getTracer(), m_request, m_flags.has(ExecutionFlags::MASK_PACKET_TRACE));
    m_connection.count(CORVANE_PROFILE_REQUEST_BYTES, length);
    m_connection.getPassportHandler().handleDepart(messageType);

    m_session->nextPacketCount();
    std::uint64_t bytesOnWire = 0;
    const bool sent = m_session->request(m_request.getRawPacket(), length, bytesOnWire, m_error, m_timeout);
    m_connection.addServerTime(m_session->getLastSendDuration());
    if (!sent) [[unlikely]] {
        m_connection.handlePhysicalConnectionCommunicationError(*m_session, m_error, m_diagnostics,
                                                                ErrorCode::SendFailedWarning);
        return false;
    }
    m_request.markSent();
    m_connection.m_execution.repeatAbort();
    m_connection.count(CORVANE_PROFILE_WIRE_BYTES_SENT, bytesOnWire);
    m_connection.count(CORVANE_PROFILE_REQUESTS);
    TRACE_LINE(m_connection, SQL_INFO,
               "SEND TIME: " << m_session->getLastSendDuration() << " USEC, MESSAGE: " << messageType);
    return true;
}

// ---- Receiving

bool Exchange::doReceive() {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::doReceive", &m_connection);
    std::uint64_t bytesOnWire = 0;
    m_connection.m_execution.setReceiveInProgress(true);
    const bool received = m_received.receive(*m_session, bytesOnWire, m_error, m_timeout);
    m_connection.m_execution.setReceiveInProgress(false);
    m_connection.addServerTime(m_session->getLastReceiveDuration());

    if (!received) [[unlikely]] {
        // The connection's own diagnostics get the warning when they take over these.
        m_connection.handlePhysicalConnectionCommunicationError(*m_session, m_error, m_diagnostics,
                                                                ErrorCode::ReceiveFailedWarning);
        return false;
    }
    m_connection.count(CORVANE_PROFILE_WIRE_BYTES_RECEIVED, bytesOnWire);
    m_connection.count(CORVANE_PROFILE_REPLY_BYTES, m_received.length());
    m_connection.count(CORVANE_PROFILE_REPLIES);
    TRACE_LINE(m_connection, SQL_INFO, "RECV TIME: " << m_session->getLastReceiveDuration() << " USEC");
    return true;
}

/// Receives until the reply is the answer to the request, and moves the session where the server asks for that.
bool Exchange::receiveAnswer() {
    while (doReceive()) {
        if (!m_connection.settings().sessionReattach || !Reattach::isAskedFor(m_received)) [[likely]] {
            return true;
        }
        Reattach::Reply kind = Reattach::Reply::Broken;
        try {
            kind = Reattach(m_connection, m_diagnostics).maybeDoReattach(*m_session, m_received);
        } catch (...) {
            m_connection.giveUpUnanswered(*m_session, m_diagnostics.errors);
            throw;
        }
        if (kind == Reattach::Reply::Answer) {
            return true;
        }
        if (kind == Reattach::Reply::Broken) {
            m_error.set(CORVANE__ERR_CORVANE_INVALID_REPLYPACKET().value(), "Internal error: invalid reply packet");
            m_connection.recordCommunicationError(m_error);
            return false;
        }
        m_connection.m_execution.repeatAbort();
    }
    return false;
}

Corvane_Retcode Exchange::processReply(ReplyPacket& reply, MessageTypeEnum messageType, bool autoCommit) {
    /// Callers read the reply also after a failure, so they must not be left with one whose lengths are unchecked.
    struct OnlyValidated {
        ~OnlyValidated() {
            if (!received.isValidated()) {
                reply.release();
            }
        }
        const ReceivedReply& received;
        ReplyPacket& reply;
    } const guard{m_received, reply};

    m_received.passTo(reply);
    reply.setConnectionID(m_session->getClientConnectionID());
    ReplyProcessing processing(m_connection, *m_session, m_flags, m_error, m_diagnostics);
    const Corvane_Retcode result = processing.doProcessReply(m_received, messageType, autoCommit);
    m_request.setMayBeRepeated(processing.mayRequestBeRepeated());
    return result;
}

// ---- Failures

void Exchange::handleFailure(MessageTypeEnum messageType, bool wasSent, bool allowSessionFallback) {
    const char* const failedStep = wasSent ? "RECV" : "SEND";
    const std::int32_t id = m_session->getClientConnectionID();
    const std::int32_t anchorID = m_connection.sessions().getAnchorConnectionID();

    if (m_flags.has(ExecutionFlags::FORCEROUTE)) {
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                     "Force routed connection to the secondary lost - SEND/RECV ERROR    : " << failedStep);
        if (!m_session->isQSROrSMVRRouted()) {  // the site is the anchor's own, and needs a new session
            m_connection.handleCommErrors("VEXAEXECUTE", id, m_error, m_diagnostics, m_flags, wasSent, false);
            m_diagnostics.dropOrDowngradeErrors();
        }
        refuse(ErrorCode::ForceRoutingCommunicationError);
        m_connection.physicalConnections().closeAllQSROrSMVRRouted();
    } else if (m_session->isQSROrSMVRRouted() && m_flags.has(ExecutionFlags::QSR_SMVR_ROUTE)) {
        giveUpHintRoute(failedStep);
    } else if (!m_session->isQSROrSMVRRouted() && allowSessionFallback && anchorID != 0 && anchorID != id &&
               m_connection.sessions().find(id) != nullptr &&
               m_connection.isSecondarySessionFallbackPossible(id, messageType, wasSent, m_flags)) {
        giveUpSecondarySession(failedStep);
    } else {
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                     TraceEvent("::COMMUNICATION ERROR - vexaexecute -",
                                m_connection.serverIdentity().lastCommunicationErrorTime, &m_connection)
                         << zemtc::endl
                         << "  CONNECTION CLOSING : " << m_connection.settings().dropsSuppressed << zemtc::endl
                         << "  RECONNECT ALLOWED  : " << !m_flags.has(ExecutionFlags::NO_RECONNECT));
        m_request.setMayBeRepeated(
            m_connection.handleCommErrors("VEXAEXECUTE", id, m_error, m_diagnostics, m_flags, wasSent, false));
    }
}

void Exchange::giveUpHintRoute(const char* failedStep) {
    const bool toSite = m_session->isQSRRouted();
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "Routed connection to the " << (toSite ? "secondary" : "replica")
                                             << " lost, attempting fallback to the " << (toSite ? "primary" : "source")
                                             << " - SEND/RECV ERROR    : " << failedStep);
    m_connection.physicalConnections().closeAllQSROrSMVRRouted();
    refuse(ErrorCode::ReplicaRoutingFailed);
    m_connection.setStatementRoutingWarning(m_diagnostics, m_session->getLocation()->routingTarget(),
                                            m_diagnostics.errors.getErrorText());
    addRoutingRemark(Protocol::ClientRoutingInfoDescriptionType::AA_FALLBACK_REASON, toSite ? "QSR" : "SMVR");
    m_request.setMayBeRepeated(true);
}

void Exchange::giveUpSecondarySession(const char* failedStep) {
    static constexpr const char* REASON =
        "Secondary connection appears dead, attempting fallback to the primary/anchor";
    m_connection.count(CORVANE_PROFILE_SECONDARY_FALLBACKS);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, REASON << " - SEND/RECV ERROR    : " << failedStep);
    const std::int32_t id = m_session->getClientConnectionID();
    m_connection.physicalConnections().removeConnection(id);
    if (id == m_connection.transaction().primaryConnectionId()) {
        m_connection.updatePrimaryConnection(m_connection.sessions().getAnchorConnectionID());
    }
    refuse(ErrorCode::NonAnchorConnectionDropped);
    const Connection::Target target = m_session->getLocation()->routingTarget();
    m_connection.updateTimerFailedStatementRouted(target);
    m_connection.setStatementRoutingWarning(m_diagnostics, target, REASON);
    addRoutingRemark(Protocol::ClientRoutingInfoDescriptionType::ROUTING_WARNING, "statement");
    m_request.setMayBeRepeated(true);
}

void Exchange::addRoutingRemark(Protocol::ClientRoutingInfoDescriptionType type, const char* routeName) {
    if (!m_connection.collectsRoutingInfo()) {
        return;
    }
    const HostPort address = m_session->getLocation()->hostPort();
    zemtc::ostringstream text(m_connection.getAllocator());
    text << "A client send or receive error occurred on an existing " << routeName
         << " routed connection: " << address.hostName << ':' << address.port << " (" << m_error.text << ')';
    m_connection.addRoutingRemark(type, text.rdbuf()->str(m_connection.getAllocator()).c_str());
}

Corvane_Retcode Exchange::handleFailureOfHalf(const char* label, bool receiveFailed) {
    m_request.setMayBeRepeated(m_connection.handleCommErrors(label, m_session->getClientConnectionID(), m_error,
                                                             m_diagnostics, m_flags, receiveFailed, false));
    m_connection.diagnostics().replaceErrorsBy(m_diagnostics);
    return CORVANE_NOT_OK;
}

}  // namespace Corvane
