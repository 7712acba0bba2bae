// What the client reads from every reply: errors and warnings, the statement context, and the fate of the transaction.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ExecutionFlags.hpp"
#include "protocol/Segment.hpp"
#include "zemt/iosfwd.hpp"

namespace Corvane {

class Connection;
class StatementContextInfo;
struct Diagnostics;

/// What a reply has done to the transaction of its session.
enum class TransactionAction : std::int32_t {
    TA_NONE = 0,
    TA_WRITETRANS = 1,  ///< A write transaction is open.
    TA_READTRANS = 2,
    TA_COMMIT = 3,
    TA_ROLLBACK = 4,
    TA_CLOSE_SESSION = 5,
    TA_COMMIT_WITH_READTRANS = 6,  ///< Committed, and the next one is open already.
    TA_COMMIT_WITH_WRITETRANS = 7,
    TA_ROLLBACK_WITH_READTRANS = 8,
    TA_ROLLBACK_WITH_WRITETRANS = 9,
};

/// Writes the enumerator's name.
zemtc::ostream& operator<<(zemtc::ostream& stream, TransactionAction action);

/// A segment of a validated reply, with the connection that has received it.
class ReplySegment : public Communication::Protocol::ReplySegment {
public:
    using MessageTypeEnum = Communication::Protocol::MessageTypeEnum;

    /// Only the readers of errors need the connection.
    ReplySegment(const Communication::Protocol::ReplySegment& segment, Connection* connection) noexcept
        : Communication::Protocol::ReplySegment(segment), m_connection(connection) {}

    /// Adds the entries of an error segment to `diagnostics`, but for the warnings that the connection ignores, and
    /// traces them. Returns false for any other segment, and when the only entry is such a warning. `singleWarning`
    /// tells that the only entry is a warning that was recorded.
    bool getSQLDiag(Diagnostics& diagnostics, bool& singleWarning) const {
        singleWarning = false;
        return getSegmentKind() == Communication::Protocol::SegmentKindEnum::ERROR &&
               readErrorPart(diagnostics, singleWarning);
    }
    bool getSQLDiag(Diagnostics& diagnostics) const {
        bool singleWarning = false;
        return getSQLDiag(diagnostics, singleWarning);
    }
    /// The same for a segment of any kind. The body asks `Connection`, which this folder doesn't know, and so is two
    /// layers up, in connection/ReplyDiagnostics.cpp.
    bool readErrorPart(Diagnostics& diagnostics, bool& singleWarning) const;

    /// Stores the statement sequence information, if the segment has any. Throws `zemtc::bad_alloc`.
    void getStatementContext(StatementContextInfo& info) const;

    /// Goes by the TRANSACTION FLAGS, or without them by the request, the function code and `diagnostics`, which
    /// `getSQLDiag` has filled. `autocommit` is the request's commit flag. `ddlAutocommit` changes when the server
    /// reports that mode.
    TransactionAction getTransactionAction(bool autocommit, bool nonTransactionalPrepare, bool& ddlAutocommit,
                                           const ExecutionFlags& flags, MessageTypeEnum requestType,
                                           const Diagnostics& diagnostics) const noexcept;
    static TransactionAction getTransactionActionByRequestAndFunctionCode(
        MessageTypeEnum requestType, Communication::Protocol::FunctionCodeEnum functionCode) noexcept;
    static TransactionAction getAutoCommitTransactionAction(TransactionAction action) noexcept;

private:
    Connection* m_connection;
};

}  // namespace Corvane
