#include "Interfaces/Corvane/impl/itab/VersionedItabWriter.hpp"

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/itab/TraceItab.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/RowsAffectedPart.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::JxrRequestMetadata;
using Communication::Protocol::RowsAffectedPart;
using InterfacesCommon::TracedCall;

/// For the headers and the small parts of a request. When they take more, the packet grows.
constexpr std::uint32_t REQUEST_OVERHEAD = 500;

}  // namespace

VersionedItabWriter::VersionedItabWriter(PreparedStatement& statement, bool isLocalOperation,
                                         const CORVANE_TAVEC_ITAB* itab) noexcept
    : ItabWriter(statement.connection(), statement), m_itab(itab), m_isLocalOperation(isLocalOperation) {}

bool VersionedItabWriter::checkStatement(PreparedStatement& statement) {
    using Code = ParseInfo::FunctionCode;
    const auto fail = [&](ErrorCode code) {
        statement.error().setRuntimeError(statement, code);
        return false;
    };
    const zemtc::shared_ptr<ParseInfo> parseInfo = statement.getParseInfo();
    if (!parseInfo) {
        return fail(ErrorCode::NotPrepared);
    }
    const Code code = parseInfo->getFunctionCode();
    if (code == Code::SELECT || code == Code::SELECT_FOR_UPDATE || code == Code::PROCEDURE_CALL_WITH_RESULTSET) {
        return fail(ErrorCode::CommandGeneratesResultSet);
    }
    if (parseInfo->parameters()->hasOutput()) {
        return fail(ErrorCode::CommandHasOutputParameters);
    }
    return !parseInfo->parameters()->isAnyEncrypted() || ItabRecord::refuseEncryption(statement);
}

Corvane_Retcode VersionedItabWriter::write() {
    const TracedCall call(streamerOf(*this), "VersionedItabWriter::write_tmp", this);
    return call.returns(m_connection->guardTransaction(m_statement.diagnostics(), [&] { return writeChunk(); }));
}

Corvane_Retcode VersionedItabWriter::writeChunk() {
    traceWrite();
    m_connection->clearStatementRoutingWarning();
    m_statement.resetDiagnostics();
    if (!checkSession() || !checkStatement(m_statement)) {
        return CORVANE_NOT_OK;
    }
    const std::optional<ItabRecord> record = ItabRecord::sanitizeItab(m_statement, m_itab, ItabMethod::Write);
    if (!record || !m_statement.checkForLostWrites()) {
        return CORVANE_NOT_OK;
    }
    const ItabChunk chunk(record->area());
    const std::optional<Rows> rows = prepareRequest(chunk);
    ReplyPacket reply;
    if (!rows || !send(*record, chunk, reply)) {
        return CORVANE_NOT_OK;
    }
    m_connection->writes().onExecutionReturned();

    // Without its counts a table of one chunk is sent as a new one the next time.
    m_accumulatedRows = rows->accumulated;
    if (rows->expected == 0 || !reply.isValid() || takeRowCounts(ReplyContents(reply), rows->expected)) {
        m_isFirstRequest = false;
    }
    if (m_statement.error()) {
        return CORVANE_NOT_OK;
    }
    return m_statement.diagnostics().isWarning() ? CORVANE_SUCCESS_WITH_INFO
                                                 : m_connection->addStatementRoutingWarningRuntimeError(m_diag, *this);
}

void VersionedItabWriter::traceWrite() const {
    TRACE_LINE(this, SQL_INFO,
               "::EXECUTE ITAB WRITE " << (m_connection->settings().autocommit ? "WITH COMMIT " : "")
                                       << m_statement.getTraceSQL() << TraceEvent("", this) << zemtc::endl
                                       << "BATCH SIZE: " << m_statement.getRowArraySize());
    if (m_itab != nullptr) {
        TRACE_LINE(this, SQL_DEBUG, "WRITER " << *m_itab);
    } else {
        TRACE_LINE(this, SQL_DEBUG, "WRITER CORVANE_TAVEC_ITAB: NULL");
    }
}

bool VersionedItabWriter::checkSession() {
    if (m_isFirstRequest || m_connection->sessions().find(m_statementID.connectionID) != nullptr) {
        return true;
    }
    m_statement.error().setRuntimeError(m_statement, ErrorCode::ItabStatementIdStale, m_statementID.connectionID);
    return false;
}

// The rows of the completing chunk count only when no chunk before it had any.
std::optional<VersionedItabWriter::Rows> VersionedItabWriter::prepareRequest(const ItabChunk& chunk) {
    const bool isCounted = !chunk.completesTable() || m_accumulatedRows == 0;
    const std::uint64_t sum = std::uint64_t{m_accumulatedRows} + (isCounted ? chunk.header().row_cnt : 0);
    if (sum > INT32_MAX) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::ItabAssertion, "Too many rows");
        return std::nullopt;
    }
    Rows rows;
    (chunk.completesTable() ? rows.expected : rows.accumulated) = static_cast<std::uint32_t>(sum);
    m_statement.m_outcomes.reset(rows.expected);
    return rows;
}

// Returns whether the chunk has gone out.
bool VersionedItabWriter::send(const ItabRecord& record, const ItabChunk& chunk, ReplyPacket& reply) {
    std::uint64_t size =
        REQUEST_OVERHEAD + (m_isFirstRequest ? JxrRequestMetadata::getDescriptionSize(record.descriptor().fcnt) : 0);
    if (!m_isLocalOperation) {
        if (!record.checkPackable(chunk, size)) {
            return false;
        }
        size += chunk.packedSizeBound();
    }
    Attempts attempts(m_isFirstRequest ? Attempts::Kind::ItabWrite : Attempts::Kind::NextItabWrite, m_statement,
                      m_statement.parseInfo(), /*timeout=*/0);
    if (!m_isFirstRequest && !attempts.returnTo(m_statementID.connectionID)) {
        return false;
    }
    attempts.setPacketSize(
        static_cast<std::uint32_t>(std::max<std::uint64_t>(size, m_connection->getStandardPacketSize())));
    const bool wasSent = attempts.run(reply, [&](StatementRequest& request) {
        // The description of the statement may be a new one by now.
        const bool hasHead = m_isFirstRequest
                                 ? checkStatement(m_statement) && request.addStatementID(attempts.statementID()) &&
                                       request.addCommandInfoPart() &&
                                       record.createJxrRequestMetadataPart(request, m_isLocalOperation)
                                 : request.addStatementID(m_statementID);
        return hasHead && (m_isLocalOperation || createChunkMetadataPart(request, record, chunk));
    });
    if (wasSent && m_isFirstRequest) {
        m_statementID = attempts.statementID();
    }
    if (attempts.isExhausted()) {
        TRACE_LINE(this, DISTRIBUTION_INFO,
                   "VersionedItabWriter<V>::write stopped retrying after " << Attempts::MAX_ATTEMPTS - 1 << " retries");
    }
    updateServerStat(reply.GetFirstSegment());
    return wasSent;
}

bool VersionedItabWriter::createChunkMetadataPart(StatementRequest& request, const ItabRecord& record,
                                                  const ItabChunk& chunk) {
    const TracedCall call(streamerOf(*this), "VersionedItabWriter<V>::createChunkMetadataPart", this);
    return record.addChunkPart(request, chunk);
}

// Returns whether the reply has a count for each row.
bool VersionedItabWriter::takeRowCounts(const ReplyContents& reply, std::uint32_t expected) {
    Error& errors = m_statement.error();
    const RowsAffectedPart counts(reply.rowsAffected);
    const std::int64_t returned = counts.size() == expected ? counts.getArgumentCount() : std::int64_t{counts.size()};
    if (returned != expected) {
        if (!errors) {
            errors.setRuntimeError(m_statement, ErrorCode::InvalidRowCounts, returned, expected);
        }
        return false;
    }
    if (errors && reply.isRolledBack()) {
        return true;
    }
    for (std::uint32_t row = 0; row < expected; ++row) {
        m_statement.m_outcomes.setCount(row, counts[row]);
        if (counts[row] == RowsAffectedPart::EXECUTE_FAILED && !errors) {
            errors.setRuntimeError(m_statement, ErrorCode::NoErrorForRow);
        }
    }
    return true;
}

}  // namespace Corvane
