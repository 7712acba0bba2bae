#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "protocol/Segment.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {

/// What one walk over a statement's reply has found. The views point into the reply, and those of absent parts are
/// null. Of a kind that comes more than once the first counts, unless its reader walks the parts itself.
struct ReplyContents {
    using Part = Communication::Protocol::Part;
    using ReplayOption = Communication::Protocol::WorkloadReplayContextEnum;

    /// The reply was validated, or is empty.
    explicit ReplyContents(const ReplyPacket& reply) noexcept;

    /// Calls `visit(part)` for each, in their order.
    template <class Visitor>
    void forEachPart(Visitor visit) const {
        Part part = segment.getFirstPart();
        for (std::int32_t left = segment.getNumberOfParts(); left > 0 && part.isValid(); --left) {
            visit(part);
            part = segment.GetNextPart(part);
        }
    }

    /// Returns a null id when the reply has none.
    StatementID getStatementID() const noexcept;
    /// Whether the TRANSACTION FLAGS say "rolled back" and not "committed".
    bool isRolledBack() const noexcept;
    /// Whether any row count says something else than "failed".
    bool countsExecutedRows() const noexcept;
    /// Returns the `ResultHash` or the `OutputParameterHash`, by which a workload replay compares what it gets.
    std::optional<std::string_view> getReplayHash(ReplayOption which) const noexcept;

    Communication::Protocol::ReplySegment segment;
    Communication::Protocol::FunctionCodeEnum functionCode = Communication::Protocol::FunctionCodeEnum::NIL;
    std::int32_t connectionID = 0;  ///< The session that has answered.

    Part rowsAffected;
    Part statementID;
    Part parameterMetadata;
    Part resultSetMetadata;
    Part outputParameters;
    Part transactionFlags;
    Part workloadReplayContext;
    Part incompleteParameters;
    Part sqlReplyOptions;

    bool hasCursors = false;
    bool hasResults = false;  ///< Any part with a result's id, columns, rows or options.
    bool hasRouting = false;  ///< TABLE LOCATION or PARTITION INFO.
    bool hasPrintLines = false;
};

}  // namespace Corvane
