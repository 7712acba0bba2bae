// The decision what a lost session becomes, apart from its execution.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ExecutionFlags.hpp"

namespace Corvane {

/// How the session was lost, and the state of its connection at that moment.
struct LossFacts {
    ExecutionFlags flags = {};   ///< Of the request.
    bool receiveFailed = false;  ///< The request has gone out, and its reply has not come.
    bool sessionClosed = false;  ///< A reply has reported the end of the session.
    bool sessionAborted = false;
    bool replyProblem = false;  ///< The reply was too large or malformed, or could not be decompressed.
    bool cancelledWithDisconnect = false;
    bool sessionRecoverable = true;
    bool writeTransaction = false;
    bool commandPending = false;  ///< The write transaction has executed something.
    bool anyAutocommit = false;   ///< Of statements or of DDL.
    bool oldServer = false;
    bool allowReconnectOnSelect = false;
};

struct LossVerdict {
    enum class Outcome : std::uint8_t {
        Immediate,  ///< Nothing is lost: the connection may reconnect at once, and report only that.
        // After these, the next request reconnects.
        ConnectionDown,
        RolledBack,  ///< And it is certain that nothing was committed.
        Cancelled,
    };

    const char* reason;  ///< For the trace.
    Outcome outcome;
};

LossVerdict judgeLoss(const LossFacts& facts) noexcept;

/// Returns whether the request is known not to have run, or to change nothing.
bool isRepeatable(const LossFacts& facts) noexcept;

}  // namespace Corvane
