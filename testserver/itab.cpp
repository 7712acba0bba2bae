#include "testserver/itab.hpp"

#include <algorithm>

#include "testserver/itab_codec.hpp"
#include "testserver/reader.hpp"

namespace testserver {
namespace {

/// Offsets in a chunk's header. A segment has its offset, and after that its size.
namespace inHeader {
constexpr std::size_t rows = 0;
constexpr std::size_t boxesAreComplete = 4;
constexpr std::size_t stringsAreComplete = 5;
constexpr std::size_t table = 8;
constexpr std::size_t strings = 24;
constexpr std::size_t totalStringSize = 40;
constexpr std::size_t boxes = 48;
constexpr std::size_t size = 64;
}  // namespace inHeader

constexpr std::size_t kWordSize = 8;

/// In the order in which they travel, and lie back to back when they are expanded.
constexpr struct {
    Bytes ItabChunk::*bytes;
    std::size_t field;
    Bytes (*compress)(ByteView);
    std::optional<Bytes> (*expand)(ByteView);
} kSegments[] = {
    {&ItabChunk::table, inHeader::table, compressFill, expandFill},
    {&ItabChunk::boxes, inHeader::boxes, compressFill, expandFill},
    {&ItabChunk::strings, inHeader::strings, compressUcs2, expandUcs2},
};

constexpr std::size_t kDescriptorsSize = 88;
constexpr std::size_t kFieldCountOffset = 80;  // in these
constexpr std::size_t kFieldSize = 16;

}  // namespace

ItabChunk ItabChunk::of(const RequestPart& part, bool expands) {
    Reader reader(part);
    reader.expectNumber<std::uint64_t>(part.data.size() - kWordSize, "the chunk's length");
    const ByteView header = reader.bytes(inHeader::size);
    ItabChunk chunk{.rows = load<std::uint32_t>(header, inHeader::rows),
                    .boxesAreComplete = header[inHeader::boxesAreComplete] != 0,
                    .stringsAreComplete = header[inHeader::stringsAreComplete] != 0,
                    .totalStringSize = load<std::uint64_t>(header, inHeader::totalStringSize)};
    if (!expands) {
        return chunk;
    }
    auto next = load<std::uint64_t>(header, inHeader::table);
    reader.bytes(next - inHeader::size);
    for (const auto& segment : kSegments) {
        const auto offset = load<std::uint64_t>(header, segment.field);
        const auto size = load<std::uint64_t>(header, segment.field + kWordSize);
        if (const std::uint64_t expected = size > 0 || segment.field == inHeader::table ? next : 0;
            offset != expected) {
            throw Malformed(part.dataOffset() + kWordSize + segment.field, "a segment's offset", std::to_string(offset),
                            std::to_string(expected));
        }
        const std::size_t start = reader.offset();
        std::optional<Bytes> bytes = size > 0 ? segment.expand(reader.bytes(reader.number<std::uint64_t>())) : Bytes();
        if (!bytes || bytes->size() != (segment.field == inHeader::strings ? size / 2 * 2 : size)) {
            throw Malformed(start, "a compressed segment",
                            bytes ? std::to_string(bytes->size()) + " bytes long" : "malformed",
                            std::to_string(size) + " bytes");
        }
        chunk.*segment.bytes = *std::move(bytes);
        next += size;
    }
    reader.expectEnd();
    return chunk;
}

ReplyPart ItabChunk::part() const {
    Bytes data(kWordSize + inHeader::size, '\0');
    store<std::uint32_t>(data, kWordSize + inHeader::rows, rows);
    store<bool>(data, kWordSize + inHeader::boxesAreComplete, boxesAreComplete);
    store<bool>(data, kWordSize + inHeader::stringsAreComplete, stringsAreComplete);
    store<std::uint64_t>(data, kWordSize + inHeader::totalStringSize, totalStringSize);
    store<std::uint64_t>(data, kWordSize + inHeader::table, inHeader::size);
    std::uint64_t next = inHeader::size;
    for (const auto& segment : kSegments) {
        if (const Bytes& bytes = this->*segment.bytes; !bytes.empty()) {
            store<std::uint64_t>(data, kWordSize + segment.field, next);
            store<std::uint64_t>(data, kWordSize + segment.field + kWordSize, bytes.size());
            const Bytes stream = segment.compress(bytes);
            append<std::uint64_t>(data, stream.size());
            data += stream;
            next += bytes.size();
        }
    }
    store<std::uint64_t>(data, 0, data.size() - kWordSize);
    return {PartKind::ItabChunk, 1, std::move(data)};
}

ReplyPart itabReplyMetadata(bool isLast, std::uint32_t version) {
    ReplyPart part{PartKind::JxrReplyMetadata, 1, {}};
    append<std::uint32_t>(part.data, version);
    append<std::uint64_t>(part.data, 1);
    append<bool>(part.data, isLast);
    return part;
}

void Itab::add(ItabChunk chunk, std::size_t times) {
    const auto kept = std::make_shared<const ItabChunk>(std::move(chunk));
    const std::lock_guard lock(m_mutex);
    m_chunks.insert(m_chunks.end(), times, kept);
}

Itab::Chunks Itab::chunks() const {
    const std::lock_guard lock(m_mutex);
    return m_chunks;
}

std::uint32_t itabVersionOf(const Request& request) {
    const RequestPart* last = &requiredPart(request, PartKind::JxrRequestMetadata);
    for (const RequestPart& part : request.parts) {
        last = part.kind == PartKind::JxrRequestMetadata ? &part : last;
    }
    Reader reader(*last);
    const auto transport = reader.number<std::uint32_t>();
    const auto version = reader.number<std::uint32_t>();
    reader.expectNumber<std::uint64_t>(reader.rest() - kWordSize, "the metadata's length");
    reader.bytes(load<std::uint16_t>(reader.bytes(kDescriptorsSize), kFieldCountOffset) * kFieldSize);
    reader.expectEnd();
    if (transport != 1) {
        throw SqlError({kGeneralError, "the server has no shared memory"});
    }
    return version;
}

ItabReading::ItabReading(const Itab& table, const Request& request)
    : m_chunks(table.chunks()), m_version(itabVersionOf(request)) {
    std::erase_if(m_chunks,
                  [](const auto& chunk) { return chunk->rows == 0 && chunk->boxes.empty() && chunk->strings.empty(); });
    if (m_chunks.empty()) {
        m_chunks.push_back(std::make_shared<const ItabChunk>());
    }
}

bool ItabReading::addNext(const Request& request, Reply& reply) {
    const auto fetchSize = Reader(requiredPart(request, PartKind::FetchSize)).number<std::uint32_t>();
    const ItabChunk& chunk = *m_chunks.at(m_index);
    const std::uint32_t rows = std::min(chunk.rows - m_rowsSent, fetchSize > 0 ? fetchSize : UINT32_MAX);
    if (rows == chunk.rows) {
        if (m_latest.first != &chunk) {
            m_latest = {&chunk, chunk.part()};
        }
        reply.parts.push_back(m_latest.second);
    } else {
        const std::size_t rowSize = chunk.table.size() / chunk.rows;
        const bool isFirst = m_rowsSent == 0;
        const bool endsChunk = m_rowsSent + rows == chunk.rows;
        reply.parts.push_back(ItabChunk{rows, chunk.table.substr(m_rowsSent * rowSize, rows * rowSize),
                                        isFirst ? chunk.boxes : "", isFirst ? chunk.strings : "",
                                        endsChunk && chunk.boxesAreComplete, endsChunk && chunk.stringsAreComplete,
                                        chunk.totalStringSize}
                                  .part());
    }
    m_rowsSent += rows;
    if (m_rowsSent == chunk.rows) {
        m_rowsSent = 0;
        ++m_index;
    }
    reply.parts.push_back(itabReplyMetadata(m_index == m_chunks.size(), m_version));
    return m_index == m_chunks.size();
}

Reply askForStreams(const StreamRound& round) {
    Reply reply = Reply::of(FunctionCode::Stream);
    for (const StreamRequest& request : round) {
        Bytes head;
        append<std::int32_t>(head, request.tableId);
        head += request.mask;
        if (request.delivered) {
            reply.parts.push_back({PartKind::OutputStream, 1, head});
            reply.parts.push_back({PartKind::StreamData, request.rows, *request.delivered});
        } else {
            reply.parts.push_back({PartKind::InputStream, request.rows, head});
        }
    }
    return reply;
}

void checkStreamAnswer(const StreamRound& round, const Request& request, Findings& findings) {
    if (request.find(PartKind::Error) != nullptr) {
        throw SqlError({kGeneralError, "the client has given up its streams"});
    }
    const auto deliveries =
        std::ranges::count_if(round, [](const StreamRequest& one) { return one.delivered.has_value(); });
    const auto count = [&](PartKind kind) { return std::ranges::count(request.parts, kind, &RequestPart::kind); };
    findings.expect(at::firstPart, "the number of stream results", count(PartKind::StreamResult), deliveries);
    findings.expect(at::firstPart, "the number of stream data parts", count(PartKind::StreamData),
                    std::ssize(round) - deliveries);
}

}  // namespace testserver
