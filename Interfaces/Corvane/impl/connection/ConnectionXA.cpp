// Distributed transactions: the connection's own, over several of its sessions, and the X/Open branches of an outside
// transaction manager. The two kinds exclude each other.
#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/Xid.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using Communication::Protocol::MessageTypeEnum;

/// One of the six X/Open calls on a branch.
struct Connection::BranchOperation {
    const char* label;
    MessageTypeEnum type;
    std::optional<std::array<std::int32_t, 3>> acceptedFlags = std::nullopt;  ///< Without them no flags are sent.
};

namespace {

using Communication::Protocol::OptionValue;
using Communication::Protocol::Part;
using Communication::Protocol::PartKindEnum;
using Communication::Protocol::PI_OK;
using Communication::Protocol::XATransactionInfoPart;
using XAOption = Communication::Protocol::XATransactionInfoEnum;
using InterfacesCommon::currenttime;
using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;
using SynchronizationClient::LockedScope;

constexpr int JOIN_ATTEMPTS = 3;

bool isOneOf(std::int32_t flags, const std::array<std::int32_t, 3>& accepted) noexcept {
    return std::find(accepted.begin(), accepted.end(), flags) != accepted.end();
}

/// Sends an X/Open request with these options on the primary session. A session that was lost is a failure, whether or
/// not it is back: the request is not repeated, and the branch has gone with it.
Corvane_Retcode sendXopenRequest(Connection& connection, MessageTypeEnum type, const char* failureText,
                                 std::span<const XATransactionInfoPart::Option> options, ReplyPacket& reply) {
    Diagnostics& diagnostics = connection.diagnostics();
    const auto addInfo = [&](RequestPacket& /*request*/, RequestSegment& segment) {
        XATransactionInfoPart part(segment.AddPart(PartKindEnum::XA_TRANSACTION_INFO));
        for (const auto& option : options) {
            if (part.addCountedOption(option.id, option.value) != PI_OK) {
                diagnostics.errors.setRuntimeError(connection, ErrorCode::RequestBuildFailed,
                                                   "unable to add XOpen_XATransactionInfo part");
                return false;
            }
        }
        segment.ClosePart(part);
        return true;
    };
    const RequestHead head{
        .type = type, .failureText = failureText, .commit = CommitFlag::Off, .allowSessionFallback = true};
    std::int32_t id = connection.getPrimaryConnection();
    return judged(connection.executeRequest(id, head, reply, diagnostics, addInfo), diagnostics);
}

}  // namespace

// ---- The connection's own distributed transaction

Corvane_Retcode Connection::xaStart(Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::xaStart", this);
    count(CORVANE_PROFILE_XA_STARTS);
    const LockedScope scope(m_stateMutex);
    return call.returns(guardTransaction(diagnostics, [&] {
        std::int32_t id = getPrimaryConnection();
        if (const PhysicalConnection* const primary = m_physicalConnections.find(id)) {
            redirectCommit(*primary);
        }

        const RequestHead head{.type = MessageTypeEnum::XA_START,
                               .failureText = "unable to add XA_Start segment",
                               .allowSessionFallback = true};
        ReplyPacket reply;
        bool wasBuilt = false;
        const Corvane_Retcode result =
            executeRequest(id, head, reply, diagnostics, [&wasBuilt](auto&...) { return wasBuilt = true; });
        if (!succeeded(result)) {
            if (wasBuilt && !isClosed() && !isReconnected()) {
                m_writes.onRolledBack(WriteRecord::Knowledge::Untold);  // the error to report is that of the start
                const KeptDiagnostics kept(diagnostics.errors);
                rollBackUnasked();
            }
            return result;
        }
        if (diagnostics.errors) {
            return CORVANE_NOT_OK;
        }

        const auto segment = reply.GetFirstSegment();
        if (!segment.isValid()) {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::RequestBuildFailed, "ReplySegment is invalid");
            return CORVANE_NOT_OK;
        }
        const Part part = segment.FindPart(PartKindEnum::TRANSACTION_ID);
        if (!part.isValid()) {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::TransactionIdMissing);
            return CORVANE_NOT_OK;
        }
        if (m_settings.autocommit) {
            updatePrimaryConnection(id);  // this reply too has ended the transaction, and may have chosen another
        }
        if (!takeToken(id, part, diagnostics)) {
            return CORVANE_NOT_OK;
        }
        TRACE_LINE(this, SQL_INFO, "START DISTRIBUTED TRANSACTION: " << m_transaction.token());
        return result;
    }));
}

Corvane_Retcode Connection::xaStartIfNotWriteTran(Diagnostics& diagnostics) {
    return m_writes.isInBranch() || m_transaction.isWriteTransaction() || m_transaction.isDistributed() ||
                   mustStayLocal()
               ? CORVANE_OK
               : xaStart(diagnostics);
}

bool Connection::mustStayLocal() const noexcept {
    return m_settings.autocommit && m_writes.isHolding(m_transaction.primaryConnectionId());
}

bool Connection::takeToken(std::int32_t id, const Part& part, Diagnostics& diagnostics) {
    std::uint32_t cursor = 0;
    std::uint32_t length = 0;
    const unsigned char* const token = part.getNextVariableLengthString(cursor, length);
    if (token == nullptr || length == 0) {
        diagnostics.errors.setRuntimeError(*this, ErrorCode::InvalidReplyPacket);
        return false;
    }
    m_transaction.setToken(id, token, length);
    return true;
}

void Connection::redirectCommit(const PhysicalConnection& session) {
    if (m_settings.coordinatorCommitRedirection) {
        m_transaction.setCommitRedirected();
        TRACE_LINE(this, DISTRIBUTION_DEBUG,
                   "Session(" << session.getSessionID() << ") - coordinator commit redirection is set");
    }
}

Corvane_Retcode Connection::xaJoin(std::int32_t& id, Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::xaJoin", this);
    return call.returns(guardTransaction(diagnostics, [&] {
        if (m_implicitJoinStatus == ImplicitJoinStatus::Possible && m_physicalConnections.find(id) != nullptr) {
            if (!m_transaction.isWriteTransactionCandidate(id)) {
                TRACE_LINE(this, SQL_DEBUG,
                           "TRANSACTION STATE BEING UPDATED DUE TO A PENDING IMPLICIT XA JOIN FOR CONNECTION: " << id);
                m_transaction.onImplicitJoinToWriteTransaction(id);
                TRACE_LINE(this, SQL_DEBUG, m_transaction);
            }
            TRACE_LINE(this, DISTRIBUTION_DEBUG,
                       "XA join will be implicitly conducted on the next statement execution, conn=" << id);
            return CORVANE_OK;
        }

        const bool isAnchor = id == m_physicalConnections.getAnchorConnectionID();
        Corvane_Retcode result = CORVANE_NOT_OK;
        for (int attempt = 1;; ++attempt) {
            result = sendXAJoin(id, diagnostics);
            if (succeeded(result) || !SqlCode::isConnectionDown(diagnostics.errors.getErrorCode(0))) {
                return result;
            }
            if (attempt == JOIN_ATTEMPTS || !reopenForJoin(id, diagnostics)) {
                break;
            }
        }

        // By this error the application takes its transaction for lost, and repeats it. It doesn't see that of a join
        // which another reply has set off.
        const auto knowledge = m_runningExchanges == 0 ? WriteRecord::Knowledge::Told : WriteRecord::Knowledge::Untold;
        const KeptDiagnostics kept(diagnostics.errors);
        if (isAnchor) {
            m_writes.onSessionsLost(knowledge);
            giveUpSessions(id, /*isSilent=*/false);
            return result;
        }
        m_writes.onRolledBack(knowledge);
        rollBackUnasked();
        return result;
    }));
}

Corvane_Retcode Connection::sendXAJoin(std::int32_t id, Diagnostics& diagnostics) {
    const auto addToken = [&](RequestPacket& /*request*/, RequestSegment& segment) {
        const TransactionToken& token = m_transaction.token();
        if (token.empty()) {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::TransactionTokenMissing);
            return false;
        }
        Part part = segment.AddPart(PartKindEnum::TRANSACTION_ID);
        if (!part.isValid()) {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::RequestBuildFailed,
                                               "unable to add TransactionID part");
            return false;
        }
        if (part.AddVariableFieldData(token.data(), token.size()) != PI_OK) {
            TRACE_LINE(this, SQL_ERROR, "Connection::xaJoin got PACKET_EXHAUSTED");
            diagnostics.errors.setRuntimeError(*this, ErrorCode::PacketExhausted);
            return false;
        }
        segment.ClosePart(part);
        return true;
    };
    const RequestHead head{
        .type = MessageTypeEnum::XA_JOIN,
        .failureText = "unable to add XA_Join segment",
        .flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND | ExecutionFlags::NO_RECONNECT,
        .allowSessionFallback = true};

    const LockedScope scope(m_stateMutex);
    ReplyPacket reply;
    const Corvane_Retcode result = judged(executeRequest(id, head, reply, diagnostics, addToken), diagnostics);
    if (succeeded(result)) {
        m_transaction.onJoinToWriteTransaction(id);
        TRACE_LINE(this, DISTRIBUTION_DEBUG,
                   "::JOIN DISTRIBUTED TRANSACTION WITH CONNECTION ID: "
                       << id << " AND TRANS ID: " << m_transaction.token() << TraceEvent("", this));
    }
    return result;
}

bool Connection::reopenForJoin(std::int32_t& id, Diagnostics& diagnostics) {
    if (id == m_physicalConnections.getAnchorConnectionID()) {
        return false;  // only a reconnect replaces the anchor, and no request can be built without it
    }
    TRACE_LINE(this, DISTRIBUTION_ERROR,
               "::JOIN DISTRIBUTED TRANSACTION LOST CONNECTION, ATTEMPTING RECONNECT WITHOUT ERROR"
                   << currenttime << ' ' << tracepointer(this));
    count(CORVANE_PROFILE_SECONDARY_FALLBACKS);
    KeptDiagnostics ofLoss(diagnostics, KeptDiagnostics::Return::OnRequest);
    diagnostics.dropOrDowngradeErrors();

    // Above READ COMMITTED, what the program writes next may depend on rows that it has read there.
    const bool hasSnapshot = m_settings.isolationLevel > 1 && m_transaction.isReadTransactionParticipant(id);
    const PhysicalConnection* const lost = m_physicalConnections.find(id);
    const auto volume = lost != nullptr ? lost->getLocation()->siteReplicaVolumeID() : ServerSiteReplicaVolumeID();
    m_physicalConnections.removeConnection(id);
    if (volume.isValid() && !hasSnapshot) {
        const Target target{volume.volume(), m_physicalConnections.getAnchorSiteType(),
                            m_physicalConnections.getAnchorSMVRRole()};
        if (const std::int32_t opened = openConnection(target, diagnostics, /*skipReadinessChecks=*/false)) {
            id = opened;
            return true;
        }
    }

    TRACE_LINE(this, DISTRIBUTION_ERROR,
               "::JOIN DISTRIBUTED TRANSACTION FAILED TO RECONNECT: "
                   << diagnostics.errors.getErrorCode() << ' ' << diagnostics.errors.getErrorText()
                   << "; RESTORING LAST ERROR: " << ofLoss.errors().getErrorCode() << ' '
                   << ofLoss.errors().getErrorText() << currenttime << ' ' << tracepointer(this));
    ofLoss.putBack();
    return false;
}

// ---- Implicit joins

const char* Connection::getImplicitJoinStatusForTrace() const {
    if (!isImplicitXASessionActive() || m_routing.distributedNodes < 2) {
        return nullptr;
    }
    switch (m_implicitJoinStatus) {
    case ImplicitJoinStatus::Possible: return "POSSIBLE";
    case ImplicitJoinStatus::Requested: return "REQUESTED";
    default: return nullptr;
    }
}

void Connection::setAndTraceImplicitJoinStatus(ImplicitJoinStatus status) {
    m_implicitJoinStatus = status;
    if (const char* const text = getImplicitJoinStatusForTrace()) {
        TRACE_LINE(this, SQL_DEBUG, "SET IMPLICIT JOIN STATUS TO " << text);
    }
}

Corvane_Retcode Connection::processImplicitXASession(MessageTypeEnum requestType, const PhysicalConnection& session,
                                                     Diagnostics& diagnostics,
                                                     const Communication::Protocol::ReplySegment& reply) {
    if (!isImplicitXASessionActive()) {
        return CORVANE_OK;
    }
    const TracedCall call(getTraceStreamer(), "Connection::processImplicitXASession", this);
    const std::int32_t id = session.getClientConnectionID();
    return call.returns(guardTransaction(diagnostics, [&] {
        if (m_implicitJoinStatus == ImplicitJoinStatus::Requested) {
            completeImplicitJoin(id, diagnostics);
            return CORVANE_OK;
        }

        const Part part = reply.FindPart(PartKindEnum::TRANSACTION_ID);
        if (!part.isValid() || requestType == MessageTypeEnum::XA_START) {
            return CORVANE_OK;
        }
        if (requestType != MessageTypeEnum::EXECUTE) {
            TRACE_LINE(this, SQL_INFO, "UNEXPECTED XA_START TOKEN IN REPLY OF " << requestType << " IS IGNORED");
        } else if (id != m_transaction.primaryConnectionId()) {
            TRACE_LINE(this, SQL_INFO,
                       "UNEXPECTED XA_START TOKEN IN REPLY OF EXECUTE ON NON-PRIMARY CONNECTION IS IGNORED");
        } else if (takeToken(id, part, diagnostics)) {
            TRACE_LINE(this, SQL_DEBUG, "IMPLICIT XA_START TOKEN SET IN TRANSACTION ON EXECUTE: " << id);
            redirectCommit(session);
        } else {
            return CORVANE_NOT_OK;
        }
        return CORVANE_OK;
    }));
}

void Connection::completeImplicitJoin(std::int32_t id, const Diagnostics& diagnostics) {
    if (diagnostics.errors && SqlCode::isForceReroute(diagnostics.errors.getErrorCode()) &&
        m_connectProperties.getBooleanProperty("forceRerouteIgnoreImplicitXAJoin", true)) {
        TRACE_LINE(this, SQL_DEBUG, "IGNORING REQUESTED IMPLICIT XA JOIN DUE TO FORCE REROUTE");
        m_transaction.removeWriteCandidate(id);
    } else {
        TRACE_LINE(this, SQL_DEBUG, "TRANSACTION STATE BEING UPDATED AFTER AN IMPLICIT XA JOIN FOR CONNECTION: " << id);
        m_transaction.onJoinToWriteTransaction(id);
    }
    setAndTraceImplicitJoinStatus(ImplicitJoinStatus::Possible);
}

// ---- X/Open

Corvane_Retcode Connection::xopenStart(const Corvane_Xid* xid, std::int32_t flags) {
    return xopenExecute(
        {"XOPENSTART", MessageTypeEnum::XOPEN_XA_START, {{CORVANE_TMNOFLAGS, CORVANE_TMJOIN, CORVANE_TMRESUME}}}, xid,
        flags);
}

Corvane_Retcode Connection::xopenEnd(const Corvane_Xid* xid, std::int32_t flags) {
    return xopenExecute(
        {"XOPENEND", MessageTypeEnum::XOPEN_XA_END, {{CORVANE_TMSUSPEND, CORVANE_TMSUCCESS, CORVANE_TMFAIL}}}, xid,
        flags);
}

Corvane_Retcode Connection::xopenPrepare(const Corvane_Xid* xid) {
    return xopenExecute({"XOPENPREPARE", MessageTypeEnum::XOPEN_XA_PREPARE}, xid);
}

Corvane_Retcode Connection::xopenCommit(const Corvane_Xid* xid, bool onePhase) {
    return xopenExecute({"XOPENCOMMIT", MessageTypeEnum::XOPEN_XA_COMMIT}, xid, CORVANE_TMNOFLAGS, onePhase);
}

Corvane_Retcode Connection::xopenRollback(const Corvane_Xid* xid) {
    return xopenExecute({"XOPENROLLBACK", MessageTypeEnum::XOPEN_XA_ROLLBACK}, xid);
}

Corvane_Retcode Connection::xopenForget(const Corvane_Xid* xid) {
    return xopenExecute({"XOPENFORGET", MessageTypeEnum::XOPEN_XA_FORGET}, xid);
}

bool Connection::checkXid(const Corvane_Xid* xid) {
    if (xid != nullptr && hasValidLengths(*xid)) {
        return true;
    }
    m_diag.errors.setRuntimeError(
        *this, xid == nullptr ? ErrorCode::NullParameterPointer : ErrorCode::InvalidLengthIndicator, 1);
    return false;
}

Corvane_Retcode Connection::xopenExecute(const BranchOperation& operation, const Corvane_Xid* xid, std::int32_t flags,
                                         bool onePhase) {
    const TracedCall call(getTraceStreamer(), "Connection::xopenExecute", this);
    resetDiagnostics();
    const bool isStart = operation.type == MessageTypeEnum::XOPEN_XA_START;
    const bool isCommit = operation.type == MessageTypeEnum::XOPEN_XA_COMMIT;
    if (zemtc::ostream* const stream = traceStream(this, Channel::SQL_INFO)) {
        *stream << zemtc::endl << "::" << operation.label << ' ' << currenttime << tracepointer(this) << zemtc::endl;
        printXid(*stream, xid);
        *stream << zemtc::endl;
        if (operation.acceptedFlags) {
            *stream << "FLAGS: " << flags << zemtc::endl;
        } else if (isCommit) {
            *stream << "ONEPHASE: " << onePhase << zemtc::endl;
        }
    }

    if (!checkXid(xid)) {
        return call.returns(CORVANE_NOT_OK);
    }
    const std::pair<bool, ErrorCode> refusals[] = {
        {operation.acceptedFlags && !isOneOf(flags, *operation.acceptedFlags), ErrorCode::InvalidXaFlags},
        {!isClosed() && !m_settings.xopenXAProtocol, ErrorCode::XaNotSupported},
        {m_transaction.isDistributed(), ErrorCode::DistributedTransactionInProgress},
        {isStart && m_settings.autocommit, ErrorCode::XaWithAutoCommit},
        {isStart && m_writes.hasOpenBranch(), ErrorCode::XaTransactionInProgress},
    };
    for (const auto& [applies, code] : refusals) {
        if (applies) {
            m_diag.errors.setRuntimeError(*this, code);
            return call.returns(CORVANE_NOT_OK);
        }
    }

    const WireXid wireXid = copyXid(*xid);
    const WireXid latestXid = copyXid(m_branch);
    const bool isOfLatest = std::memcmp(&wireXid, &latestXid, sizeof wireXid) == 0;
    if (isStart || isOfLatest) {
        m_writes.onBranchCall();
    }
    if (isStart) {
        checkHolders();
        if (!m_writes.mayCommit() && !checkForLostWrites(m_diag)) {
            return call.returns(CORVANE_NOT_OK);  // they came before the branch, which nobody would ask about them
        }
    }

    const XATransactionInfoPart::Option options[] = {
        {XAOption::NumberOfXIDs, OptionValue::BigInt(1)},
        {XAOption::XIDList, OptionValue::Binary(&wireXid, sizeof wireXid)},
        isCommit ? XATransactionInfoPart::Option{XAOption::OnePhase, OptionValue::Bool(onePhase)}
                 : XATransactionInfoPart::Option{XAOption::Flags, OptionValue::Int(flags)},
    };
    const std::size_t optionCount = isCommit || operation.acceptedFlags ? 3 : 2;

    m_keptLOBs.closeAll();
    const LockedScope scope(m_stateMutex);
    const Corvane_Retcode result = guardTransaction(m_diag, [&] {
        ReplyPacket reply;
        return sendXopenRequest(*this, operation.type, "unable to add request segment", {options, optionCount}, reply);
    });
    // The server may have rolled a branch back, and then refuses its end.
    const bool isRollback = operation.type == MessageTypeEnum::XOPEN_XA_ROLLBACK && isOfLatest;
    if (succeeded(result) && isStart) {
        m_writes.onBranchStarted();
        m_branch = *xid;
    } else if (succeeded(result) && (isRollback || operation.type == MessageTypeEnum::XOPEN_XA_END)) {
        m_writes.onBranchEnded();
    } else if (succeeded(result) && isOfLatest && operation.type == MessageTypeEnum::XOPEN_XA_PREPARE) {
        m_writes.onBranchPrepared();
    }
    if (isOfLatest && !isStart) {
        m_writes.onBranchAnswered();
    }
    if (isRollback) {
        m_writes.onBranchRollback();
    }
    return call.returns(result);
}

Corvane_Retcode Connection::xopenRecover(std::int32_t flags, Corvane_XidList* list) {
    const TracedCall call(getTraceStreamer(), "Connection::xopenRecover", this);
    resetDiagnostics();
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << TraceEvent("::XOPENRECOVER", this) << zemtc::endl
                   << "FLAGS: " << flags << zemtc::endl
                   << "XIDLIST: " << tracepointer(list));

    if (!isOneOf(flags, {CORVANE_TMNOFLAGS, CORVANE_TMENDRSCAN, CORVANE_TMSTARTRSCAN})) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::InvalidXaFlags);
    } else if (list == nullptr) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::NullParameterPointer, 2);
    } else if (!m_settings.xopenXAProtocol) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::XaNotSupported);
    } else if (m_transaction.isDistributed()) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::DistributedTransactionInProgress);
    } else {
        m_keptLOBs.closeAll();
        const LockedScope scope(m_stateMutex);
        return call.returns(guardTransaction(m_diag, [&] {
            const XATransactionInfoPart::Option options[] = {{XAOption::Flags, OptionValue::Int(flags)}};
            ReplyPacket reply;
            const Corvane_Retcode result = sendXopenRequest(*this, MessageTypeEnum::XOPEN_XA_RECOVER,
                                                            "unable to add XOpen_XARecover segment", options, reply);
            return !succeeded(result) || takeRecoveredXids(reply, *list) ? result : CORVANE_NOT_OK;
        }));
    }
    return call.returns(CORVANE_NOT_OK);
}

bool Connection::takeRecoveredXids(const ReplyPacket& reply, Corvane_XidList& list) {
    XATransactionInfoPart part(reply.GetFirstSegment().FindPart(PartKindEnum::XA_TRANSACTION_INFO));
    std::uint32_t length = 0;
    const char* const records = part.getStringOption(XAOption::XIDList, length);
    const std::size_t xidCount = length / sizeof(WireXid);
    const auto recordAt = [records](std::size_t index) {
        WireXid xid;
        std::memcpy(&xid, records + index * sizeof xid, sizeof xid);
        return xid;
    };

    for (std::size_t index = 0; index < xidCount; ++index) {
        if (!hasValidLengths(recordAt(index))) {
            m_diag.errors.setRuntimeError(*this, ErrorCode::InvalidReplyPacket);
            return false;
        }
    }
    if (xidCount != 0) {
        auto* const xids = static_cast<Corvane_Xid*>(clientlib_allocator().allocate(xidCount * sizeof(Corvane_Xid)));
        for (std::size_t index = 0; index < xidCount; ++index) {
            xids[index] = copyXid(recordAt(index));
        }
        list.addItems(static_cast<int>(xidCount), xids);
    }
    return true;
}

}  // namespace Corvane
