#include "Interfaces/Corvane/impl/statement/StatementRequest.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "protocol/StatementParts.hpp"

namespace Corvane {

namespace Protocol = Communication::Protocol;

namespace {

/// Packets and parts grow by multiples of it.
constexpr std::uint64_t ALIGNMENT = 8;

}  // namespace

StatementRequest::StatementRequest(Statement& statement) noexcept
    : m_statement(statement), m_packet(statement.connection()) {}

bool StatementRequest::begin(std::int32_t& connectionID, RequestHead head) {
    head.packetSize = head.packetSize != 0 ? head.packetSize : m_statement.getPacketSize();
    head.queryTimeout = m_statement.getEffectiveQueryTimeout();
    m_segment = m_statement.connection().beginRequest(m_packet, connectionID, head, m_statement.diagnostics());
    m_connectionID = connectionID;
    return m_segment.isValid();
}

void StatementRequest::setCursorOptions() {
    using Option = Protocol::CommandOptionEnum;
    const Statement::HoldabilityType holdability = m_statement.getResultSetHoldability();
    const bool holdsOverBoth = holdability == Corvane_Statement::CURSOR_HOLD_OVER_COMMIT_AND_ROLLBACK;
    if (holdsOverBoth || holdability == Corvane_Statement::CURSOR_HOLD_OVER_COMMIT) {
        m_segment.addCommandOption(Option::HOLD_OVER_COMMIT);
    }
    if ((holdsOverBoth || holdability == Corvane_Statement::CURSOR_HOLD_OVER_ROLLBACK) &&
        m_statement.connection().settings().holdCursorOverRollback) {
        m_segment.addCommandOption(Option::HOLD_OVER_ROLLBACK);
    }
    if (m_statement.getEffectiveResultSetType() != Corvane_Statement::FORWARD_ONLY) {
        m_segment.addCommandOption(Option::SCROLLABLE_CURSOR);
    }
}

bool StatementRequest::addCommand(std::string_view text) {
    if (!addCommandInfoPart()) {
        return false;
    }
    Part part = openPart(PartKind::COMMAND, text.size());
    part.AddArgument(text.data(), text.size());
    closePart(part);
    return part.isValid();
}

bool StatementRequest::addCommandInfoPart() {
    constexpr std::uint64_t OPTION_BYTES = 16;  // two ids and types, a length and a number
    const Statement::CommandInfo& info = m_statement.getCommandInfo();
    if (info.text.empty()) {
        return true;
    }
    Protocol::CommandInfoPart part(openPart(PartKind::COMMANDINFO, OPTION_BYTES + info.text.size()));
    part.addCommandInfo(info.text.c_str(), info.text.size(), info.number);
    closePart(part);
    return part.isValid();
}

bool StatementRequest::addRoutingInfoPart() {
    Connection& connection = m_statement.connection();
    const zemtc::shared_ptr<RoutingInfo> remarks =
        connection.collectsRoutingInfo() ? connection.getRoutingInfo() : nullptr;
    return !remarks || remarks->addRoutingInfoPart(m_segment, m_statement, m_statement.diagnostics()) == CORVANE_OK;
}

bool StatementRequest::addExecuteHead(const StatementID& id, bool isFirst, bool mayJoin) {
    return (!isFirst || (addRoutingInfoPart() && addCommandInfoPart())) && addStatementID(id) &&
           (!mayJoin || joinIfDue());
}

bool StatementRequest::addStatementID(const StatementID& id) {
    Protocol::StatementIDPart part(openPart(PartKind::STATEMENTID, sizeof id.bytes));
    part.addStatementID(id.bytes);
    closePart(part);
    return part.isValid();
}

bool StatementRequest::joinIfDue() {
    using Status = Connection::ImplicitJoinStatus;
    Connection& connection = m_statement.connection();
    const Transaction& transaction = connection.transaction();
    if (connection.getImplicitJoinStatus() == Status::None ||
        !transaction.isWriteTransactionCandidate(m_connectionID) ||
        transaction.isWriteTransactionParticipant(m_connectionID)) {
        return true;
    }
    m_joins = true;
    const TransactionToken& token = transaction.token();
    Part part = openPart(PartKind::TRANSACTION_ID, Part::getVariableFieldDataSize(token.size(), false, false));
    part.AddVariableFieldData(token.data(), token.size());
    closePart(part);
    return part.isValid();
}

StatementRequest::Part StatementRequest::openPart(PartKind kind, std::uint64_t size) {
    Part part = m_segment.AddPart(kind, size);
    if (!part.isValid() && m_segment.getNumberOfParts() != Protocol::MAX_PARTS) {
        const std::uint64_t needed = Protocol::PART_HEADER_SIZE + Protocol::padded(size);
        if (!grow(part, needed - std::min<std::uint64_t>(needed, m_segment.getRemainingBytes()))) {
            return {};
        }
        part = m_segment.AddPart(kind, size);
    }
    if (!part.isValid()) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::PacketExhausted);
    }
    return part;
}

bool StatementRequest::grow(Part& part, std::uint64_t needed) {
    const Connection& connection = m_statement.connection();
    const std::uint64_t size = m_packet.getCapacity();
    const std::uint64_t limit = connection.getPacketSizeLimit() / ALIGNMENT * ALIGNMENT;
    const std::uint64_t extra = std::max({std::min(size, limit - std::min(limit, size)), needed, std::uint64_t{1}});
    return m_packet.resizePacket(m_segment, part, extra, &connection, m_statement.diagnostics());
}

}  // namespace Corvane
