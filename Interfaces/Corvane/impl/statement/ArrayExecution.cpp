#include "Interfaces/Corvane/impl/statement/ArrayExecution.hpp"

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/ImplicitJoinScope.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/statement/TableParameters.hpp"
#include "protocol/RowsAffectedPart.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;

bool yieldsResult(Protocol::FunctionCodeEnum code) noexcept {
    using Code = Protocol::FunctionCodeEnum;
    return code == Code::SELECT || code == Code::SELECT_FOR_UPDATE || code == Code::EXPLAIN ||
           code == Code::PROCEDURE_CALL_WITH_RESULTSET;
}

}  // namespace

ArrayExecution::ArrayExecution(PreparedStatement& statement, std::uint32_t timeout) noexcept
    : m_statement(statement),
      m_outcomes(statement.m_outcomes),
      m_timeout(timeout),
      m_rowCount(statement.getRowArraySize()),
      m_packet(statement.getAllocator()) {}

Corvane_Retcode ArrayExecution::run() {
    m_statement.connection().guardTransaction(m_statement.diagnostics(), [&] {
        if (check() && m_statement.checkMayExecute()) {
            sendPackets();
        }
        return CORVANE_OK;
    });
    // An error that is left here has kept a packet from being sent.
    if (m_statement.error() && m_firstRow < m_rowCount) {
        if (!m_hasBadRow) {
            m_outcomes.forgetFrom(m_firstRow);
        }
        m_outcomes.failRow(m_hasBadRow ? m_nextRow : m_firstRow);
    }
    // With auto-commit, its packets are stored, even if rows that another session held back are lost meanwhile.
    if (m_isHeldBack || !m_statement.connection().settings().autocommit) {
        m_statement.revokeLostRows();
    }
    return m_outcomes.finish();
}

// The description may change with every packet.
bool ArrayExecution::check() {
    const ParseInfo& parseInfo = m_statement.parseInfo();
    const ParameterDescription& parameters = *parseInfo.parameters();
    if (parameters.hasTable()) {
        return m_statement.checkInputsBound() && m_statement.tables().check(parameters, m_rowCount);
    }
    const bool isQuery = yieldsResult(parseInfo.getFunctionCode());
    if (isQuery || parameters.hasOutput()) {
        m_statement.error().setRuntimeError(
            m_statement, isQuery ? ErrorCode::CommandGeneratesResultSet : ErrorCode::CommandHasOutputParameters);
        return false;
    }
    return m_statement.checkKindsSupported() && m_statement.checkInputsBound();
}

void ArrayExecution::sendPackets() {
    const ImplicitJoinScope joinScope(m_statement.connection());
    WorkloadReplayContext total;
    std::int32_t session = 0;
    for (bool goesOn = true; goesOn && m_firstRow < m_rowCount;) {
        Attempts attempts(Attempts::Kind::Packet, m_statement, m_statement.parseInfo(), m_timeout);
        if (session != 0) {
            attempts.stayOn(session);
            attempts.forbidRepeatAfterLoss();
        }
        ReplyPacket reply;
        if (!attempts.run(reply, [&](StatementRequest& request) { return fill(attempts, request); })) {
            break;
        }
        session = attempts.connectionID();
        m_isHeldBack = m_isHeldBack || m_statement.connection().writes().isHolding(session);
        m_firstRow = m_nextRow;
        goesOn = takeReply(attempts, reply);
        total += m_statement.getWorkloadReplayContext();
        m_statement.getWorkloadReplayContext().clear();
    }
    m_statement.getWorkloadReplayContext() = total;
}

// Returns false also, without an error, when all rows that were left have overflowed.
bool ArrayExecution::fill(const Attempts& attempts, StatementRequest& request) {
    m_nextRow = m_firstRow;
    m_packet.clear();
    m_outcomes.forgetFrom(m_firstRow);
    if (!check() || !request.addExecuteHead(attempts.statementID(), m_firstRow == 0, !attempts.hasReprepared())) {
        return false;
    }
    Protocol::ParametersPart part(request.openPart(Protocol::PartKindEnum::PARAMETERS));
    if (!part.isValid()) {
        return false;
    }
    RowWriter& writer = m_statement.m_rowWriter;
    writer.planInputs(m_statement.parseInfo().parameters(), "DAE handling in batch execution");
    LOBUpload& upload = m_statement.lobs().upload();
    upload.beginRequest(std::int64_t{m_firstRow} + 1, m_timeout);
    const bool hasLOBs = m_statement.parseInfo().parameters()->has(ParameterDescription::Kind::LOB);
    const std::uint32_t reserve = hasLOBs ? upload.getRowReserve() : 0;

    const std::uint32_t rowLimit = m_statement.connection().settings().batchRowLimit;
    for (; m_nextRow < m_rowCount && m_packet.size() < rowLimit; ++m_nextRow) {
        const Corvane_Retcode result = writer.write(part, m_nextRow, m_packet.empty() ? &request : nullptr, reserve);
        if (result == CORVANE_OK) [[likely]] {
            m_packet.push_back(m_nextRow);
        } else if (result == CORVANE_OVERFLOW) {
            m_outcomes.failRow(m_nextRow);
        } else if (result == CORVANE_BUFFER_FULL) {
            break;
        } else {
            m_hasBadRow = true;
            return false;
        }
    }
    if (hasLOBs && !upload.handleLOBsForExecute(part)) {
        return false;
    }
    if (m_nextRow == m_rowCount) {
        part.setAttributes(Protocol::PartAttributesEnum::LAST_PACKET);
    }
    request.closePart(part);
    return !m_packet.empty();
}

// Sends the rest of the large objects of the rows that the server has taken. Returns false when that fails.
bool ArrayExecution::finishLOBs(const ReplyContents& reply) {
    ParameterLOBs& lobs = m_statement.lobs();
    if (lobs.writeLOBs().empty()) [[likely]] {
        return true;
    }
    const Protocol::RowsAffectedPart counts(reply.rowsAffected);
    const bool hasError = static_cast<bool>(m_statement.error());
    const bool isRolledBack = reply.isRolledBack();
    for (std::size_t index = 0; index < m_packet.size(); ++index) {
        if (isRolledBack ||
            (index < counts.size() ? counts[index] == Protocol::RowsAffectedPart::EXECUTE_FAILED : hasError)) {
            lobs.clearWriteLOBs(std::int64_t{m_packet[index]} + 1, std::int64_t{m_packet[index]} + 1);
        }
    }
    const KeptDiagnostics ofRows(m_statement.diagnostics(), KeptDiagnostics::Return::BeforeNew);
    return lobs.upload().setWriteLOBIdsFromReply(reply) && lobs.upload().sendBoundData();
}

// Returns whether the array goes on.
bool ArrayExecution::takeReply(const Attempts& attempts, const ReplyPacket& reply) {
    const ReplyContents contents(reply);
    const bool hasFailedAsAWhole = !finishLOBs(contents) || contents.isRolledBack();
    const bool hasError = static_cast<bool>(m_statement.error());
    const bool goesOn = m_outcomes.takePacket({m_packet.data(), m_packet.size()},
                                              Protocol::RowsAffectedPart(contents.rowsAffected), hasFailedAsAWhole);
    m_statement.m_results.discard(contents);
    m_statement.m_printLines.take(contents);
    m_statement.m_printLines.take(ReplyContents(m_statement.lobs().upload().lastReply()));
    if (hasError) {
        return goesOn && !attempts.hasLostWrites();
    }
    m_statement.takeSuccess(contents, attempts.transactionCountBefore());
    if (!m_statement.handleSQLReplyOptions(contents)) {
        for (const std::uint32_t row : m_packet) {
            m_outcomes.revoke(row);
        }
        m_outcomes.failRow(m_packet.front());
        return false;
    }
    return goesOn;
}

}  // namespace Corvane
