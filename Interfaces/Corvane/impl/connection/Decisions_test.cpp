// The two decisions of the request road that need no server: what a reply has done to the transaction, and what a lost
// session becomes.
#include <gtest/gtest.h>

#include <vector>

#include "Interfaces/Corvane/impl/connection/LossVerdict.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplySegment.hpp"
#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"
#include "protocol/Packet.hpp"
#include "protocol/ReplyOptionParts.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Code = Protocol::FunctionCodeEnum;
using Type = Protocol::MessageTypeEnum;
using Flags = ExecutionFlags;

struct ActionCase {
    TransactionAction expected;
    std::vector<int> flags = {};  ///< The options that are true; no part without any.
    Code functionCode = Code::NIL;
    Type request = Type::EXECUTE;
    bool autocommit = false;
    bool failed = false;
};

TransactionAction actionOf(const ActionCase& row) {
    alignas(8) unsigned char buffer[256];
    Protocol::ReplyPacket packet(reinterpret_cast<Protocol::RawPacket*>(buffer), sizeof buffer);
    Protocol::ReplySegment segment = packet.AddSegment(false);
    segment.setFunctionCode(row.functionCode);
    if (!row.flags.empty()) {
        Protocol::TransactionFlagsPart part(segment.addTransactionFlagPart());
        for (const int id : row.flags) {
            part.addCountedOption(static_cast<Protocol::TransactionFlagsEnum>(id), Protocol::OptionValue::Bool(true));
        }
        segment.ClosePart(part);
    }
    Diagnostics diagnostics(zemtc::allocator::global_allocator(), false, false);
    if (row.failed) {
        diagnostics.errors.addMemoryAllocationFailed();
    }
    bool ddlAutocommit = true;
    return ReplySegment(segment, nullptr)
        .getTransactionAction(row.autocommit, false, ddlAutocommit, row.request == Type::PREPARE ? Flags::PREPARE : 0U,
                              row.request, diagnostics);
}

TEST(TransactionAction, FollowsTheFlagsOrElseTheFunctionCode) {
    using enum TransactionAction;
    const ActionCase cases[] = {
        {TA_COMMIT_WITH_WRITETRANS, {0, 1, 4}},
        {TA_CLOSE_SESSION, {0, 6}},
        {TA_ROLLBACK, {0}},
        {TA_ROLLBACK_WITH_READTRANS, {0, 5}},
        {TA_COMMIT_WITH_READTRANS, {1, 5}},
        {TA_READTRANS, {5}},
        {TA_WRITETRANS, {4, 5}},
        {TA_COMMIT, {4}, Code::INSERT, Type::EXECUTEDIRECT, true},
        {TA_ROLLBACK, {0}, Code::INSERT, Type::EXECUTEDIRECT, true},
        {TA_READTRANS, {5}, Code::SELECT, Type::PREPARE, true},
        {TA_NONE, {}, Code::INSERT},
        {TA_READTRANS, {}, Code::SELECT},
        {TA_COMMIT, {}, Code::COMMIT},
        {TA_NONE, {}, Code::SELECT, Type::EXECUTE, false, true},
        {TA_COMMIT, {}, Code::SELECT, Type::EXECUTE, true, true},
        {TA_NONE, {}, Code::NIL, Type::CLOSERESULTSET, true},
        {TA_READTRANS, {}, Code::INSERT, Type::PREPARE},
        {TA_NONE, {}, Code::INSERT, Type::PREPARE, false, true},
    };
    for (const ActionCase& row : cases) {
        EXPECT_EQ(static_cast<int>(actionOf(row)), static_cast<int>(row.expected)) << "row " << &row - cases;
    }
}

TEST(LossVerdict, IsTheFirstRowThatMatches) {
    using enum LossVerdict::Outcome;
    const struct {
        LossFacts facts;
        const char* reason;
        LossVerdict::Outcome outcome;
        bool repeatable;
    } cases[] = {
        {{.sessionAborted = true, .cancelledWithDisconnect = true}, "[CANCELLATION WITH DISCONNECT]", Cancelled, true},
        {{.flags = Flags::COMMIT, .sessionRecoverable = false},
         "[SESSION NOT RECOVERABLE SET BY SERVER]",
         ConnectionDown,
         true},
        {{.receiveFailed = true, .sessionAborted = true}, "[SESSION ABORTED]", ConnectionDown, false},
        {{.flags = Flags::PREPARE, .sessionClosed = true, .writeTransaction = true, .commandPending = true},
         "[SESSION CLOSED][WRITE TRANS][CMD PENDING]",
         ConnectionDown,
         true},
        {{.flags = Flags::PREPARE, .sessionClosed = true},
         "[SESSION CLOSED][NO WRITE TRAN OR CMD PENDING][CMD PREPARE]",
         Immediate,
         true},
        {{.sessionClosed = true}, "[SESSION CLOSED][NO WRITE TRANS OR NO CMD PENDING]", ConnectionDown, false},
        {{.flags = Flags::ROLLBACK, .receiveFailed = true}, "[NO WRITE TRAN][COMMIT/ROLLBACK TRAN]", Immediate, false},
        {{.flags = Flags::PREPARE, .receiveFailed = true}, "[NO WRITE TRAN][CMD PREPARE]", Immediate, true},
        {{.flags = Flags::SELECT_QUERY, .receiveFailed = true, .allowReconnectOnSelect = true},
         "[NO WRITE TRAN][SELECT]",
         Immediate,
         true},
        {{.receiveFailed = true, .oldServer = true}, "[NO WRITE TRAN][OLD CLIENT BEHAVIOR]", Immediate, false},
        {{.flags = Flags::SELECT_QUERY, .receiveFailed = true}, "[NO WRITE TRAN][RECV FAILED]", ConnectionDown, false},
        {{}, "[NO WRITE TRAN][SEND FAILED]", Immediate, true},
        {{.writeTransaction = true, .commandPending = true},
         "[WRITE TRANS][SEND FAILED][CMD PENDING]",
         RolledBack,
         true},
        {{.writeTransaction = true}, "[WRITE TRANS][SEND FAILED][NO CMD PENDING]", Immediate, true},
        {{.flags = Flags::PREPARE, .receiveFailed = true, .replyProblem = true},
         "[WRITE TRANS OR REPLY TOO LARGE][RECV FAILED]",
         RolledBack,
         true},
        {{.flags = Flags::COMMIT, .receiveFailed = true, .writeTransaction = true},
         "[WRITE TRANS OR REPLY TOO LARGE][RECV FAILED]",
         ConnectionDown,
         false},
        {{.receiveFailed = true, .writeTransaction = true, .anyAutocommit = true},
         "[WRITE TRANS OR REPLY TOO LARGE][RECV FAILED]",
         ConnectionDown,
         false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        EXPECT_STREQ(judgeLoss(row.facts).reason, row.reason);
        EXPECT_EQ(judgeLoss(row.facts).outcome, row.outcome);
        EXPECT_EQ(isRepeatable(row.facts), row.repeatable);
    }
}

}  // namespace
}  // namespace Corvane
