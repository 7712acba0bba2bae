// Internal tables, which travel in chunks, and the streams of a procedure's tables.
#pragma once

#include <memory>
#include <mutex>

#include "testserver/reply.hpp"
#include "testserver/request.hpp"

namespace testserver {

/// Expanded.
struct ItabChunk {
    std::uint32_t rows = 0;
    Bytes table = {};
    Bytes boxes = {};
    Bytes strings = {};
    bool boxesAreComplete = true;
    bool stringsAreComplete = true;
    std::uint64_t totalStringSize = 0;

    /// Reads an ITAB RESULT CHUNK part; without `expands` only its header. Throws `Malformed`.
    static ItabChunk of(const RequestPart& part, bool expands = true);

    ReplyPart part() const;

    bool operator==(const ItabChunk&) const = default;
};

/// The part that says whether a reply's chunk is the last.
ReplyPart itabReplyMetadata(bool isLast, std::uint32_t version = 0);

/// The chunks that a defined write keeps and a defined query serves, whatever becomes of transactions. Any thread may
/// use it.
class Itab {
public:
    using Chunks = std::vector<std::shared_ptr<const ItabChunk>>;

    /// For benchmarks a chunk may be added many times: it is kept and packed once.
    void add(ItabChunk chunk, std::size_t times = 1);

    Chunks chunks() const;

private:
    mutable std::mutex m_mutex;
    Chunks m_chunks;
};

/// A client's way through a table. It gets each chunk that isn't empty; one with more rows than the fetch size in
/// pieces, the first of which has all boxes and strings.
class ItabReading {
public:
    /// `request` is the EXECUTE ITAB. Throws `Malformed`, and `SqlError` for a client that wants shared memory filled.
    ItabReading(const Itab& table, const Request& request);

    /// Adds the next chunk and its metadata. Returns whether it is the last. Throws `Malformed`.
    bool addNext(const Request& request, Reply& reply);

private:
    Itab::Chunks m_chunks;
    std::size_t m_index = 0;
    std::uint32_t m_rowsSent = 0;  // of that chunk
    std::uint32_t m_version;
    std::pair<const ItabChunk*, ReplyPart> m_latest;  // as it was sent whole
};

/// The version in the last Jxr REQUEST METADATA part of an EXECUTE ITAB. Throws as `ItabReading` does.
std::uint32_t itabVersionOf(const Request& request);

/// One thing that a procedure wants of its client while it runs.
struct StreamRequest {
    std::int32_t tableId = 0;
    std::int32_t rows = 0;  ///< So many are asked for, or delivered; -2 is a reset.
    Bytes mask = {};
    std::optional<Bytes> delivered = {};  ///< The bytes of the rows; without them the client is asked for rows.
};

/// The requests of one reply.
using StreamRound = std::vector<StreamRequest>;

Reply askForStreams(const StreamRound& round);

/// Complains unless the request has a part for each of the round's. Throws `SqlError` when the client gives up instead.
void checkStreamAnswer(const StreamRound& round, const Request& request, Findings& findings);

}  // namespace testserver
