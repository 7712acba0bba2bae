#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"

#include "protocol/ReplyOptionParts.hpp"
#include "protocol/RowsAffectedPart.hpp"
#include "protocol/StatementParts.hpp"

namespace Corvane {

namespace Protocol = Communication::Protocol;

ReplyContents::ReplyContents(const ReplyPacket& reply) noexcept
    : segment(reply.GetFirstSegment()), functionCode(segment.getFunctionCode()), connectionID(reply.getConnectionID()) {
    forEachPart([this](const Part& part) {
        using Kind = Protocol::PartKindEnum;
        const auto keepFirst = [&part](Part& slot) {
            if (!slot.isValid()) {
                slot = part;
            }
        };
        switch (part.getPartKind()) {
        case Kind::ROWSAFFECTED: keepFirst(rowsAffected); break;
        case Kind::STATEMENTID: keepFirst(statementID); break;
        case Kind::PARAMETERMETADATA: keepFirst(parameterMetadata); break;
        case Kind::OUTPUTPARAMETERS: keepFirst(outputParameters); break;
        case Kind::TRANSACTION_FLAGS: keepFirst(transactionFlags); break;
        case Kind::WORKLOAD_REPLAY_CONTEXT: keepFirst(workloadReplayContext); break;
        case Kind::INCOMPLETE_PARAMETER: keepFirst(incompleteParameters); break;
        case Kind::SQL_REPLY_OPTIONS: keepFirst(sqlReplyOptions); break;
        case Kind::RESULTSETMETADATA:
            keepFirst(resultSetMetadata);
            hasResults = true;
            break;
        case Kind::RESULTSETID: hasResults = hasCursors = true; break;
        case Kind::RESULTSET:
        case Kind::COLUMN_RESULT:
        case Kind::ROWSLOTIMAGE_RESULT:
        case Kind::RESULTSETOPTIONS: hasResults = true; break;
        case Kind::TABLE_LOCATION:
        case Kind::PARTITION_INFO: hasRouting = true; break;
        case Kind::SQL_PRINT_OPTIONS: hasPrintLines = true; break;
        default: break;
        }
    });
}

StatementID ReplyContents::getStatementID() const noexcept {
    StatementID id{.connectionID = connectionID};
    return Protocol::StatementIDPart(statementID).getStatementID(id.bytes) == Protocol::PI_OK ? id : StatementID();
}

bool ReplyContents::isRolledBack() const noexcept {
    using Flag = Protocol::TransactionFlagsEnum;
    Protocol::TransactionFlagsPart flags(transactionFlags);
    return flags.isValid() && flags.getBooleanOption(Flag::RolledBack) && !flags.getBooleanOption(Flag::Committed);
}

bool ReplyContents::countsExecutedRows() const noexcept {
    return Protocol::RowsAffectedPart(rowsAffected).hasExecutedRows();
}

std::optional<std::string_view> ReplyContents::getReplayHash(ReplayOption which) const noexcept {
    std::optional<std::string_view> first;
    Protocol::WorkloadReplayContextPart(workloadReplayContext).forEachHash(which, [&first](std::string_view hash) {
        first = first.value_or(hash);
    });
    return first;
}

}  // namespace Corvane
