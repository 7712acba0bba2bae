// A reply of one segment, and its bytes.
#pragma once

#include <vector>

#include "testserver/options.hpp"
#include "testserver/parameters.hpp"
#include "testserver/wire.hpp"

namespace testserver {

enum class ErrorLevel : std::uint8_t { Warning = 0, Error = 1, Fatal = 2 };

struct ErrorEntry {
    std::int32_t code = 0;
    std::string text;
    ErrorLevel level = ErrorLevel::Error;
    std::int32_t position = 0;
    std::string sqlState = "HY000";
};

struct ReplyPart {
    PartKind kind{};
    std::int16_t arguments = 0;
    Bytes data;

    static ReplyPart options(PartKind kind, Options const& options);
    static ReplyPart authentication(Parameters const& parameters);
    static ReplyPart errors(std::vector<ErrorEntry> const& entries);
};

struct Reply {
    std::vector<ReplyPart> parts;
    SegmentKind kind = SegmentKind::Reply;
    FunctionCode functionCode = FunctionCode::Nil;
    std::int64_t sessionId = 0;
    std::int32_t packetCount = 0;

    static Reply error(ErrorEntry const& entry) { return {{ReplyPart::errors({entry})}, SegmentKind::Error}; }

    /// What a server sends while it is still at work on a request.
    static Reply heartbeat() { return {{}, SegmentKind::Reply, FunctionCode::Ping}; }

    /// The first part of this kind. Throws when there is none.
    ReplyPart& part(PartKind kind);

    Bytes encode() const;
};

/// The LZ4 block of all that stands behind the packet's first segment header.
Bytes compressBody(ByteView packet);

/// The packet with `block` in place of that body, and marked as compressed.
Bytes withCompressedBody(ByteView packet, ByteView block);

}  // namespace testserver
