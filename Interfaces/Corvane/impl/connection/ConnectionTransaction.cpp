// Commit and rollback, and what moves the transaction record: the join before a command, and the action of a reply.
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/TracedChoice.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplySegment.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/TransactionParts.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::CommitOptionsEnum;
using Communication::Protocol::CommitOptionsPart;
using Communication::Protocol::MessageTypeEnum;
using Communication::Protocol::PartKindEnum;
using InterfacesCommon::currenttime;
using InterfacesCommon::TracedCall;
using SynchronizationClient::LockedScope;

/// An action is two choices: how the old transaction ends, and what begins.
struct ActionEffect {
    enum class End : std::uint8_t { Not, Commit, Rollback } end;
    Transaction::Status begins;
};

constexpr ActionEffect effectOf(TransactionAction action) noexcept {
    using End = ActionEffect::End;
    using Status = Transaction::Status;
    switch (action) {
    case TransactionAction::TA_WRITETRANS: return {End::Not, Status::Write};
    case TransactionAction::TA_READTRANS: return {End::Not, Status::Read};
    case TransactionAction::TA_COMMIT: return {End::Commit, Status::None};
    case TransactionAction::TA_ROLLBACK: return {End::Rollback, Status::None};
    case TransactionAction::TA_COMMIT_WITH_READTRANS: return {End::Commit, Status::Read};
    case TransactionAction::TA_COMMIT_WITH_WRITETRANS: return {End::Commit, Status::Write};
    case TransactionAction::TA_ROLLBACK_WITH_READTRANS: return {End::Rollback, Status::Read};
    case TransactionAction::TA_ROLLBACK_WITH_WRITETRANS: return {End::Rollback, Status::Write};
    default: return {End::Not, Status::None};
    }
}

constexpr bool closesSession(TransactionAction action) noexcept {
    return action == TransactionAction::TA_CLOSE_SESSION || action < TransactionAction::TA_NONE ||
           action > TransactionAction::TA_ROLLBACK_WITH_WRITETRANS;
}

/// Makes `error` say what the first record of `errors` says, with "..." for what doesn't fit.
void describe(Runtime::Error& error, const Error& errors) noexcept {
    constexpr int CAPACITY = sizeof error.text - 1;
    const std::string_view text = errors.getErrorText(0);
    const bool fits = text.size() <= CAPACITY;
    error.code = errors.getErrorCode(0);
    std::snprintf(error.text, sizeof error.text, "%.*s%s", fits ? CAPACITY : CAPACITY - 3, text.data(),
                  fits ? "" : "...");
}

void traceJoin(const TracedCall& call, std::int32_t id, bool isForWriteCommand) {
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "connectionId=" << id << zemtc::endl << "isForWriteCommand=" << isForWriteCommand << zemtc::endl;
    }
}

/// For the session that has begun a transaction which another one has rolled back: the next commit must not store what
/// the application was told is gone. Without an answer the session is lost, and its writes with it.
void rollBackQuietly(Connection& connection, std::int32_t id) {
    const RequestHead head{.type = MessageTypeEnum::ROLLBACK,
                           .failureText = "unable to add Rollback segment",
                           .flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND |
                                    ExecutionFlags::ROLLBACK | ExecutionFlags::NO_RECONNECT |
                                    ExecutionFlags::UNREPORTED,
                           .commit = CommitFlag::Off};
    Diagnostics ignored(connection.getAllocator(), /*useWarningAPI=*/false, /*useEnhancedWarnings=*/false);
    ReplyPacket reply;
    const Corvane_Retcode result = connection.executeRequest(id, head, reply, ignored, [](auto&...) { return true; });
    if (PhysicalConnection* const session = connection.physicalConnections().find(id);
        session != nullptr && !succeeded(judged(result, ignored))) {
        session->setSendRecvFailed(true);
    }
}

/// Notes what the end of a distributed transaction means for rows that its sessions have held back for the sake of a
/// large object: only the session that got the commit or rollback has told it.
void endHeldRows(Connection& connection, ActionEffect::End end) noexcept {
    const Transaction& transaction = connection.transaction();
    WriteRecord& writes = connection.writes();
    if (!transaction.isDistributed()) [[likely]] {
        return;
    }
    for (const auto& [id, session] : connection.sessions()) {
        if (!transaction.isWriteTransactionParticipant(id) || !writes.isHolding(id)) {
            continue;
        }
        if (end == ActionEffect::End::Commit) {
            writes.onCommitted(id);
        } else {
            writes.onHolderLost(id, WriteRecord::Cause::Rollback);
        }
    }
}

}  // namespace

// ---- Commit and rollback

Corvane_Retcode Connection::commit() {
    const TracedCall call(getTraceStreamer(), "Connection::commit", this);
    resetDiagnostics();
    TRACE_LINE(this, SQL_INFO, zemtc::endl << "::COMMIT " << currenttime << InterfacesCommon::tracepointer(this));
    m_keptLOBs.closeAll();
    const LockedScope scope(m_stateMutex);
    const Corvane_Retcode result = guardTransaction(m_diag, [this] { return sendCommit(); });
    if (succeeded(result)) {
        m_writes.onCommitDone();
    }
    return call.returns(result);
}

Corvane_Retcode Connection::sendCommit() {
    checkHolders();
    if (!m_writes.mayCommit()) {
        return reportLostWrites(m_diag);
    }
    RequestHead head{.type = MessageTypeEnum::COMMIT,
                     .failureText = "RequestSegment is invalid",
                     .flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND | ExecutionFlags::COMMIT,
                     .commit = CommitFlag::Off,
                     .allowSessionFallback = true};
    std::int32_t id = getPrimaryConnection();
    if (m_transaction.isCommitRedirected() && m_transaction.writeParticipantCount() > 1) {
        const std::int32_t coordinatorID = getCoordinatorConnection(m_diag);
        const PhysicalConnection* const coordinator = m_physicalConnections.find(coordinatorID);
        if (coordinator != nullptr && coordinator->getLocation()->isCoordinator()) {
            TRACE_LINE(this, DISTRIBUTION_DEBUG,
                       "Coordinator commit redirection to physical conn id(" << coordinatorID << ")");
            id = coordinatorID;
            head.type = MessageTypeEnum::XA_COMMIT;
        }
    }

    const auto addOptions = [this](RequestPacket& /*request*/, RequestSegment& segment) {
        if (!m_writes.mayCommit()) {  // found by the reconnect that began the request
            reportLostWrites(m_diag);
            return false;
        }
        CommitOptionsPart options(segment.AddPart(PartKindEnum::COMMITOPTIONS));
        options.addBoolOption(CommitOptionsEnum::Option1, false);
        segment.ClosePart(options);
        return true;
    };
    ReplyPacket reply;
    return judgeCommit(executeRequest(id, head, reply, m_diag, addOptions));
}

Corvane_Retcode Connection::judgeCommit(Corvane_Retcode result) {
    Error& errors = m_diag.errors;
    errors.setCurrentPosition(0);

    bool hasWarning = false;
    bool wasReconnected = false;
    for (std::size_t index = 0; index < errors.recordCount(); ++index) {
        const std::int32_t code = errors.getErrorCode(index);
        if (errors.getSeverity(index) == ErrorDetails::Warning) {
            hasWarning = true;
        } else if (code == SqlCode::SESSION_RECONNECTED && result != CORVANE_OK) {
            wasReconnected = true;
        } else {
            if (SqlCode::isConnectionDown(code)) {
                TRACE_FORCED(
                    this, DISTRIBUTION_ERROR,
                    "::RECONNECT CONTEXT - commit/vexaexecute - ERROR CONFIRMED [CONN LOST] " << currenttime << ' ');
                if (!m_writes.mayCommit()) {
                    m_writes.onTold();
                }
            }
            return succeeded(result) ? CORVANE_NOT_OK : result;
        }
    }

    if (!m_writes.mayCommit()) {
        resetDiagnostics();  // that the session is back is not what the application must hear first
        return reportLostWrites(m_diag);
    }
    if (!wasReconnected || (result != CORVANE_NOT_OK && result != CORVANE_SUCCESS_WITH_INFO)) {
        return result;
    }
    if (hasWarning) {
        return CORVANE_SUCCESS_WITH_INFO;
    }
    TRACE_FORCED(this, DISTRIBUTION_ERROR, "::RECONNECT ERROR CLEARED - commit/vexaexecute - " << currenttime << ' ');
    m_diag.dropOrDowngradeErrors();
    return CORVANE_OK;
}

Corvane_Retcode Connection::rollback() {
    const TracedCall call(getTraceStreamer(), "Connection::rollback", this);
    resetDiagnostics();
    Corvane_Retcode result = sendRollback(m_diag);
    const bool isOver = succeeded(result) || isClosed() || SqlCode::isConnectionDown(m_diag.errors.getErrorCode(0));
    checkHolders();
    if (m_writes.owesReport()) {
        result = reportLostWrites(m_diag);
    }
    if (isOver) {  // else the application still counts on its transaction
        m_writes.onGivenUp();
    }
    return call.returns(result);
}

Corvane_Retcode Connection::sendRollback(Diagnostics& diagnostics) {
    TRACE_LINE(this, SQL_INFO, zemtc::endl << TraceEvent("::ROLLBACK", this));
    m_keptLOBs.closeAll();
    const LockedScope scope(m_stateMutex);
    const RequestHead head{
        .type = MessageTypeEnum::ROLLBACK,
        .failureText = "unable to add Rollback segment",
        .flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND | ExecutionFlags::ROLLBACK,
        .commit = CommitFlag::Off,
        .allowSessionFallback = true};
    const Corvane_Retcode result = guardTransaction(diagnostics, [&] {
        std::int32_t id = getPrimaryConnection();
        ReplyPacket reply;
        return executeRequest(id, head, reply, diagnostics, [](auto&...) { return true; });
    });

    if (result != CORVANE_OK && diagnostics.errors.getErrorCode(0) == SqlCode::SESSION_RECONNECTED) {
        TRACE_FORCED(this, DISTRIBUTION_ERROR,
                     "::RECONNECT ERROR CLEARED - rollback/vexaexecute - " << currenttime << ' ');
        diagnostics.dropOrDowngradeErrors();
        return CORVANE_OK;
    }
    return judged(result, diagnostics);
}

void Connection::rollBackUnasked() {
    Diagnostics ignored(getAllocator(), /*useWarningAPI=*/false, /*useEnhancedWarnings=*/false);
    if (succeeded(sendRollback(ignored))) {
        return;
    }
    if (PhysicalConnection* const primary = m_physicalConnections.find(m_transaction.primaryConnectionId())) {
        primary->setSendRecvFailed(true);  // with the session goes its transaction
    }
}

void Connection::setAutoCommit(bool autoCommit, bool setProperty) {
    const TracedCall call(getTraceStreamer(), "Connection::setAutoCommit", this);
    TRACE_LINE(this, METHOD_DEBUG, "autocommit=" << autoCommit);
    resetDiagnostics();
    if (m_writes.isInBranch()) {
        TRACE_LINE(this, SQL_ERROR,
                   (autoCommit ? "::SET AUTOCOMMIT ON" : "::SET AUTOCOMMIT OFF")
                       << TraceEvent(" - [FAILED] - XA TRANSACTION IN PROGRESS", this));
        m_diag.errors.setRuntimeError(*this, ErrorCode::XaTransactionInProgress);
        return;
    }

    const bool isSwitchedOn = autoCommit && !m_settings.autocommit;
    setAutoCommitInternal(autoCommit);
    if (!setProperty) {
        return;
    }
    m_autocommitOfCall = autoCommit;
    guarded(*this, m_diag.errors, [&] {
        m_connectProperties.put("autocommit", autoCommit ? "1" : "0");
        return isSwitchedOn && (m_transaction.isOpen() || !m_writes.mayCommit()) ? commit() : CORVANE_OK;
    });
}

void Connection::setAutoCommitInternal(bool autoCommit) {
    m_settings.autocommit = autoCommit;
    TRACE_LINE(this, SQL_INFO, TraceEvent(autoCommit ? "::SET AUTOCOMMIT ON" : "::SET AUTOCOMMIT OFF", this));
}

// ---- Lost writes

void Connection::checkHolders() {
    const WriteRecord::Note before = m_writes.note();
    m_writes.checkHolders([this](std::int32_t id) {
        const PhysicalConnection* const session = m_physicalConnections.find(id);
        return session != nullptr && !session->hasSendRecvFailed();
    });
    // By the error that is due, the application takes its transaction for gone, and repeats it.
    if (m_writes.hasLostSince(before) && m_transaction.isOpen() && !m_writes.isInBranch() && m_runningExchanges == 0)
        [[unlikely]] {
        rollBackUnasked();
    }
}

bool Connection::checkForLostWrites(Diagnostics& diagnostics) {
    checkHolders();
    // The application is not told by what the connection sends by itself.
    if (m_writes.mayExecute() || isReconnectInProgress() || m_runningExchanges != 0) [[likely]] {
        return true;
    }
    reportLostWrites(diagnostics);
    return false;
}

Corvane_Retcode Connection::reportLostWrites(Diagnostics& diagnostics) {
    const bool wasSessionLost = m_commError.hasError && m_writes.cause() == WriteRecord::Cause::Session;
    const char* const reason = wasSessionLost ? m_commError.last.text : "the transaction was rolled back";
    diagnostics.errors.setRuntimeError(*this, ErrorCode::ConnectionDown, wasSessionLost ? m_commError.last.code : 0,
                                       static_cast<int>(std::strlen(reason)), reason);
    if (diagnostics.errors.lostRecordCount() == 0) {
        m_writes.onTold();
    }
    return CORVANE_NOT_OK;
}

// ---- Joins

std::optional<std::int32_t> Connection::joinToCurrentTransaction(std::int32_t id, bool isForWriteCommand,
                                                                 Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::joinToCurrentTransaction", this);
    traceJoin(call, id, isForWriteCommand);
    receiveAndCachePrefetchReplyBeforeChangeTxn();
    if (!checkForLostWrites(diagnostics)) {
        return tracedChoice(call, std::nullopt);
    }
    if (m_transaction.isHintRouted(id)) {
        TRACE_LINE(this, SQL_INFO, "SKIP ADDING QSR OR SMVR ROUTED CONNECTION " << id << " TO TRANSACTION");
        return call.returns(id);
    }
    if (m_physicalConnections.find(id) == nullptr) {
        return call.returns(id);  // its request fails; as the primary session it would make the connection start over
    }
    if (isOutsideTransaction(id)) {
        return call.returns(isForWriteCommand ? PRIMARY_SESSION : id);  // no commit would reach what is written there
    }

    TRACE_LINE(this, SQL_INFO, "ADD CONNECTION " << id << " TO TRANSACTION" << zemtc::endl << m_transaction);
    switch (m_transaction.status()) {
    case Transaction::Status::None: return call.returns(startTransaction(id, isForWriteCommand));
    case Transaction::Status::Read: return call.returns(joinToReadTransaction(id, isForWriteCommand));
    case Transaction::Status::Write:
        return tracedChoice(call, joinToWriteTransaction(id, isForWriteCommand, diagnostics));
    }
    diagnostics.errors.setRuntimeError(*this, ErrorCode::InvalidTransactionState);
    return tracedChoice(call, std::nullopt);
}

std::int32_t Connection::startTransaction(std::int32_t id, bool isForWriteCommand) {
    const TracedCall call(getTraceStreamer(), "Connection::startTransaction", this);
    traceJoin(call, id, isForWriteCommand);
    if (updatePrimaryConnection(id)) {
        TRACE_LINE(this, SQL_INFO, "TRANSACTION: PRIMARY CHANGED" << zemtc::endl << m_transaction);
    } else {
        TRACE_LINE(this, SQL_INFO, "TRANSACTION: NO CHANGE OF PRIMARY SESSION");
    }
    return call.returns(id);
}

std::int32_t Connection::joinToReadTransaction(std::int32_t id, bool isForWriteCommand) {
    const TracedCall call(getTraceStreamer(), "Connection::joinToReadTransaction", this);
    traceJoin(call, id, isForWriteCommand);
    if (isForWriteCommand) {
        updatePrimaryConnection(id);
        m_transaction.switchToWriteTransaction(id);
        TRACE_LINE(this, SQL_INFO,
                   "SWITCH TO WRITE TRANSACTION BECAUSE FUNCTION CODE isForWriteCommand" << zemtc::endl
                                                                                         << m_transaction);
    } else if (m_transaction.isTransactionParticipant(id)) {
        TRACE_LINE(this, SQL_DEBUG, "TRANSACTION: " << id << " IS ALREADY MEMBER");
    } else {
        m_transaction.onJoinToReadTransaction(id);
    }
    return call.returns(id);
}

std::optional<std::int32_t> Connection::joinToWriteTransaction(std::int32_t id, bool isForWriteCommand,
                                                               Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::joinToWriteTransaction", this);
    traceJoin(call, id, isForWriteCommand);
    if (m_transaction.isWriteTransactionParticipant(id)) {
        TRACE_LINE(this, SQL_DEBUG, "TRANSACTION: " << id << " IS ALREADY MEMBER");
        return call.returns(id);
    }
    if (m_transaction.isWriteTransactionCandidate(id)) {
        TRACE_LINE(this, SQL_DEBUG, "TRANSACTION: " << id << " IS WRITE MEMBER CANDIDATE");
        return call.returns(id);
    }
    if (const PhysicalConnection* const session = m_physicalConnections.find(id);
        session == nullptr || session->isQSROrSMVRRouted()) {
        return call.returns(id);
    }

    if (!m_transaction.isDistributed() && !succeeded(xaStart(diagnostics))) {
        TRACE_LINE(this, SQL_ERROR, "TRANSACTION: XASTART FAILED");
        return tracedChoice(call, std::nullopt);
    }
    if (!succeeded(xaJoin(id, diagnostics))) {
        TRACE_LINE(this, SQL_ERROR, "TRANSACTION: XAJOIN FAILED");
        return tracedChoice(call, std::nullopt);
    }
    TRACE_LINE(this, SQL_DEBUG, "TRANSACTION: XAJOIN OF " << id << zemtc::endl << m_transaction);
    return call.returns(id);
}

// ---- What replies report

Corvane_Retcode Connection::updateTransactionStatus(std::int32_t id, TransactionAction action,
                                                    const ExecutionFlags& flags, Runtime::Error& error,
                                                    Diagnostics& diagnostics, bool& mayRepeatRequest) {
    const TracedCall call(getTraceStreamer(), "Connection::updateTransactionStatus", this);
    TRACE_LINE(this, METHOD_DEBUG, "connectionId=" << id << zemtc::endl << "action=" << action);
    if (m_transaction.isHintRouted(id)) {
        TRACE_LINE(this, SQL_DEBUG, "SKIP UPDATE TRANSACTION STATUS FOR QSR OR SMVR ROUTED CONNECTION:" << id);
        return call.returns(CORVANE_OK);
    }
    if (isOutsideTransaction(id)) {
        return call.returns(CORVANE_OK);  // it has a transaction of its own
    }
    TRACE_LINE(this, SQL_DEBUG, "TRANSACTION ACTION " << action);
    if (action == TransactionAction::TA_NONE) {
        TRACE_LINE(this, SQL_DEBUG, "TRANSACTION NOT UPDATED:" << zemtc::endl << m_transaction);
        return call.returns(CORVANE_OK);
    }

    return call.returns(guardTransaction(diagnostics, [&] {
        if (closesSession(action)) {
            mayRepeatRequest = onSessionClosed(id, flags, error, diagnostics);
            return CORVANE_NOT_OK;
        }
        const ActionEffect effect = effectOf(action);
        // What auto-commit stores on one session leaves the others waiting for their large objects.
        const bool endsAllOfIt = !m_settings.autocommit || flags.has(ExecutionFlags::COMMIT | ExecutionFlags::ROLLBACK);
        if (effect.end != ActionEffect::End::Not && endsAllOfIt) {
            endHeldRows(*this, effect.end);
        }
        if (effect.end == ActionEffect::End::Commit) {
            endByCommit();
        } else if (effect.end == ActionEffect::End::Rollback) {
            noteRolledBackWrites(flags, diagnostics.errors);
            const std::int32_t primaryID = m_transaction.primaryConnectionId();
            const bool mayLeaveWrites = !flags.has(ExecutionFlags::ROLLBACK) && primaryID != id &&
                                        m_transaction.isWriteTransactionParticipant(primaryID);
            endByRollback();
            if (mayLeaveWrites) {
                rollBackQuietly(*this, primaryID);
            }
        }
        if (effect.begins != Transaction::Status::None && effect.end != ActionEffect::End::Not) {
            startTransaction(id, effect.begins == Transaction::Status::Write);
        }
        if (effect.begins == Transaction::Status::Write) {
            m_transaction.onWriteTransactionStarted(id);
        } else if (effect.begins == Transaction::Status::Read) {
            m_transaction.onReadTransactionStarted(id);
        }
        TRACE_LINE(this, SQL_DEBUG, "TRANSACTION UPDATED:" << zemtc::endl << m_transaction);
        return CORVANE_OK;
    }));
}

/// Without an error, a ROLLBACK or a procedure has done it for the application.
void Connection::noteRolledBackWrites(const ExecutionFlags& flags, const Error& errors) noexcept {
    using enum WriteRecord::Knowledge;
    const bool isReported = isErrorReported(flags);
    if (flags.has(ExecutionFlags::COMMIT)) {
        m_writes.onCommitSent();
    }
    if (errors || !isReported || flags.has(ExecutionFlags::COMMIT)) {
        m_writes.onRolledBack(isReported && errors && errors.lostRecordCount() == 0 ? Told : Untold);
    }
}

bool Connection::onSessionClosed(std::int32_t id, const ExecutionFlags& flags, Runtime::Error& error,
                                 Diagnostics& diagnostics) {
    release(/*keepSessionCookie=*/true);
    if (error.code == 0) {
        describe(error, diagnostics.errors);
    }
    const bool mayRepeatRequest = handleCommErrors("UPDATETRANSSTATUS", id, error, diagnostics, flags,
                                                   /*receiveFailed=*/false, /*sessionClosed=*/true);
    if (const std::int32_t code = diagnostics.errors.getErrorCode(0);
        code == SqlCode::SESSION_RECONNECTED || SqlCode::isConnectionDown(code)) {
        m_diag.replaceErrorsBy(diagnostics);
    }
    TRACE_LINE(this, SQL_ERROR, "TA_CLOSE_SESSION TRANSACTION UPDATED:" << zemtc::endl << m_transaction);
    return mayRepeatRequest;
}

void Connection::onCommit(std::uint64_t transactionCount) {
    if (transactionCount == m_transaction.transactionCount()) {
        endByCommit();
    }
}

void Connection::onRollback(std::uint64_t transactionCount) {
    if (transactionCount == m_transaction.transactionCount()) {
        endByRollback();
    }
}

void Connection::endByCommit() {
    count(CORVANE_PROFILE_COMMITS);
    m_writes.onEnded();
    m_transaction.end(/*clearPrimary=*/false);
    if (std::exchange(m_openChange, EncryptionChange::None) == EncryptionChange::OfColumns) {
        onDDL(EncryptionChange::OfColumns);
    }
}

void Connection::endByRollback() {
    count(CORVANE_PROFILE_ROLLBACKS);
    m_writes.onEnded();
    m_transaction.end(/*clearPrimary=*/false);
    if (std::exchange(m_openChange, EncryptionChange::None) != EncryptionChange::None) {
        onDDL(EncryptionChange::OfTables);
    }
    notifyStatementsOfRollback();
}

void Connection::choosePrimaryForNextTransaction() {
    if (m_settings.primaryConnectionPolicy == PrimaryConnectionPolicy::LastPrimary || m_writes.isInBranch()) {
        return;
    }
    const std::int32_t last = m_lastExecutedConnectionID;
    const bool takesLast = m_settings.primaryConnectionPolicy == PrimaryConnectionPolicy::LastExecute &&
                           m_physicalConnections.find(last) != nullptr && !m_transaction.isHintRouted(last);
    if (const std::int32_t id = takesLast ? last : m_physicalConnections.getAnchorConnectionID(); id != 0) {
        updatePrimaryConnection(id);
    }
}

void Connection::clearTransactionState(const CloseSwitches& switches) {
    m_writes.onSessionsLost(WriteRecord::Knowledge::Untold);  // does nothing when the loss is on record already
    m_transaction.end(switches.clearPrimary);
    if (std::exchange(m_openChange, EncryptionChange::None) == EncryptionChange::OfColumns) {
        onDDL(EncryptionChange::OfColumns);  // the server may have committed it, and only the reply be lost
    }
    if (switches.byApplication && !switches.commit) {  // a commit that has failed must not succeed when tried again
        m_writes.onGivenUp();
    }
    m_implicitJoinStatus = ImplicitJoinStatus::None;
    forgetServerObjects();
}

}  // namespace Corvane
