// The three headers of a packet, byte by byte.
//
//     packet  = packet header (32), segment, segment, ...     everything after the header is the "varpart"
//     segment = segment header (24), part, part, ...
//     part    = part header (16), data, zeros up to a multiple of 8
//
// Lengths and sizes are signed on the wire. They are read as unsigned here, so that a negative one is too large for
// every buffer.
#pragma once

#include <cstddef>
#include <cstdint>

#include "protocol/Numbers.hpp"
#include "zemt/impl/byte_order.hpp"

namespace Communication::Protocol {

using zemtc::impl::loadLittleEndian;
using zemtc::impl::reverseBytes;
using zemtc::impl::storeLittleEndian;

inline constexpr std::uint32_t PACKET_HEADER_SIZE = 32;
inline constexpr std::uint32_t SEGMENT_HEADER_SIZE = 24;
inline constexpr std::uint32_t PART_HEADER_SIZE = 16;

inline constexpr std::int32_t MAX_SEGMENTS = 65535;
inline constexpr std::int32_t MAX_PARTS = 32767;

/// `length` with the padding that follows a part's data.
constexpr std::uint64_t padded(std::uint64_t length) noexcept {
    return (length + 7) & ~std::uint64_t{7};
}

// A header where it lies in a buffer, at any alignment; what it describes follows it.
struct RawPacket {
    unsigned char header[PACKET_HEADER_SIZE];
};
struct RawSegment {
    unsigned char header[SEGMENT_HEADER_SIZE];
};
struct RawPart {
    unsigned char header[PART_HEADER_SIZE];
};

/// The first byte of a header, for stepping on to what follows it.
template <class Raw>
unsigned char* bytesOf(Raw* raw) noexcept {
    return reinterpret_cast<unsigned char*>(raw);
}

/// A `Value` at `Offset` of a header or record.
template <class Raw, std::size_t Offset, class Value>
struct Field {
    static constexpr std::size_t BEGIN = Offset;
    static constexpr std::size_t END = Offset + sizeof(Value);
    static_assert(END <= sizeof(Raw));

    /// 0 without a header.
    static Value get(const Raw* raw, bool otherByteOrder = false) noexcept {
        if (raw == nullptr) {
            return Value{};
        }
        const auto value = loadLittleEndian<Value>(reinterpret_cast<const unsigned char*>(raw) + Offset);
        return otherByteOrder ? reverseBytes(value) : value;
    }

    /// Does nothing without a header.
    static void set(Raw* raw, Value value, bool otherByteOrder = false) noexcept {
        if (raw != nullptr) {
            storeLittleEndian(bytesOf(raw) + Offset, otherByteOrder ? reverseBytes(value) : value);
        }
    }
};

/// Whether the fields, in this order, cover `Raw` without gap or overlap.
template <class Raw, class... Fields>
constexpr bool coveredBy() {
    std::size_t end = 0;
    return ((Fields::BEGIN == end && (end = Fields::END) != 0) && ...) && end == sizeof(Raw);
}

// clang-format off
struct PacketLayout {
    using SessionID               = Field<RawPacket,  0, std::int64_t>;
    using PacketCount             = Field<RawPacket,  8, std::int32_t>;
    using VarpartLength           = Field<RawPacket, 12, std::uint32_t>;  ///< In use: the sum of the segment lengths.
    using VarpartSize             = Field<RawPacket, 16, std::uint32_t>;  ///< Available in the sender's buffer.
    using NumberOfSegments        = Field<RawPacket, 20, std::uint16_t>;
    using Options                 = Field<RawPacket, 22, PacketOptions>;
    using ReservedByte            = Field<RawPacket, 23, std::uint8_t>;
    using CompressedVarpartLength = Field<RawPacket, 24, std::uint32_t>;  ///< In a compressed packet, the full length.
    using ReservedWord            = Field<RawPacket, 28, std::uint32_t>;

    static_assert(coveredBy<RawPacket, SessionID, PacketCount, VarpartLength, VarpartSize, NumberOfSegments, Options,
                            ReservedByte, CompressedVarpartLength, ReservedWord>());
};

struct SegmentLayout {
    using Length        = Field<RawSegment,  0, std::uint32_t>;  ///< The header and all parts with their padding.
    using Offset        = Field<RawSegment,  4, std::uint32_t>;  ///< Within the varpart.
    using NumberOfParts = Field<RawSegment,  8, std::int16_t>;
    using Number        = Field<RawSegment, 10, std::int16_t>;   ///< From 1.
    using Kind          = Field<RawSegment, 12, SegmentKind>;
    // In a request:
    using Type          = Field<RawSegment, 13, MessageType>;
    using Commit        = Field<RawSegment, 14, std::uint8_t>;
    using Options       = Field<RawSegment, 15, CommandOptions>;
    // In a reply:
    using ReplyFlag     = Field<RawSegment, 13, std::uint8_t>;   ///< Means nothing to the client.
    using Function      = Field<RawSegment, 14, FunctionCode>;
    // In both:
    using Reserved      = Field<RawSegment, 16, std::uint64_t>;

    static_assert(coveredBy<RawSegment, Length, Offset, NumberOfParts, Number, Kind, Type, Commit, Options, Reserved>());
    static_assert(coveredBy<RawSegment, Length, Offset, NumberOfParts, Number, Kind, ReplyFlag, Function, Reserved>());
};

struct PartLayout {
    using Kind             = Field<RawPart,  0, PartKind>;
    using Attributes       = Field<RawPart,  1, PartAttributes>;
    using ArgumentCount    = Field<RawPart,  2, std::int16_t>;   ///< -1: see the next field.
    using BigArgumentCount = Field<RawPart,  4, std::int32_t>;
    using BufferLength     = Field<RawPart,  8, std::uint32_t>;  ///< Data in use, without the padding.
    using BufferSize       = Field<RawPart, 12, std::uint32_t>;  ///< Room for data.

    static_assert(coveredBy<RawPart, Kind, Attributes, ArgumentCount, BigArgumentCount, BufferLength, BufferSize>());
};
// clang-format on

/// The start of a reply, which the transport reads before it knows how much follows. Its fields are read with the
/// layouts above: `PacketLayout::VarpartLength::get(&start.packet)`, `SegmentLayout::Function::get(&start.segment)`.
struct PacketHeaderAndReplySegmentHeader {
    RawPacket packet;
    RawSegment segment;
};
static_assert(sizeof(PacketHeaderAndReplySegmentHeader) == 56);

}  // namespace Communication::Protocol
