#include "Interfaces/Corvane/impl/connection/ReplyProcessing.hpp"

#include <cstring>

#include "Interfaces/Corvane/impl/connection/KeptErrors.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfoCache.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ErrorPart.hpp"
#include "protocol/ReplyOptionParts.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Protocol::MessageTypeEnum;
using Protocol::PartKindEnum;

/// The one error of the server that fails its request whatever its level, and changes nothing else.
constexpr std::int32_t ALWAYS_FAILING_ERROR = 596;

bool hasFatalEntry(const ReplySegment& segment) {
    for (const Protocol::ErrorPart::Entry entry : Protocol::ErrorPart(segment.FindPart(PartKindEnum::ERROR))) {
        if (entry.level == Protocol::ErrorLevelEnum::FATAL) {
            return true;
        }
    }
    return false;
}

}  // namespace

Corvane_Retcode ReplyProcessing::doProcessReply(ReceivedReply& reply, MessageTypeEnum messageType, bool autoCommit) {
    const InterfacesCommon::TracedCall call(m_connection.getTraceStreamer(), "Connection::doProcessReply",
                                            &m_connection);
    noteWorkingRoute();
    m_connection.dropDeferredStatements();  // before the errors are read: a drop clears those of the connection
    m_connection.m_commError.mayRepeatRequest = false;  // whatever became of the drops, this request has run
    if (!reply.validate(m_connection.getTracer())) {
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InvalidReplyPacket);
        giveUpUnseenChanges();
        return call.returns(CORVANE_NOT_OK);
    }
    const ReplySegment segment(reply.view().GetFirstSegment(), &m_connection);
    if (segment.getFunctionCode() == Protocol::FunctionCodeEnum::CONNECT) [[unlikely]] {
        followUserSwitch(segment);
    }
    const bool isErrorSegment = segment.getSQLDiag(m_diagnostics);
    const TransactionAction action =
        segment.getTransactionAction(autoCommit, m_connection.settings().nonTransactionalPrepare,
                                     m_connection.settings().ddlAutocommit, m_flags, messageType, m_diagnostics);

    // The transaction is followed also when this fails: writes that nobody knows of could get lost unnoticed.
    const Corvane_Retcode sessionResult =
        guarded(m_connection, m_diagnostics.errors, [&] { return followSession(segment); });
    Corvane_Retcode result = followTransaction(segment, messageType, action);
    if (sessionResult != CORVANE_OK) [[unlikely]] {
        return call.returns(CORVANE_NOT_OK);
    }
    if (result == CORVANE_OK) {
        followIsolationLevel(segment);
        result = m_connection.updateStatementContextFromReply(
            m_session, segment.FindPart(PartKindEnum::STATEMENT_CONTEXT), m_flags, m_diagnostics);
    }
    return call.returns(result == CORVANE_OK && isErrorSegment ? judgeErrors(segment) : result);
}

/// For a reply that can't be read: its request may have switched the user, or have begun to write, which a commit must
/// not lose unnoticed. Writes that are known of are worth more than that certainty.
void ReplyProcessing::giveUpUnseenChanges() {
    if (!m_connection.transaction().isWriteTransaction() &&
        !m_flags.has(ExecutionFlags::PREPARE | ExecutionFlags::SELECT_QUERY)) {
        m_session.setSendRecvFailed(true);
    }
}

void ReplyProcessing::noteWorkingRoute() {
    if (m_session.isQSROrSMVRRouted()) {
        if (m_flags.has(ExecutionFlags::QSR_SMVR_ROUTE)) {
            m_connection.updateTimerSuccessQSROrSMVRRouted();
        }
    } else if (m_session.getClientConnectionID() != m_connection.sessions().getAnchorConnectionID() &&
               m_connection.settings().statementRoutingFailureBackoff) {
        m_connection.updateTimerSuccessStatementRouted(m_session.getLocation()->routingTarget());
    }
}

Corvane_Retcode ReplyProcessing::followSession(const ReplySegment& segment) {
    int nodeCount = 0;
    m_connection.updateTopology(m_session, segment, nodeCount, nullptr);
    if (m_connection.updateSessionVariableCache(m_session, segment, m_diagnostics) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    segment.getStatementContext(m_connection.m_statementContext);
    m_connection.getWorkloadReplayContext().retrieveWorkloadReplayContext(segment, false);
    return CORVANE_OK;
}

void ReplyProcessing::followUserSwitch(const ReplySegment& segment) {
    // First, so that no reconnect logs the former user on when a later step fails. `switchUser` adds the credentials
    // that it was given.
    m_connection.m_logon.hasOnlyCookie = true;
    m_connection.m_logon.sessionCookie = {};
    if (m_connection.m_routing.qsrRouted) {
        m_connection.physicalConnections().closeAllQSROrSMVRRouted();
    }
    // The others may still be the former user's.
    m_connection.physicalConnections().retireAllBut(m_session.getClientConnectionID());
    m_connection.m_server.anchor.serverConnectionID = m_session.getServerConnectionID();
    m_connection.m_logon.userSwitchedBySQL = true;
    m_connection.onContextChange();
    m_connection.closeLeftSessions();
    if (takeSessionCookie(segment)) {
        TRACE_LINE(m_connection, SQL_INFO, "USER HAS BEEN SWITCHED AND SESSION COOKIE HAS BEEN UPDATED");
        return;
    }
    if (!m_connection.settings().userSwitchReported) {
        TRACE_LINE(m_connection, SQL_INFO, "USER HAS BEEN SWITCHED AND RECONNECT IS DISABLED");
        m_connection.settings().reconnect = false;
    }
}

bool ReplyProcessing::takeSessionCookie(const ReplySegment& segment) {
    Protocol::SessionCookiePart part(segment.FindPart(PartKindEnum::SESSION_COOKIE));
    if (!m_connection.isServerSupportsConnectSQLSessionCookie() || !part.isValid() ||
        !m_connection.isSessionCookieInAuthMethods()) {
        return false;
    }
    zemtc::string bytes(m_connection.getAllocator());
    const bool isCookie = part.getCookie(bytes) == Protocol::PI_OK && bytes.size() == SessionCookie::SIZE;
    if (isCookie) {
        SessionCookie& cookie = m_connection.m_logon.sessionCookie;
        std::memcpy(cookie.bytes, bytes.data(), SessionCookie::SIZE);
        cookie.isPresent = true;
    }
    if (!bytes.empty()) {
        InterfacesCommon::secureWipe(&bytes[0], bytes.size());
    }
    return isCookie;
}

Corvane_Retcode ReplyProcessing::followTransaction(const ReplySegment& segment, MessageTypeEnum messageType,
                                                   TransactionAction action) {
    Transaction& transaction = m_connection.transaction();
    const std::int32_t id = m_session.getClientConnectionID();
    TRACE_LINE(m_connection, DISTRIBUTION_DEBUG, transaction);

    const Corvane_Retcode joinResult =
        m_connection.processImplicitXASession(messageType, m_session, m_diagnostics, segment);
    ExecutionFlags flags = m_flags;
    if (segment.getFunctionCode() == Protocol::FunctionCodeEnum::COMMIT) {
        flags.add(ExecutionFlags::COMMIT);  // also as a statement of the application's
    }
    if (const Corvane_Retcode result = m_connection.updateTransactionStatus(id, action, flags, m_error, m_diagnostics);
        result != CORVANE_OK) {
        return result;
    }
    transaction.countWriteCommand();
    if (transaction.isWriteTransactionParticipant(id)) {
        transaction.addToLastExecutedWriteTransaction(id);
    }
    return joinResult;
}

/// A statement has changed the level of its session: the other sessions get it too.
void ReplyProcessing::followIsolationLevel(const ReplySegment& segment) {
    Protocol::TransactionFlagsPart flags(segment.FindPart(PartKindEnum::TRANSACTION_FLAGS));
    if (m_connection.m_isolationUpdateInProgress ||
        flags.findOption(Protocol::TransactionFlagsEnum::NewIsolationLevel) != Protocol::PI_OK) [[likely]] {
        return;
    }
    const KeptErrors kept(m_diagnostics.errors);
    m_connection.m_isolationUpdateInProgress = true;
    m_connection.guardTransaction(m_connection.diagnostics(), [&] {
        return m_connection.setTransactionIsolationInternal(flags.getOptionIntValue(), false, true,
                                                            m_session.getClientConnectionID());
    });
    m_connection.m_isolationUpdateInProgress = false;
    m_connection.m_commError.mayRepeatRequest = false;  // whatever became of those requests, this one has run
    TRACE_LINE(m_connection, SQL_INFO, "::ISOLATION LEVEL " << m_connection.settings().isolationLevel);
}

Corvane_Retcode ReplyProcessing::judgeErrors(const ReplySegment& segment) {
    if (m_diagnostics.isWarning()) {
        return CORVANE_SUCCESS_WITH_INFO;
    }
    const std::int32_t code = m_diagnostics.errors.getErrorCode();
    if (code == ALWAYS_FAILING_ERROR) {
        return CORVANE_NOT_OK;
    }
    // A record lost for lack of memory reads as a fatal error, whatever the server has said.
    const bool isFatal = code == Error::MEMORY_ALLOCATION_FAILED
                             ? hasFatalEntry(segment)
                             : m_diagnostics.errors.getSeverity() == ErrorDetails::Fatal;
    if (isFatal) {
        return handleFatalError();
    }
    if (code == SqlCode::STALE_METADATA) {
        TRACE_LINE(m_connection, SQL_INFO, "STALE PARSEINFO METADATA ERROR RECEIVED");
        return CORVANE_NOT_OK;
    }
    if (SqlCode::isForceReroute(code)) {
        m_connection.count(CORVANE_PROFILE_FORCED_REROUTES);
        TRACE_LINE(m_connection, SQL_INFO, "FORCE REROUTE ERROR RECEIVED");
        return CORVANE_NOT_OK;
    }
    return code == Error::MEMORY_ALLOCATION_FAILED ? CORVANE_NOT_OK : CORVANE_OK;
}

Corvane_Retcode ReplyProcessing::handleFatalError() {
    if (m_error.code == 0) {
        m_error.set(m_diagnostics.errors.getErrorCode(), m_diagnostics.errors.getErrorText());
    }
    m_connection.recordCommunicationError(m_error);
    m_connection.traceCommunicationError("vexaexecute(release)");
    if (m_connection.settings().dropsSuppressed) {
        return CORVANE_OK;
    }
    if (m_connection.transaction().isWriteTransaction() && m_connection.settings().reconnect) {
        const KeptErrors kept(m_diagnostics.errors);
        m_connection.transaction().noteLoss(m_connection.isErrorReported(m_flags));
        m_connection.close(Close::AFTER_FAILURE);
    }
    return CORVANE_NOT_OK;
}

}  // namespace Corvane
