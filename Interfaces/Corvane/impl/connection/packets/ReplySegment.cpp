// The readers that need no connection. `readErrorPart` is in ../ReplyDiagnostics.cpp.
#include "Interfaces/Corvane/impl/connection/packets/ReplySegment.hpp"

#include <iterator>

#include "Interfaces/Corvane/impl/connection/packets/StatementContextInfo.hpp"
#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"
#include "protocol/ReplyOptionParts.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using enum TransactionAction;
using Protocol::MessageTypeEnum;
using Protocol::TransactionFlagsEnum;

/// These requests commit nothing, whatever their commit flag says.
bool isOutsideTransactions(MessageTypeEnum type) {
    return type == MessageTypeEnum::NIL || type == MessageTypeEnum::PREPARE ||
           type == MessageTypeEnum::CLOSERESULTSET || type == MessageTypeEnum::DROPSTATEMENTID;
}

TransactionAction actionOfFlags(Protocol::TransactionFlagsPart& flags) {
    if (flags.getBooleanOption(TransactionFlagsEnum::SessionClosing)) {
        return TA_CLOSE_SESSION;
    }
    // A row for how the old transaction has ended, a column for what is open now.
    static constexpr TransactionAction ACTIONS[3][3] = {
        {TA_NONE, TA_READTRANS, TA_WRITETRANS},
        {TA_ROLLBACK, TA_ROLLBACK_WITH_READTRANS, TA_ROLLBACK_WITH_WRITETRANS},
        {TA_COMMIT, TA_COMMIT_WITH_READTRANS, TA_COMMIT_WITH_WRITETRANS},
    };
    const auto rank = [&flags](TransactionFlagsEnum lower, TransactionFlagsEnum higher) {
        return flags.getBooleanOption(higher) ? 2 : static_cast<int>(flags.getBooleanOption(lower));
    };
    const int ended = rank(TransactionFlagsEnum::RolledBack, TransactionFlagsEnum::Committed);
    return ACTIONS[ended]
                  [rank(TransactionFlagsEnum::ReadTransactionOpen, TransactionFlagsEnum::WriteTransactionStarted)];
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, TransactionAction action) {
    static constexpr const char* NAMES[] = {
        "TA_NONE",
        "TA_WRITETRANS",
        "TA_READTRANS",
        "TA_COMMIT",
        "TA_ROLLBACK",
        "TA_CLOSE_SESSION",
        "TA_COMMIT_WITH_READTRANS",
        "TA_COMMIT_WITH_WRITETRANS",
        "TA_ROLLBACK_WITH_READTRANS",
        "TA_ROLLBACK_WITH_WRITETRANS",
    };
    const auto index = static_cast<std::uint32_t>(action);
    return index < std::size(NAMES) ? stream << NAMES[index] : stream << index;
}

void ReplySegment::getStatementContext(StatementContextInfo& info) const {
    Protocol::StatementContextPart part(FindPart(Protocol::PartKindEnum::STATEMENT_CONTEXT));
    for (bool more = part.firstOption(); more; more = part.nextOption() == Protocol::PI_OK) {
        if (part.getOptionID() != Protocol::StatementContextEnum::StatementSequenceInfo) {
            continue;
        }
        std::uint32_t length = 0;
        if (const char* const bytes = part.getOptionStringValue(length)) {
            info.set(reinterpret_cast<const unsigned char*>(bytes), length);
            return;
        }
    }
}

TransactionAction ReplySegment::getTransactionAction(bool autocommit, bool nonTransactionalPrepare, bool& ddlAutocommit,
                                                     const ExecutionFlags& flags, MessageTypeEnum requestType,
                                                     const Diagnostics& diagnostics) const noexcept {
    TransactionAction action = TA_NONE;
    if (Protocol::TransactionFlagsPart part(FindPart(Protocol::PartKindEnum::TRANSACTION_FLAGS)); part.isValid()) {
        action = actionOfFlags(part);
        if (part.findOption(TransactionFlagsEnum::DDLAutocommit) == Protocol::PI_OK) {
            ddlAutocommit = part.getOptionBoolValue();
        }
    } else if (flags.has(ExecutionFlags::PREPARE)) {
        return autocommit || nonTransactionalPrepare || diagnostics.errors ? TA_NONE : TA_READTRANS;
    } else if (!diagnostics.errors) {
        action = getTransactionActionByRequestAndFunctionCode(requestType, getFunctionCode());
        if (autocommit && !isOutsideTransactions(requestType)) {
            return TA_COMMIT;
        }
    }
    return autocommit && !isOutsideTransactions(requestType) ? getAutoCommitTransactionAction(action) : action;
}

TransactionAction ReplySegment::getTransactionActionByRequestAndFunctionCode(
    MessageTypeEnum requestType, Protocol::FunctionCodeEnum functionCode) noexcept {
    using Code = Protocol::FunctionCodeEnum;
    if (isOutsideTransactions(requestType)) {
        return TA_NONE;
    }
    switch (functionCode) {
    case Code::SELECT:
    case Code::EXPLAIN:
    case Code::PROCEDURE_CALL:
    case Code::PROCEDURE_CALL_WITH_RESULTSET:
    case Code::FETCH:
    case Code::READLOB:
    case Code::FINDLOB: return TA_READTRANS;
    case Code::ROLLBACK: return TA_ROLLBACK;
    case Code::COMMIT: return TA_COMMIT;
    default: return TA_NONE;
    }
}

TransactionAction ReplySegment::getAutoCommitTransactionAction(TransactionAction action) noexcept {
    return action == TA_ROLLBACK || action == TA_CLOSE_SESSION ? action : TA_COMMIT;
}

}  // namespace Corvane
