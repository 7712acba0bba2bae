// Direct executions, and the steps that they share with prepared ones.
#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ReplyOptionParts.hpp"
#include "protocol/RowsAffectedPart.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::RowsAffectedPart;
using InterfacesCommon::TracedCall;

}  // namespace

// ---- One text

Corvane_Retcode Statement::execute(const char* sql, long long length, Encoding encoding, bool /*recycle*/,
                                   bool sendDuringReconnect, bool /*unused*/, std::uint32_t timeout,
                                   const char* maskedSqlForTrace) {
    const TracedCall call(streamerOf(*this), "Statement::execute", this);
    return call.returns(connection().guardTransaction(m_diag, [&] {
        if (!beginExecution(1)) {
            return CORVANE_NOT_OK;
        }
        unprepare();
        if (!setText(sql, length, encoding, maskedSqlForTrace) || !checkMayExecute()) {
            return CORVANE_NOT_OK;
        }
        ReplyPacket reply;
        Attempts attempts(*this, m_text, sendDuringReconnect, timeout);
        sendText(attempts, reply);
        takeSingleReply(ReplyContents(reply), 0, attempts.transactionCountBefore());
        return concludeExecution(CORVANE_OK);
    }));
}

void Statement::sendText(Attempts& attempts, ReplyPacket& reply) {
    traceCommand("::EXECUTE ");
    attempts.run(reply, [&](StatementRequest& request) { return request.addCommand(m_text.bytes()); });
}

// ---- A batch of texts

Corvane_Retcode Statement::addBatch(const char* sql, long long length, Encoding encoding) {
    return guarded(*this, error(), [&] {
        SqlText text(getAllocator());
        if (!text.set(sql, length, encoding, /*masked=*/nullptr, *this)) {
            return CORVANE_NOT_OK;
        }
        m_batch.push_back(std::move(text));
        return CORVANE_OK;
    });
}

Corvane_Retcode Statement::executeTextBatch(std::uint32_t timeout) {
    const TracedCall call(streamerOf(*this), "Statement::executeBatch", this);
    zemtc::vector<SqlText> texts(getAllocator());
    texts.swap(m_batch);  // a caller who is told of a failure adds them again
    return call.returns(connection().guardTransaction(m_diag, [&] {
        const auto count = static_cast<std::uint32_t>(texts.size());
        if (!beginExecution(count)) {
            return CORVANE_NOT_OK;
        }
        if (count == 0) {
            return CORVANE_OK;
        }
        unprepare();
        WorkloadReplayContext total;
        std::uint32_t firstOfTransaction = 0;
        for (std::uint32_t row = 0; row < count; ++row) {
            const Corvane_Retcode result = connection().guardTransaction(m_diag, [&] {
                getWorkloadReplayContext().clear();
                const bool hasRun = runBatchText(texts[row], row, firstOfTransaction, timeout);
                total += getWorkloadReplayContext();
                return hasRun ? CORVANE_OK : CORVANE_NOT_OK;
            });
            if (result != CORVANE_OK) {
                m_outcomes.failRow(row);
                revokeLostRows(firstOfTransaction);
                break;
            }
            m_outcomes.setAside();
        }
        const Corvane_Retcode result = m_outcomes.finish();
        getWorkloadReplayContext() = total;
        return concludeExecution(result);
    }));
}

bool Statement::runBatchText(const SqlText& text, std::uint32_t row, std::uint32_t& firstOfTransaction,
                             std::uint32_t timeout) {
    m_text = text;
    calculateStatementHash();
    if (!checkMayExecute()) {
        return false;
    }
    ReplyPacket reply;
    Attempts attempts(*this, m_text, /*sendDuringReconnect=*/false, timeout);
    sendText(attempts, reply);
    const ReplyContents contents(reply);
    if (contents.hasCursors && !error()) {
        m_results.discard(contents);
        error().setRuntimeError(*this, ErrorCode::CommandGeneratesResultSet);
        return false;
    }
    const bool hasRun = takeSingleReply(contents, row, attempts.transactionCountBefore());
    m_results.destroy();
    // A reconnect on the way has ended a transaction too, but not that of this text. A session that waits for a large
    // object commits nothing.
    if (hasRun && connection().transaction().transactionCount() != attempts.transactionCountBefore() &&
        !connection().writes().isHolding(attempts.connectionID())) {
        firstOfTransaction = row + 1;  // the text has committed what came before it
    }
    return hasRun;
}

// ---- The steps of every execution

bool Statement::beginExecution(std::uint32_t rows) {
    resetDiagnostics();
    if (isWaitingForData()) {
        m_outcomes.extendTo(rows);  // the execution that waits still needs its status
        error().setRuntimeError(*this, ErrorCode::DataAtExecuteExpected);
        return false;
    }
    m_outcomes.reset(rows);
    resetResults();
    return true;
}

bool Statement::checkMayExecute() {
    if (m_concurrency == Corvane_Statement::CONCUR_UPDATABLE) {
        error().setRuntimeError(*this, ErrorCode::NotImplemented, "CONCUR_UPDATABLE",
                                "Interfaces/Corvane/impl/Statement", __LINE__);
        return false;
    }
    return checkForLostWrites();
}

bool Statement::checkForLostWrites() {
    m_writeNote = connection().writes().note();
    if (isInternal()) {
        return true;  // only the application's own tell it
    }
    connection().settings().closeWasRefused = false;  // the next close has a transaction to end
    return connection().checkForLostWrites(m_diag);
}

void Statement::revokeLostRows(std::uint32_t firstRow) noexcept {
    if (connection().writes().hasLostSince(m_writeNote)) [[unlikely]] {
        m_outcomes.revokeFrom(firstRow);
    }
}

void Statement::takeSuccess(const ReplyContents& reply, std::uint64_t transactionCountBefore) {
    m_functionCode = reply.functionCode;
    switch (m_functionCode) {
    case FunctionCode::DDL:
        connection().onDDL(ClientEncryption::containsWord(m_text.bytes(), "CLIENTSIDE") ? EncryptionChange::OfColumns
                           : connection().settings().keyStorePassword.isEmpty()         ? EncryptionChange::None
                                                                                        : EncryptionChange::OfTables);
        break;
    case FunctionCode::SAVEPOINT: connection().onSavepoint(); break;
    case FunctionCode::COMMIT: connection().onCommit(transactionCountBefore); break;
    case FunctionCode::ROLLBACK: connection().onRollback(transactionCountBefore); break;
    default: break;
    }
    if (m_parseInfo) {
        m_parseInfo->takeRouting(reply);
    }
}

bool Statement::takeSingleReply(const ReplyContents& reply, std::uint32_t row, std::uint64_t transactionCountBefore) {
    m_outcomes.takeSingle(row, RowsAffectedPart(reply.rowsAffected), error() && reply.isRolledBack());
    if (error()) {
        if (ClientEncryption::containsWord(m_text.bytes(), "CLIENTSIDE")) {
            connection().onDDL(EncryptionChange::OfColumns);  // the server may have run it, and only the reply be lost
        }
        m_results.discard(reply);
        m_printLines.take(reply);
        return false;
    }
    // The results come first: from then on the statement owns their cursors, whatever else fails.
    if (reply.hasResults && !succeeded(m_results.take(reply, m_parseInfo ? m_parseInfo->columns() : nullptr))) {
        return false;
    }
    takeSuccess(reply, transactionCountBefore);
    m_printLines.take(reply);
    const bool hasNotCommitted = reply.functionCode == FunctionCode::COMMIT && !connection().writes().mayCommit();
    if (hasNotCommitted) {
        connection().reportLostWrites(m_diag);
    }
    if (hasNotCommitted || !handleSQLReplyOptions(reply)) {
        m_outcomes.revoke(row);
        m_results.destroy();
        return false;
    }
    return true;
}

bool Statement::handleSQLReplyOptions(const ReplyContents& reply) {
    if (!reply.sqlReplyOptions.isValid() || isInternal()) [[likely]] {
        return true;
    }
    const ClientEncryption::KeyStatement statement(reply.sqlReplyOptions, getAllocator());
    return ClientEncryption::DMLOperationHandler(*this).handle(statement, m_text.bytes());
}

Corvane_Retcode Statement::concludeExecution(Corvane_Retcode result) {
    connection().writes().onExecutionReturned();
    if (error()) {
        return result == CORVANE_NOT_OK ? result : error().getReturnCode();
    }
    traceOutcome();
    Connection& owner = connection();
    if (const zemtc::shared_ptr<RoutingInfo> remarks = owner.collectsRoutingInfo() ? owner.getRoutingInfo() : nullptr) {
        remarks->clear();
    }
    if (result != CORVANE_OK) {
        return result;
    }
    return m_diag.isWarning() ? CORVANE_SUCCESS_WITH_INFO : owner.addStatementRoutingWarningRuntimeError(m_diag, *this);
}

// ---- The SQL trace

void Statement::traceCommand(const char* title) const {
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << title << m_cursorName << TraceEvent("", this) << zemtc::endl
                   << "SQL COMMAND : " << m_text.forTrace());
}

void Statement::traceOutcome() const {
    if (const ResultSet* const result = m_results.current()) {
        TRACE_LINE(this, SQL_INFO, "RESULTSET ID: " << result->getResultSetID());
    } else {
        TRACE_LINE(this, SQL_INFO, "ROWS AFFECTED : " << m_outcomes.rowsAffected());
    }
}

}  // namespace Corvane
