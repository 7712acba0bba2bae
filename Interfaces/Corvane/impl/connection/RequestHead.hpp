// What the builders of requests and the connection tell each other.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ExecutionFlags.hpp"
#include "include/Corvane.h"
#include "protocol/Numbers.hpp"

namespace Corvane {

struct Diagnostics;

enum class CommitFlag : std::uint8_t {
    Off,
    On,
    AutoCommit,  ///< As the setting is when the segment is added, which is after a reconnect.
};

/// All of a request but the caller's own parts.
struct RequestHead {
    Communication::Protocol::MessageTypeEnum type;
    /// Completes "Error building request packet: " when the segment can't be added: "unable to add Commit segment".
    const char* failureText;
    ExecutionFlags flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND;
    CommitFlag commit = CommitFlag::AutoCommit;

    std::uint32_t packetSize = 0;    ///< 0 for the standard size.
    std::uint32_t queryTimeout = 0;  ///< Seconds; 0 for none.
    bool scrollableCursor = false;
    bool fullCompile = false;

    // Only for `Connection::executeRequest`, which hands them to `vexaexecute`.
    bool sendDuringReconnect = false;
    bool allowSessionFallback = false;
    std::uint32_t requestTimeout = 0;
};

/// A FETCH that a result set has sent ahead. Its session can carry nothing else until the reply has been read.
class OutstandingPrefetch {
public:
    /// Both receive the reply and keep it for the result set. The first reports a cancellation, and nothing else.
    virtual Corvane_Retcode receiveAndCachePrefetchReply(Diagnostics& diagnostics) = 0;
    virtual void receiveAndCachePrefetchReplyNoError() = 0;

protected:
    ~OutstandingPrefetch() = default;
};

}  // namespace Corvane
