// The end of a connection's use: the last COMMIT or ROLLBACK, the DISCONNECT, and the sockets.
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfoCache.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using InterfacesCommon::TracedCall;
using SynchronizationClient::LockedScope;

bool isConnectionDown(const Error& errors) noexcept {
    return SqlCode::isConnectionDown(errors.getErrorCode());
}

/// Whether the loss of the session, by which a commit has failed, has cost nothing.
bool hadNothingToCommit(Connection& connection) noexcept {
    return isConnectionDown(connection.error()) && connection.writes().mayCommit();
}

}  // namespace

Corvane_Retcode Connection::close(const CloseSwitches& switches) {
    const TracedCall call(getTraceStreamer(), "Connection::close", this);
    const LockedScope requestScope(m_stateMutex);
    if (!switches.skipServerRequests) {
        receiveAndCachePrefetchReplyBeforeChangeTxn();  // it would count as another thread's running request
    }
    const LockedScope cancelScope(m_cancelMutex);
    resetDiagnostics();
    TRACE_FORCED(
        this, DISTRIBUTION_ERROR,
        zemtc::endl
            << TraceEvent(switches.byApplication ? "::CLOSE CONNECTION (DISCONNECT BY APP)" : "::CLOSE CONNECTION",
                          this));
    if (m_parseInfoCache) {
        m_parseInfoCache->printSize();
    }

    if (isClosed()) {
        const Corvane_Retcode result = closeWithoutServer(switches);
        if (switches.byApplication && !switches.keepSession) {
            release(false);
            init(switches);
        }
        return call.returns(concludeClose(switches, result));
    }

    const Corvane_Retcode result = concludeClose(
        switches, m_poolID != 0 && switches.byApplication ? closeForPool(switches) : closeSessions(switches));
    if (!succeeded(result) && !isClosed()) {
        m_settings.dropsSuppressed = false;  // the application may go on
        return call.returns(result);
    }
    m_server.disconnectTime.setToNow();
    TRACE_LINE(this, DISTRIBUTION_INFO, TraceEvent("::CLOSE CONNECTION END", m_server.disconnectTime, this));
    return call.returns(result);
}

/// The last call that can tell the application what is gone although it was reported as stored.
Corvane_Retcode Connection::concludeClose(const CloseSwitches& switches, Corvane_Retcode result) {
    if (!switches.byApplication || switches.hasSuccessor || !m_writes.owesReport()) [[likely]] {
        return result;
    }
    reportLostWrites(m_diag);
    m_writes.onTold();  // whatever memory there was for it: the next user of a pooled session must not hear of it
    m_writes.onGivenUp();
    return CORVANE_NOT_OK;
}

Corvane_Retcode Connection::closeWithoutServer(const CloseSwitches& switches) {
    if (switches.commit && !m_writes.mayCommit()) {
        return reportLostWrites(m_diag);
    }
    if (switches.commit && m_transaction.isWriteTransaction()) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::SessionNotConnected);
        return CORVANE_NOT_OK;
    }
    return CORVANE_OK;
}

Corvane_Retcode Connection::closeSessions(const CloseSwitches& switches) {
    Corvane_Retcode result = CORVANE_OK;
    if (switches.skipServerRequests || m_settings.closeWasRefused || m_execution.isExecuting()) {
        result = closeWithoutServer(switches);
    } else {
        result = endLastTransaction(switches.commit, m_settings.disconnectRollback);
        if (!succeeded(result) && switches.commit && !hadNothingToCommit(*this)) {
            return CORVANE_NOT_OK;
        }
        m_settings.closeWasRefused = true;  // unless it goes on to its end
        if (!succeeded(result) && !isConnectionDown(m_diag.errors)) {
            return CORVANE_NOT_OK;
        }
        if (isConnectionDown(m_diag.errors)) {
            result = CORVANE_OK;
        } else if (isDisconnectEnabled() && !tryDisconnect()) {
            return CORVANE_NOT_OK;
        }
    }
    release(switches.keepSession);
    init(switches);
    return result;
}

Corvane_Retcode Connection::closeForPool(const CloseSwitches& switches) {
    const Corvane_Retcode result = endLastTransaction(switches.commit, true);
    const bool isOver = isConnectionDown(m_diag.errors) && (!switches.commit || hadNothingToCommit(*this));
    const bool isFitForReuse = succeeded(result) && !m_logon.userSwitchedBySQL && !m_writes.isInBranch() &&
                               !m_writes.isAnyHolding() && m_settings.setSQLModeCount == 0 &&
                               !m_clientInfo.hasAllocationFailed() && restoreModes() && restoreSchema();
    m_settings.dropsSuppressed = !isFitForReuse;  // the server keeps the cached statements until they are dropped
    if (isFitForReuse && guarded(*this, m_diag.errors, [&] {
                             m_connectProperties.put("autocommit", m_modesOfConnect.autocommit ? "1" : "0");
                             setSessionVariables();
                             endUse(switches);
                             return CORVANE_OK;
                         }) == CORVANE_OK) {
        ++m_settings.initCount;
        m_settings.autocommit = m_modesOfConnect.autocommit;
        m_autocommitOfCall.reset();
        return result;
    }

    // Nobody may inherit another user's session, an open transaction, an X/Open branch, which a ROLLBACK doesn't end,
    // an unfinished large object on a session that it hasn't reached, another SQL mode, or client info that has lost an
    // entry. The pool discards a closed connection.
    release(false);
    init(switches);
    return isOver ? CORVANE_OK : result;
}

bool Connection::restoreModes() {
    const SessionModes& wanted = m_modesOfConnect;
    const bool hasLevel = m_settings.isolationLevel == wanted.isolationLevel && !m_isolationLevelsDiffer;
    const bool hasDDLAutocommit = m_settings.ddlAutocommit == wanted.ddlAutocommit;
    const bool hasTransactionDDL = m_settings.transactionDDL == wanted.transactionDDL;
    if (hasLevel && hasDDLAutocommit && hasTransactionDDL) {
        return true;
    }
    m_writes.onGivenUp();
    if (m_writes.owesReport()) {
        return false;  // these statements would fail with it, and nobody hear of it
    }

    const KeptDiagnostics kept(m_diag, KeptDiagnostics::Return::InsteadOfNew);
    m_ddlAutocommitOfStatement = wanted.ddlAutocommit;
    return guarded(*this, m_diag.errors, [&] {
               const bool isDone =
                   (hasLevel || succeeded(setTransactionIsolation(wanted.isolationLevel, /*skipPrimary=*/false,
                                                                  /*duringReconnect=*/false, /*setProperty=*/true))) &&
                   (hasDDLAutocommit ||
                    succeeded(setDDLAutocommitInternal(wanted.ddlAutocommit, 0, /*sendDuringReconnect=*/false))) &&
                   (hasTransactionDDL || succeeded(setTransactionDDL(wanted.transactionDDL)));
               return isDone ? CORVANE_OK : CORVANE_NOT_OK;
           }) == CORVANE_OK;
}

bool Connection::restoreSchema() {
    if (m_schemaOfConnect.isEmpty() || m_settings.currentSchema.equalTo(m_schemaOfConnect)) {
        return true;
    }
    const KeptDiagnostics kept(m_diag, KeptDiagnostics::Return::InsteadOfNew);
    return succeeded(guarded(*this, m_diag.errors, [this] {
        m_settings.currentSchema = m_schemaOfConnect;
        return setCurrentSchema(/*sendDuringReconnect=*/true);
    }));
}

Corvane_Retcode Connection::endLastTransaction(bool withCommit, bool withRollback) {
    m_settings.dropsSuppressed = true;
    return guarded(*this, m_diag.errors, [&] {
        if (withCommit) {
            return commit();
        }
        resetDiagnostics();
        return withRollback ? sendRollback(m_diag) : CORVANE_OK;
    });
}

bool Connection::tryDisconnect() {
    try {
        doDisconnect();  // whatever the server has got of it, the socket closes next
        return true;
    } catch (const zemtc::bad_alloc&) {
        m_diag.errors.addMemoryAllocationFailed();
        return false;
    }
}

Corvane_Retcode Connection::doDisconnect() {
    const TracedCall call(getTraceStreamer(), "Connection::doDisconnect", this);
    TRACE_LINE(this, SQL_INFO, TraceEvent("::DISCONNECT", this));

    const auto addCookie = [this](Corvane::RequestPacket& /*request*/, RequestSegment& segment) {
        const SessionCookie& cookie = m_logon.sessionCookie;
        if (!isServerSupportsDisconnectSessionCookie() || !cookie.isPresent || m_isCancelConnection) {
            return true;
        }
        SessionCookiePart part(segment.AddPart(PartKindEnum::SESSION_COOKIE));
        const auto* const text = reinterpret_cast<const char*>(cookie.bytes);
        if (part.addCountedOption(SessionCookieEnum::Cookie, OptionValue::String(text, SessionCookie::SIZE)) != PI_OK) {
            m_diag.errors.setRuntimeError(*this, ErrorCode::RequestBuildFailed, "unable to add SessionCookie part");
            return false;
        }
        segment.ClosePart(part);
        return true;
    };
    const RequestHead head{.type = MessageTypeEnum::DISCONNECT,
                           .failureText = "unable to add Disconnect segment",
                           .flags = ExecutionFlags::DISCONNECT,
                           .commit = CommitFlag::Off,
                           .allowSessionFallback = true};
    std::int32_t id = getPrimaryConnection();
    Corvane::ReplyPacket reply;
    const Corvane_Retcode result = executeRequest(id, head, reply, m_diag, addCookie);

    if (!succeeded(result) && m_diag.errors.getErrorCode() == SqlCode::SESSION_RECONNECTED) {
        TRACE_FORCED(this, DISTRIBUTION_ERROR,
                     "::RECONNECT ERROR CLEARED - disconnect/vexaexecute - " << InterfacesCommon::currenttime);
        resetDiagnostics();
        return call.returns(CORVANE_OK);
    }
    return call.returns(result);
}

}  // namespace Corvane
