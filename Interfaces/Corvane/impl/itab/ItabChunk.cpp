#include "Interfaces/Corvane/impl/itab/ItabChunk.hpp"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "Interfaces/Corvane/impl/itab/FillCompress.hpp"
#include "Interfaces/Corvane/impl/itab/UCS2Compress.hpp"
#include "interfaces-common/TracePrinters.hpp"
#include "protocol/Layout.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

using Header = ItabChunk::Header;
using Kind = ChunkFault::Kind;

constexpr std::uint64_t LENGTH_SIZE = 8;
constexpr std::uint64_t ALIGNMENT = 8;

struct Codec {
    const char* name;
    std::uint64_t unitSize;  ///< What is left beyond whole units doesn't travel.
    decltype(&FillCompress::maxGrowth) maxGrowth;
    decltype(&FillCompress::compress) compress;
    decltype(&FillCompress::decompress) decompress;
};

constexpr Codec FILL{"FillCompress", 1, FillCompress::maxGrowth, FillCompress::compress, FillCompress::decompress};
constexpr Codec UCS2{"UCS2Compress", 2, UCS2Compress::maxGrowth, UCS2Compress::compress, UCS2Compress::decompress};

struct Segment {
    std::uint64_t Header::*offset;
    std::uint64_t Header::*size;
    const Codec& codec;
    const char* lengthMissing;
    const char* bytesMissing;
};

// clang-format off
/// In the order in which they travel.
constexpr Segment SEGMENTS[] = {
    {&Header::table_seg_offset,  &Header::table_seg_size,  FILL, "Incomplete table segment size",  "Incomplete compressed table segment"},
    {&Header::box_seg_offset,    &Header::box_seg_size,    FILL, "Incomplete box segment size",    "Incomplete compressed box segment"},
    {&Header::string_seg_offset, &Header::string_seg_size, UCS2, "Incomplete string segment size", "Incomplete compressed string segment"},
};
// clang-format on
constexpr const Segment& TABLE = SEGMENTS[0];

/// Stops at UINT64_MAX, which no memory and no packet has.
constexpr std::uint64_t sum(std::uint64_t left, std::uint64_t right) noexcept {
    return left + std::min(right, UINT64_MAX - left);
}

constexpr std::uint64_t aligned(std::uint64_t offset) noexcept {
    return sum(offset, (0 - offset) % ALIGNMENT);
}

std::uint64_t endOf(const Segment& segment, const Header& header) noexcept {
    return sum(header.*segment.offset, header.*segment.size);
}

ChunkFault fault(Kind kind, const char* text, std::uint64_t bytes = 0) noexcept {
    ChunkFault made{kind, bytes};
    std::snprintf(made.text, sizeof made.text, "%s", text);
    return made;
}

}  // namespace

ItabChunk::ItabChunk(const unsigned char* area) noexcept {
    std::memcpy(&m_header, area, HEADER_SIZE);
}

std::uint64_t ItabChunk::extent() const noexcept {
    std::uint64_t end = m_header.table_seg_offset;
    for (const Segment& segment : SEGMENTS) {
        end = std::max(end, m_header.*segment.size != 0 ? endOf(segment, m_header) : 0);
    }
    return end;
}

// ---- Packing

std::uint64_t ItabChunk::packedSizeBound() const noexcept {
    std::uint64_t bound = m_header.table_seg_offset;
    for (const Segment& segment : SEGMENTS) {
        const std::uint64_t size = m_header.*segment.size;
        bound = sum(bound, sum(size, LENGTH_SIZE + segment.codec.maxGrowth(size)));
    }
    return bound;
}

std::uint64_t ItabChunk::pack(const unsigned char* area, unsigned char* target) const noexcept {
    Header sent = m_header;
    std::uint64_t packedSize = m_header.table_seg_offset;
    std::uint64_t expandedSize = m_header.table_seg_offset;
    for (const Segment& segment : SEGMENTS) {
        const std::uint64_t size = m_header.*segment.size;
        sent.*segment.offset = size != 0 || &segment == &TABLE ? expandedSize : 0;
        if (size != 0) {
            const std::uint64_t length =
                segment.codec.compress(area + m_header.*segment.offset, size, target + packedSize + LENGTH_SIZE);
            Communication::Protocol::storeLittleEndian(target + packedSize, length);
            packedSize += LENGTH_SIZE + length;
            expandedSize += size;
        }
    }
    std::memcpy(target, &sent, HEADER_SIZE);
    std::memcpy(target + HEADER_SIZE, area + HEADER_SIZE, m_header.table_seg_offset - HEADER_SIZE);
    return packedSize;
}

// ---- Expanding

std::uint64_t ItabChunk::anticipatedSize() const noexcept {
    std::uint64_t end = 0;
    for (const Segment& segment : SEGMENTS) {
        end = std::max(end, endOf(segment, m_header));
    }
    return end;
}

std::optional<ChunkFault> ItabChunk::checkLayout(Bytes packed, std::uint32_t rowSize, std::uint64_t areaSize) noexcept {
    m_header = packed.size() >= HEADER_SIZE ? ItabChunk(packed.data()).m_header : Header{};
    m_sent = m_header;
    if (!hasWholeHeader()) {
        return fault(Kind::Layout, "Incomplete metadata");
    }
    const bool liesApart = placeSegments();
    if (std::optional<ChunkFault> refusal = checkRows(rowSize)) {
        return refusal;
    }
    // This size includes the header area.
    if (const std::uint64_t size = anticipatedSize(); size > areaSize || size == UINT64_MAX) {
        return fault(Kind::TooLarge, "Data size exceeds shared memory size", size);
    }
    if (m_header.table_seg_offset > packed.size()) {
        return fault(Kind::Layout, "Incomplete metadata");
    }
    return liesApart ? std::nullopt : std::optional(fault(Kind::Layout, "Overlapping segments"));
}

// Aligns boxes and strings; when the first of them then reaches into the second, that moves on. The rows stay, directly
// behind the header area. Returns false when segments overlap as they were sent.
bool ItabChunk::placeSegments() noexcept {
    const Segment* order[] = {&SEGMENTS[1], &SEGMENTS[2]};
    if (m_sent.string_seg_offset < m_sent.box_seg_offset) {
        std::swap(order[0], order[1]);
    }
    bool liesApart = true;
    std::uint64_t endAsSent = endOf(TABLE, m_sent);
    std::uint64_t end = endAsSent;
    for (const Segment* const segment : order) {
        std::uint64_t& offset = m_header.*segment->offset;
        if (m_sent.*segment->size == 0) {
            offset = aligned(offset);
            continue;
        }
        liesApart = liesApart && offset >= endAsSent;
        offset = aligned(liesApart ? std::max(offset, end) : offset);
        endAsSent = endOf(*segment, m_sent);
        end = endOf(*segment, m_header);
    }
    return liesApart;
}

std::optional<ChunkFault> ItabChunk::checkRows(std::uint32_t rowSize) const noexcept {
    if (rowSize == 0) {
        return fault(Kind::Rows, "ITAB row size should not be 0.");
    }
    const std::uint64_t size = m_header.table_seg_size;
    const bool isTooSmall = size < std::uint64_t{rowSize} * m_header.row_cnt;
    if (!isTooSmall && size % rowSize == 0) {
        return std::nullopt;
    }
    constexpr const char* BEGINNING = "ITAB result chunk header indicates a table segment size of ";
    ChunkFault made{Kind::Rows};
    if (isTooSmall) {
        std::snprintf(made.text, sizeof made.text,
                      "%s%" PRIu64 ", which is smaller than the expected row size of %" PRIu32 " times %" PRIu32 ".",
                      BEGINNING, size, rowSize, m_header.row_cnt);
    } else {
        std::snprintf(made.text, sizeof made.text,
                      "%s%" PRIu64 ", which is not a multiple of the expected row size of %" PRIu32 ".", BEGINNING,
                      size, rowSize);
    }
    return made;
}

std::optional<ChunkFault> ItabChunk::expand(Bytes packed, unsigned char* area, zemtc::ostream* trace) const {
    using InterfacesCommon::tracepointer;
    std::memcpy(area, &m_header, HEADER_SIZE);
    std::memcpy(area + HEADER_SIZE, packed.data() + HEADER_SIZE, m_header.table_seg_offset - HEADER_SIZE);
    packed = packed.subspan(m_header.table_seg_offset);

    for (const Segment& segment : SEGMENTS) {
        const std::uint64_t size = m_header.*segment.size;
        if (size == 0) {
            continue;
        }
        if (packed.size() < LENGTH_SIZE) {
            return fault(Kind::Layout, segment.lengthMissing);
        }
        const auto length = Communication::Protocol::loadLittleEndian<std::uint64_t>(packed.data());
        packed = packed.subspan(LENGTH_SIZE);
        if (packed.size() < length) {
            return fault(Kind::Layout, segment.bytesMissing);
        }
        unsigned char* const target = area + m_header.*segment.offset;
        if (trace != nullptr) {
            *trace << "  " << segment.codec.name << "::decompress(" << tracepointer(packed.data()) << ", " << length
                   << ", " << tracepointer(target) << ", " << size << ", ...)" << zemtc::endl
                   << "    Compressed source" << zemtc::endl
                   << InterfacesCommon::tracebuffer(packed.data(), length, 4);
        }
        const std::uint64_t expected = size - size % segment.codec.unitSize;
        const char* error = nullptr;
        const std::uint64_t written =
            segment.codec.decompress(packed.data(), length, target, expected, /*otherByteOrder=*/false, error);
        if (error != nullptr || written != expected) {
            return fault(Kind::Segment, error != nullptr ? error : "Incomplete segment", written);
        }
        packed = packed.subspan(length);
    }
    return std::nullopt;
}

}  // namespace Corvane
