#include "Interfaces/Corvane/impl/connection/LossVerdict.hpp"

namespace Corvane {
namespace {

using enum LossVerdict::Outcome;

bool isRepeatableQuery(const LossFacts& facts) noexcept {
    return facts.flags.has(ExecutionFlags::SELECT_QUERY) && facts.allowReconnectOnSelect;
}

LossVerdict judgeClosedSession(const LossFacts& facts) noexcept {
    if (facts.writeTransaction && facts.commandPending) {
        return {"[SESSION CLOSED][WRITE TRANS][CMD PENDING]", ConnectionDown};
    }
    if (facts.flags.has(ExecutionFlags::PREPARE)) {
        return {"[SESSION CLOSED][NO WRITE TRAN OR CMD PENDING][CMD PREPARE]", Immediate};
    }
    return {"[SESSION CLOSED][NO WRITE TRANS OR NO CMD PENDING]", ConnectionDown};
}

LossVerdict judgeWithoutWrites(const LossFacts& facts) noexcept {
    if (facts.flags.has(ExecutionFlags::COMMIT | ExecutionFlags::ROLLBACK)) {
        return {"[NO WRITE TRAN][COMMIT/ROLLBACK TRAN]", Immediate};
    }
    if (facts.flags.has(ExecutionFlags::PREPARE)) {
        return {"[NO WRITE TRAN][CMD PREPARE]", Immediate};
    }
    if (isRepeatableQuery(facts)) {
        return {"[NO WRITE TRAN][SELECT]", Immediate};
    }
    if (!facts.receiveFailed) {
        return {"[NO WRITE TRAN][SEND FAILED]", Immediate};
    }
    if (facts.oldServer) {
        return {"[NO WRITE TRAN][OLD CLIENT BEHAVIOR]", Immediate};
    }
    return {"[NO WRITE TRAN][RECV FAILED]", ConnectionDown};
}

LossVerdict judgeWithWrites(const LossFacts& facts) noexcept {
    if (facts.receiveFailed) {
        const bool mayHaveCommitted = facts.anyAutocommit || facts.flags.has(ExecutionFlags::COMMIT);
        return {"[WRITE TRANS OR REPLY TOO LARGE][RECV FAILED]", mayHaveCommitted ? ConnectionDown : RolledBack};
    }
    if (facts.commandPending) {
        return {"[WRITE TRANS][SEND FAILED][CMD PENDING]", RolledBack};
    }
    return {"[WRITE TRANS][SEND FAILED][NO CMD PENDING]", Immediate};
}

}  // namespace

LossVerdict judgeLoss(const LossFacts& facts) noexcept {
    if (facts.cancelledWithDisconnect) {
        return {"[CANCELLATION WITH DISCONNECT]", Cancelled};
    }
    if (!facts.sessionRecoverable) {
        return {"[SESSION NOT RECOVERABLE SET BY SERVER]", ConnectionDown};
    }
    if (facts.sessionAborted) {
        return {"[SESSION ABORTED]", ConnectionDown};
    }
    if (facts.sessionClosed) {
        return judgeClosedSession(facts);
    }
    return facts.writeTransaction || facts.replyProblem ? judgeWithWrites(facts) : judgeWithoutWrites(facts);
}

bool isRepeatable(const LossFacts& facts) noexcept {
    const bool wasSent = facts.receiveFailed || facts.sessionClosed;
    return !wasSent || facts.flags.has(ExecutionFlags::PREPARE) || isRepeatableQuery(facts);
}

}  // namespace Corvane
