// The dump of a packet in the trace: its header, its segments and their parts, with the data in hexadecimal.
//
// A size limit is the number of bytes shown of each part: all when it is negative. 0 selects the short form, with a
// line for each segment and part. The data of the parts that hold credentials is never shown.
#pragma once

#include <cstdint>

#include "protocol/Packet.hpp"
#include "zemt/iosfwd.hpp"

namespace Communication::Protocol {

/// Whether parts of this kind hold a proof, a token or a cookie, with which somebody else could log on.
constexpr bool holdsCredentials(PartKindEnum kind) noexcept {
    return kind == PartKindEnum::AUTHENTICATION || kind == PartKindEnum::SESSION_COOKIE ||
           kind == PartKindEnum::SESSION_REATTACH;
}

struct TraceRequestPacket {
    const RequestPacket& packet;
    bool mask = false;  ///< Hides the SQL text.
    std::int64_t sizeLimit = -1;
};

/// The reply must have been validated.
struct TraceReplyPacket {
    const ReplyPacket& packet;
    std::int64_t sizeLimit = -1;
};

/// A part by itself, which shows as the part number 0.
struct TracePart {
    const Part& part;
    std::int64_t sizeLimit = -1;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceRequestPacket& request);
zemtc::ostream& operator<<(zemtc::ostream& stream, const TraceReplyPacket& reply);
zemtc::ostream& operator<<(zemtc::ostream& stream, const TracePart& single);

// Without a mask and without a limit.
zemtc::ostream& operator<<(zemtc::ostream& stream, const RequestPacket& packet);
zemtc::ostream& operator<<(zemtc::ostream& stream, const ReplyPacket& packet);
zemtc::ostream& operator<<(zemtc::ostream& stream, const Part& part);

}  // namespace Communication::Protocol
