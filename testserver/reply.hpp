// A reply of one segment, and its bytes.
#pragma once

#include <memory>
#include <stdexcept>
#include <vector>

#include "testserver/options.hpp"
#include "testserver/parameters.hpp"
#include "testserver/wire.hpp"

namespace testserver {

enum class ErrorLevel : std::uint8_t { Warning = 0, Error = 1, Fatal = 2 };

inline constexpr std::int32_t kGeneralError = 2;

struct ErrorEntry {
    std::int32_t code = 0;
    std::string text;
    ErrorLevel level = ErrorLevel::Error;
    std::int32_t position = 0;
    std::string sqlState = "HY000";
};

/// Thrown by work that fails in an orderly way: the client gets the entry, and the session goes on.
struct SqlError : std::runtime_error {
    explicit SqlError(ErrorEntry entry) : std::runtime_error(entry.text), entry(std::move(entry)) {}

    ErrorEntry entry;
};

/// Bytes that lie in the memory of somebody else, which this keeps alive.
struct Excerpt {
    std::shared_ptr<const void> memory = {};
    ByteView bytes = {};
};

struct ReplyPart {
    PartKind kind{};
    std::int32_t arguments = 0;  ///< Sent in the big form from 32767 on.
    Bytes data;
    std::uint8_t attributes = 0;
    Excerpt tail = {};  ///< Follows `data`, so that much data is copied only into the packet. Rules never see one.

    static ReplyPart options(PartKind kind, const Options& options);
    static ReplyPart lines(PartKind kind, const std::vector<Options>& lines);
    static ReplyPart ids(PartKind kind, const std::vector<std::uint64_t>& ids);
    static ReplyPart numbers(PartKind kind, const std::vector<std::int32_t>& numbers);
    static ReplyPart rowsAffected(const std::vector<std::int32_t>& counts) {
        return numbers(PartKind::RowsAffected, counts);
    }

    /// These options of `transactionFlag`, each true.
    static ReplyPart transactionFlags(const std::vector<std::uint8_t>& flags);
    static ReplyPart authentication(const Parameters& parameters);
    static ReplyPart errors(const std::vector<ErrorEntry>& entries);
};

struct Reply {
    std::vector<ReplyPart> parts;
    SegmentKind kind = SegmentKind::Reply;
    FunctionCode functionCode = FunctionCode::Nil;
    std::int64_t sessionId = 0;
    std::int32_t packetCount = 0;
    std::uint8_t packetOptions = 0;

    static Reply error(const ErrorEntry& entry) { return {{ReplyPart::errors({entry})}, SegmentKind::Error}; }

    static Reply of(FunctionCode code, std::vector<ReplyPart> parts = {}) {
        return {std::move(parts), SegmentKind::Reply, code};
    }

    /// What a server sends while it is still at work on a request.
    static Reply heartbeat() { return {{}, SegmentKind::Reply, FunctionCode::Ping}; }

    /// The first part of this kind, or null.
    ReplyPart* find(PartKind kind);

    /// The first part of this kind. Throws when there is none.
    ReplyPart& part(PartKind kind);

    /// Moves each part's tail into its data.
    void takeInTails();

    Bytes encode() const;
};

/// The LZ4 block of all that is after the packet's first segment header.
Bytes compressBody(ByteView packet);

/// The packet with `block` in place of that body, and marked as compressed.
Bytes withCompressedBody(ByteView packet, ByteView block);

}  // namespace testserver
