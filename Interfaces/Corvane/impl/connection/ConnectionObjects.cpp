// The statements of a connection, and the end of what the server keeps for them: cursors and prepared statements.
#include <algorithm>
#include <cstdio>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfoCache.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::MessageTypeEnum;
using Communication::Protocol::PI_BUFFER_FULL;
using Communication::Protocol::PI_OK;
using Communication::Protocol::PI_Retcode;
using InterfacesCommon::TracedCall;

/// A lost session takes the object along, so there is nothing to reconnect for. No call fails because a drop has, so
/// writes that are lost with it must fail a later one.
constexpr RequestHead dropRequest(MessageTypeEnum type, const char* failureText) noexcept {
    return {.type = type,
            .failureText = failureText,
            .flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND | ExecutionFlags::NO_RECONNECT |
                     ExecutionFlags::UNREPORTED,
            .allowSessionFallback = true};
}

bool wasAdded(PI_Retcode result, Connection& connection, Diagnostics& diagnostics) {
    if (result == PI_BUFFER_FULL) {
        diagnostics.errors.setRuntimeError(connection, ErrorCode::PacketExhausted);
    }
    return result == PI_OK;
}

}  // namespace

// ---- Statements

template <class Kind>
Kind& Connection::newStatement() {
    Kind& statement = *zemtc::make_auto<Kind>(getAllocator(), *this).release();
    m_statements.append(statement);
    count(std::is_same_v<Kind, Statement> ? CORVANE_PROFILE_STATEMENTS_CREATED
                                          : CORVANE_PROFILE_PREPARED_STATEMENTS_CREATED);
    return statement;
}
template Statement& Connection::newStatement<Statement>();

template <class Kind>
Kind* Connection::createStatementOfKind(const char* method) {
    const TracedCall call(getTraceStreamer(), method, this);
    resetDiagnostics();
    Kind* statement = nullptr;
    guarded(*this, m_diag.errors, [&] {
        statement = &newStatement<Kind>();
        return CORVANE_OK;
    });
    return call.returns(statement);
}

Statement* Connection::createStatement() {
    return createStatementOfKind<Statement>("Connection::createStatement");
}

PreparedStatement* Connection::createPreparedStatement() {
    return createStatementOfKind<PreparedStatement>("Connection::createPreparedStatement");
}

void Connection::releaseStatement(Statement* statement) {
    const TracedCall call(getTraceStreamer(), "Connection::releaseStatement", this);
    if (statement == nullptr) {
        return;
    }
    if (statement->getParseInfo()) {
        TRACE_LINE(this, SQL_INFO, "::RELEASE STATEMENT " << statement->getCursorName() << TraceEvent("", statement));
    }
    m_statements.remove(*statement);
    statement->submitCounters(counters());
    zemtc::destroy(statement, getAllocator());
}

void Connection::notifyStatementsOfReconnect() {
    m_statements.forEach([](Statement& statement) {
        statement.onReconnect();
        statement.clearLocation();
    });
}

void Connection::notifyStatementsOfRollback() {
    m_statements.forEach([](Statement& statement) { statement.onRollback(); });
}

void Connection::collectStatementCounters() {
    m_statements.forEach([this](Statement& statement) { statement.submitCounters(counters()); });
}

void Connection::onDDL(EncryptionChange change) noexcept {
    m_textChanges.ofEncryption += change == EncryptionChange::OfTables ? 1 : 0;
    s_encryptionChanges.fetch_add(change == EncryptionChange::OfColumns ? 1 : 0, std::memory_order_relaxed);
    if (m_transaction.isWriteTransaction()) {
        m_openChange = std::max(m_openChange, change);
    }
    if (m_parseInfoCache) {
        m_parseInfoCache->invalidateAll();
    }
}

void Connection::onSavepoint() noexcept {
    m_unsettledKeys.onSavepoint();
    if (m_openChange != EncryptionChange::None) {
        onDDL(EncryptionChange::OfTables);
    }
}

void Connection::onContextChange() noexcept {
    ++m_textChanges.ofContext;
    if (m_parseInfoCache) {
        m_parseInfoCache->invalidateAll();
    }
}

void Connection::forgetServerObjects() {
    if (m_parseInfoCache) {
        m_parseInfoCache->forgetAll();
    }
    m_deferredDrops.clear();
    m_keptLOBs.clear();
}

// ---- Cursors

void Connection::getNextCursorName(EncodedString& name) {
    char text[sizeof "SQLCURS_4294967295"];
    name.set(text, std::snprintf(text, sizeof text, "SQLCURS_%u", ++m_cursorNameCounter), Encoding::Ascii);
}

bool Connection::checkResultValidity(CursorHoldability holdability, std::uint64_t transactionCount) const {
    if (holdability != CursorHoldability::None || transactionCount == m_transaction.transactionCount()) {
        return true;
    }
    TRACE_LINE(this, SQL_INFO,
               "INVALID NON-HOLDABLE RESULTSET DUE TO TRANSACTION COUNT "
                   << transactionCount << " NOT MATCHING CURRENT TRANSACTION COUNT " << m_transaction.transactionCount()
                   << ".");
    return false;
}

Corvane_Retcode Connection::closeCursor(const ResultSetID& id, Diagnostics& diagnostics, Statement* statement) {
    const TracedCall call(getTraceStreamer(), "Connection::closeCursor", this);
    TRACE_LINE(this, METHOD_DEBUG, "resultsetid=" << id);
    return call.returns(m_keptLOBs.postponeClose(id) ? CORVANE_OK : dropCursor(id, diagnostics, statement));
}

Corvane_Retcode Connection::dropCursor(const ResultSetID& id, Diagnostics& diagnostics, Statement* statement,
                                       CommitFlag commit) {
    const TracedCall call(getTraceStreamer(), "Connection::dropCursor", this);
    TRACE_LINE(this, METHOD_DEBUG, "resultsetid=" << id);
    if (id.isNull()) {
        return call.returns(CORVANE_OK);
    }

    const Corvane_Retcode result = guardTransaction(diagnostics, [&] {
        const auto addID = [&](RequestPacket& /*request*/, RequestSegment& segment) {
            count(CORVANE_PROFILE_CURSOR_CLOSES);
            return wasAdded(segment.AddResultSetIDPart(id.bytes), *this, diagnostics);
        };
        std::int32_t sessionID = id.connectionID;
        ReplyPacket reply;
        RequestHead head = dropRequest(MessageTypeEnum::CLOSERESULTSET, "unable to add CloseResultSet segment");
        head.commit = commit;
        const Corvane_Retcode sent = executeRequest(sessionID, head, reply, diagnostics, addID);
        if (statement != nullptr) {
            statement->observe(reply);
        }
        if (sent == CORVANE_NOT_OK) {
            fallBackAfterUnseenDrop("Connection::dropCursor", sessionID, diagnostics);
        }
        return sent;
    });
    resetDiagnostics();
    return call.returns(result);
}

// ---- Prepared statements on the server

void Connection::dropStatement(const StatementID& id) {
    const TracedCall call(getTraceStreamer(), "Connection::dropStatement", this);
    TRACE_LINE(this, METHOD_DEBUG, "statementid=" << id);
    if (id.isNull() || m_settings.dropsSuppressed) {
        return;
    }

    bool isQueued = false;
    guardTransaction(m_diag, [&] {
        if (m_execution.isReceiveInProgress()) {
            m_deferredDrops.push_back(id);
            return CORVANE_OK;
        }
        if (enqueueLazyDropStatement(id)) {
            count(CORVANE_PROFILE_STATEMENT_DROPS);
            isQueued = true;
            return CORVANE_OK;
        }

        const auto addID = [&](RequestPacket& /*request*/, RequestSegment& segment) {
            count(CORVANE_PROFILE_STATEMENT_DROPS);
            return wasAdded(segment.AddStatementIDPart(id.bytes), *this, m_diag);
        };
        const RequestHead head = dropRequest(MessageTypeEnum::DROPSTATEMENTID, "unable to add DropStatementID segment");
        std::int32_t sessionID = id.connectionID;
        if (ReplyPacket reply; executeRequest(sessionID, head, reply, m_diag, addID) == CORVANE_NOT_OK) {
            fallBackAfterUnseenDrop("Connection::dropStatement", sessionID, m_diag);
        }
        return CORVANE_OK;
    });
    if (!isQueued) {
        resetDiagnostics();
    }
}

bool Connection::enqueueLazyDropStatement(const StatementID& id) {
    PhysicalConnection* const session = m_physicalConnections.find(id.connectionID);
    if (session == nullptr || session->droppedStatements().size() >= m_settings.maxLazyDroppedStatements) {
        return false;
    }
    session->droppedStatements().push_back(id);
    return true;
}

void Connection::dropDeferredStatements() {
    if (m_deferredDrops.empty()) [[likely]] {
        return;
    }
    zemtc::vector<StatementID> ids(getAllocator());
    ids.swap(m_deferredDrops);  // the replies to these drops come through here again
    for (const StatementID& id : ids) {
        dropStatement(id);
    }
}

bool Connection::fallBackAfterDrop(const char* operation, std::int32_t id, Diagnostics& diagnostics) {
    if (diagnostics.errors.getErrorCode() != SqlCode::NON_ANCHOR_CONNECTION_DROPPED) {
        return false;
    }
    TRACE_FORCED(
        this, DISTRIBUTION_ERROR,
        "::SECONDARY SESSION FALLBACK TO PRIMARY/ANCHOR - " << operation << ' ' << InterfacesCommon::currenttime);
    diagnostics.dropOrDowngradeErrors();
    return getOrUpdatePrimaryConnection(id, diagnostics).has_value();
}

void Connection::fallBackAfterUnseenDrop(const char* operation, std::int32_t id, Diagnostics& diagnostics) {
    const bool wasDropped = diagnostics.errors.getErrorCode() == SqlCode::NON_ANCHOR_CONNECTION_DROPPED;
    if (wasDropped && !fallBackAfterDrop(operation, id, diagnostics) &&
        SqlCode::isConnectionDown(diagnostics.errors.getErrorCode())) {
        m_writes.onNotTold();
    }
}

}  // namespace Corvane
