// The move of a session onto another connection.
#pragma once

#include "testserver/reply.hpp"

namespace testserver {

enum class Reattach {
    DuringRequest = 2,  ///< The true answer follows the client's report, on the connection on which that comes.
    WithReply = 3,
    OfOtherSession = 4,  ///< The yes to a CLIENT REATTACH that asks.
};

/// The options of a SESSION REATTACH part.
namespace reattachOption {
inline constexpr std::uint8_t type = 1;
inline constexpr std::uint8_t token = 2;
inline constexpr std::uint8_t sessionId = 3;
inline constexpr std::uint8_t serverStatus = 4;
inline constexpr std::uint8_t clientStatus = 5;
inline constexpr std::uint8_t failureReason = 6;
}  // namespace reattachOption

inline void askForReattach(Reply& reply, Reattach type) {
    reply.packetOptions = kReattach;
    reply.parts.push_back(ReplyPart::options(PartKind::SessionReattach,
                                             {Option::integer(reattachOption::type, static_cast<std::int32_t>(type))}));
}

}  // namespace testserver
