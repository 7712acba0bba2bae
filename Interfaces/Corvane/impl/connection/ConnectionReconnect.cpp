// What becomes of a lost session. LossVerdict.hpp has the decision, `Reconnection` the way to a new session.
#include <optional>

#include "Authentication/Client/Configuration/Configuration.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/LossVerdict.hpp"
#include "Interfaces/Corvane/impl/connection/Reconnection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;

/// One run of `Connection::handleCommErrors`.
class LossHandling {
public:
    LossHandling(Connection& connection, const char* label, std::int32_t id, const Runtime::Error& error,
                 Diagnostics& diagnostics)
        : m_connection(connection),
          m_settings(connection.settings()),
          m_label(label),
          m_id(id),
          m_error(error),
          m_diagnostics(diagnostics),
          m_errorText(connection.commErrorState().text()) {}

    /// Returns whether the request may be repeated.
    bool run(const ExecutionFlags& flags, bool receiveFailed, bool sessionClosed) {
        if (m_settings.dropsSuppressed) {
            trace("[CONNECTION CLOSING] - NO RECONNECT ERROR");
            noteLoss(flags);  // a close that should have committed may be tried again
            setError(Outcome::ConnectionDown);
        } else if (flags.has(ExecutionFlags::NO_RECONNECT) || isConnecting()) {
            trace("[RECONNECT NOT ALLOWED] - NO RECONNECT ERROR");
            setError(Outcome::ConnectionDown);
        } else {
            collectFacts(flags, receiveFailed, sessionClosed);
            decide();
        }
        return m_mayBeRepeated;
    }

private:
    using Outcome = LossVerdict::Outcome;

    /// A connect and a reconnect clean up by themselves, and must not set off another.
    bool isConnecting() const noexcept {
        return m_connection.isReconnectInProgress() || !m_connection.serverIdentity().anchor.isValid;
    }

    void trace(const char* reason) { m_connection.forceDistribTraceOnCommError(m_label, reason); }

    void collectFacts(const ExecutionFlags& flags, bool receiveFailed, bool sessionClosed) {
        const bool tooLarge = m_error.code == CORVANE__ERR_CORVANE_REPLY_TOO_LARGE().value();
        const bool invalid = m_error.code == CORVANE__ERR_CORVANE_INVALID_REPLYPACKET().value();
        const bool notDecompressed = m_error.code == CORVANE__ERR_CORVANE_PACKET_DECOMPRESS_FAILED().value();
        const bool isInBranch = m_connection.m_writes.isInBranch();  // a repetition would run outside it
        m_facts = {.flags = flags,
                   .receiveFailed = receiveFailed,
                   .sessionClosed = sessionClosed,
                   .sessionAborted = m_error.code == Network::ERR_NETWORK_SOCKET_ABORTED,
                   .replyProblem = tooLarge || invalid || notDecompressed,
                   .cancelledWithDisconnect = m_connection.m_execution.isCancelledWithDisconnect(),
                   .sessionRecoverable = m_connection.commErrorState().sessionRecoverable,
                   .writeTransaction = isInBranch || m_connection.transaction().isWriteTransaction(),
                   .commandPending = isInBranch || m_connection.m_writes.hasWrites(),
                   .anyAutocommit = m_settings.autocommit || m_settings.ddlAutocommit,
                   .oldServer = m_settings.legacyServer,
                   .allowReconnectOnSelect = m_settings.allowReconnectOnSelect};

        if (zemtc::ostream* const stream = forcedTraceStream(m_connection, Channel::DISTRIBUTION_ERROR)) {
            *stream << "  WRITE TRANS        : " << m_facts.writeTransaction << zemtc::endl
                    << "  REPLY TOO LARGE    : " << tooLarge << zemtc::endl
                    << "  REPLY INVALID      : " << invalid << zemtc::endl
                    << "  DECOMPRESS FAILED  : " << notDecompressed << zemtc::endl
                    << "  CANCEL & DISCONNECT: " << m_facts.cancelledWithDisconnect << zemtc::endl
                    << "  RECONNECT FLAG     : " << m_settings.reconnect << zemtc::endl
                    << "  COMMAND PENDING    : " << m_facts.commandPending << zemtc::endl
                    << "  SEND/RECV ERROR    : " << (receiveFailed ? "RECV" : "SEND") << zemtc::endl
                    << "  PREPARE CMD        : " << flags.has(ExecutionFlags::PREPARE) << zemtc::endl
                    << "  SESSION RECOVERABLE: " << m_facts.sessionRecoverable << zemtc::endl;
        }
    }

    void decide() {
        const LossVerdict verdict = judgeLoss(m_facts);
        trace(verdict.reason);
        if (m_facts.sessionClosed && !(m_facts.writeTransaction && m_facts.commandPending) &&
            !m_facts.cancelledWithDisconnect && m_facts.sessionRecoverable && !m_facts.sessionAborted) {
            m_diagnostics.dropOrDowngradeErrors();
        }
        {
            const KeptDiagnostics kept(m_diagnostics.errors);
            noteLoss(m_facts.flags);
            m_connection.giveUpSessions(m_id, /*isSilent=*/verdict.outcome == Outcome::Immediate);
        }
        if (verdict.outcome == Outcome::Immediate) {
            followImmediatePath();
        } else {
            followDeferredPath(verdict.outcome);
        }
    }

    void noteLoss(const ExecutionFlags& flags) {
        using enum WriteRecord::Knowledge;
        m_connection.m_writes.onSessionsLost(m_connection.isErrorReported(flags) ? Told : Untold);
    }

    void followImmediatePath() {
        const bool callerGoesOn = m_facts.flags.has(ExecutionFlags::COMMIT | ExecutionFlags::ROLLBACK) ||
                                  (m_settings.isolationLevel <= 1 && m_facts.flags.has(ExecutionFlags::WITH_RETRIES));
        if (m_settings.reconnect && (m_facts.oldServer || callerGoesOn)) {
            trace(m_facts.oldServer ? OLD_SERVER_REASON : "[RECONNECT DUE TO SESSION RECOVERABLE]");
            reconnect(Outcome::Immediate);
            return;
        }
        trace(m_facts.oldServer ? "[RECONNECT OFF]" : "[SESSION NOT RECOVERABLE]");
        m_connection.trySetNonSilentReconnect();
        setError(Outcome::ConnectionDown);
    }

    void followDeferredPath(Outcome outcome) {
        if (m_facts.oldServer && !m_facts.sessionAborted && m_settings.reconnect) {
            trace(OLD_SERVER_REASON);
            reconnect(outcome);
            return;
        }
        if (m_facts.oldServer && outcome == Outcome::ConnectionDown) {
            trace("[RECONNECT OFF]");
            m_connection.trySetNonSilentReconnect();
        }
        setError(outcome);
    }

    void reconnect(Outcome outcome) {
        Error ofConnect(m_connection.getAllocator());
        std::optional<KeptDiagnostics> kept(std::in_place, m_diagnostics.errors);
        std::int32_t id = m_id;
        const bool reconnected = succeeded(m_connection.reconnect(id));
        ofConnect.assign(m_connection.error());
        kept.reset();

        if (reconnected) {
            setError(outcome);
            return;
        }
        trace("[RECONNECT FAILED]");
        setError(Outcome::ConnectionDown);
        if (ofConnect) {
            m_diagnostics.errors.add(ofConnect);
        }
    }

    void setError(Outcome outcome) {
        Error& errors = m_diagnostics.errors;
        if (outcome == Outcome::Immediate) {
            errors.setRuntimeError(m_connection, ErrorCode::SessionReconnectedWithReason, m_errorText.data());
            m_connection.setStatementRoutingReconnectedWarning(m_diagnostics, errors.getErrorText());
        } else if (outcome == Outcome::Cancelled) {
            errors.setRuntimeError(m_connection, ErrorCode::CancelledWithDisconnect, m_errorText.data());
        } else if (outcome == Outcome::RolledBack && m_settings.connDownRollbackError) {
            errors.setRuntimeError(m_connection, ErrorCode::ConnectionDownRolledBack, m_errorText.data());
        } else {
            errors.setRuntimeError(m_connection, ErrorCode::ConnectionDown, m_error.code,
                                   static_cast<int>(sizeof m_error.text), static_cast<const char*>(m_error.text));
        }
        m_mayBeRepeated = outcome == Outcome::Immediate && isRepeatable(m_facts);
    }

    static constexpr const char* OLD_SERVER_REASON = "[RECONNECT DUE TO CONNECTING TO AN OLD SERVER]";

    Connection& m_connection;
    const ConnectionSettings& m_settings;
    const char* m_label;
    std::int32_t m_id;
    const Runtime::Error& m_error;
    Diagnostics& m_diagnostics;
    CommErrorState::Text m_errorText;  ///< A copy, since a reconnect may meet errors of its own.
    LossFacts m_facts;
    bool m_mayBeRepeated = false;
};

bool Connection::handleCommErrors(const char* label, std::int32_t id, const Runtime::Error& error,
                                  Diagnostics& diagnostics, const ExecutionFlags& flags, bool receiveFailed,
                                  bool sessionClosed) {
    const TracedCall call(getTraceStreamer(), "Connection::handleCommErrors", this);
    if (sessionClosed) {
        recordCommunicationError(error);
    }
    const bool mayBeRepeated =
        LossHandling(*this, label, id, error, diagnostics).run(flags, receiveFailed, sessionClosed);
    m_commError.wasReceiveFailure = receiveFailed;
    return mayBeRepeated;
}

void Connection::giveUpSessions(std::int32_t failedConnectionID, bool isSilent) {
    try {
        if (isSilent) {
            trySetSilentReconnect();
        } else {
            trySetNonSilentReconnect();
        }
        reset(failedConnectionID);
    } catch (const zemtc::bad_alloc&) {
        release(/*keepSessionCookie=*/true);
        clearTransactionState(Close::FOR_RECONNECT);
        throw;
    }
}

void Connection::giveUpTransaction(std::int32_t failedConnectionID, Error& errors) {
    const KeptDiagnostics kept(errors);
    m_writes.onSessionsLost(WriteRecord::Knowledge::Untold);
    giveUpSessions(failedConnectionID, /*isSilent=*/false);
}

void Connection::giveUpUnanswered(PhysicalConnection& session, Error& errors) {
    session.setSendRecvFailed(true);
    const std::int32_t id = session.getClientConnectionID();
    const bool mayHaveWritten =
        m_transaction.isWriteTransactionParticipant(id) || m_transaction.isWriteTransactionCandidate(id);
    if (m_transaction.isDistributed() && mayHaveWritten && !m_settings.dropsSuppressed) {
        giveUpTransaction(id, errors);
    }
}

bool Connection::canReconnect() const noexcept {
    return m_settings.reconnect && m_server.anchor.isValid && !isReconnectInProgress();
}

Corvane_Retcode Connection::reconnect(std::int32_t& id) {
    const TracedCall call(getTraceStreamer(), "Connection::reconnect", this);
    const Corvane_Retcode result = canReconnect() ? Reconnection(*this).run(id) : CORVANE_NOT_OK;
    if (m_connectProperties.getBooleanProperty("connectDiagnosticInfo", true)) {
        m_connectProperties.erase(Message::SILENT_RECONNECT);
    }
    return call.returns(result);
}

void Connection::trySetSilentReconnect() {
    if (m_connectProperties.getBooleanProperty("connectDiagnosticInfo", true) &&
        m_connectProperties.getBooleanProperty(Message::SILENT_RECONNECT, true)) {
        m_connectProperties.put(Message::SILENT_RECONNECT, "1");
    }
}

void Connection::trySetNonSilentReconnect() {
    if (m_connectProperties.getBooleanProperty("connectDiagnosticInfo", true)) {
        m_connectProperties.put(Message::SILENT_RECONNECT, "0");
    }
}

// ---- The record of a failure

void Connection::handlePhysicalConnectionCommunicationError(PhysicalConnection& session, const Runtime::Error& error,
                                                            Diagnostics& diagnostics, ErrorCode warning) {
    recordCommunicationError(error);
    if (diagnostics.warningAPIEnabled && diagnostics.enhancedWarnings) {
        diagnostics.warnings.setRuntimeError(*this, warning, error.code, static_cast<const char*>(error.text));
    }
    traceCommunicationError(warning == ErrorCode::SendFailedWarning ? "doSend" : "doReceive");
    if (!session.isForkCountValid()) {
        clearSessionCookie();  // it stands for the parent's logon
    }
}

void Connection::recordCommunicationError(const Runtime::Error& error) noexcept {
    m_server.lastCommunicationErrorTime.setToNow();
    m_commError.record(error);
}

void Connection::traceCommunicationError(const char* where) {
    TRACE_FORCED(this, DISTRIBUTION_ERROR,
                 "::COMMUNICATION ERROR - " << where << " - " << m_commError.text().data()
                                            << TraceEvent(" -", m_server.lastCommunicationErrorTime, this));
}

void Connection::forceDistribTraceOnCommError(const char* where, const char* why) {
    TRACE_FORCED(this, DISTRIBUTION_ERROR,
                 "::COMMUNICATION ERROR - " << where << "(comm err) - "
                                            << TraceEvent(why, m_server.lastCommunicationErrorTime, this));
}

// ---- The session cookie

void Connection::clearSessionCookie() {
    m_logon.sessionCookie = {};
    if (m_logon.userNameNotGiven) {
        TRACE_LINE(this, DISTRIBUTION_DEBUG, "[AUTH] CLEARING USERNAME");
        m_logon.userName.clear();
    }
}

bool Connection::isSessionCookieInAuthMethods() const {
    using Authentication::Client::Configuration;
    const char* const methods = m_connectProperties.get(Configuration::cAuthenticationMethods, nullptr);
    if (methods == nullptr) {
        return true;
    }
    try {
        Configuration configuration(getAllocator());
        configuration.setAuthenticationMethods(methods);
        return configuration.isAuthenticationMethodActive(Authentication::MethodType::SessionCookie);
    } catch (const zemtc::invalid_argument& rejected) {
        rejected.ignore_on_purpose();
        return false;
    }
}

}  // namespace Corvane
