// The views of a whole packet: building a request, validating a reply, walking the segments of both.
#pragma once

#include <cstdint>

#include "protocol/Segment.hpp"

namespace Communication::Protocol {

/// Points to a buffer that somebody else owns; every operation accepts a null view. The header is read and written in
/// the view's byte order. Segments are added only in the host's order.
class Packet {
public:
    Packet() noexcept = default;
    Packet(RawPacket* raw, EndiannessEnum byteOrder) noexcept : m_rawPacket(raw), m_byteOrder(byteOrder) {}

    bool isValid() const noexcept { return m_rawPacket != nullptr; }
    RawPacket* getRawPacket() const noexcept { return m_rawPacket; }
    /// Points the view at another packet, or at none, and touches no buffer.
    void setRawPacket(RawPacket* raw, EndiannessEnum byteOrder = EndiannessEnum::LITTLE) noexcept {
        m_rawPacket = raw;
        m_byteOrder = byteOrder;
    }
    /// Follows the packet into a copy of `bufferSize` bytes. The room of every part changes with the packet's, so that
    /// an open part can go on.
    void ReplaceRawPacketPointer(RawPacket* raw, std::uint32_t bufferSize) noexcept;

    bool hasOtherByteOrder() const noexcept { return m_byteOrder != EndiannessEnum::LITTLE; }

    /// Convert the whole packet in place, and switch the view's byte order. They trust the varpart length, and nothing
    /// within it: a received packet needs `changeByteOrderAndValidate`.
    void swapToNative() noexcept;
    void swapFromNative() noexcept;

    std::int64_t getSessionID() const noexcept { return get<PacketLayout::SessionID>(); }
    void setSessionID(std::int64_t id) noexcept { set<PacketLayout::SessionID>(id); }
    std::int32_t getPacketCount() const noexcept { return get<PacketLayout::PacketCount>(); }
    void setPacketCount(std::int32_t count) noexcept { set<PacketLayout::PacketCount>(count); }
    std::uint32_t getVarpartLength() const noexcept { return get<PacketLayout::VarpartLength>(); }
    void setVarpartLength(std::uint32_t length) noexcept { set<PacketLayout::VarpartLength>(length); }
    std::uint32_t getVarpartSize() const noexcept { return get<PacketLayout::VarpartSize>(); }
    void setVarpartSize(std::uint32_t size) noexcept { set<PacketLayout::VarpartSize>(size); }
    std::uint16_t getNumberOfSegments() const noexcept { return get<PacketLayout::NumberOfSegments>(); }
    void setNumberOfSegments(std::uint16_t count) noexcept { set<PacketLayout::NumberOfSegments>(count); }
    PacketOptions getPacketOptions() const noexcept { return get<PacketLayout::Options>(); }
    void setPacketOptions(PacketOptions options) noexcept { set<PacketLayout::Options>(options); }
    bool hasPacketOption(PacketOptionEnum option) const noexcept { return getPacketOptions().contains(option); }
    void setPacketOption(PacketOptionEnum option, bool on = true) noexcept;
    std::uint32_t getCompressedVarpartLength() const noexcept { return get<PacketLayout::CompressedVarpartLength>(); }

    /// The bytes to send: header and varpart. 0 for a null view.
    std::uint64_t getLength() const noexcept {
        return isValid() ? std::uint64_t{PACKET_HEADER_SIZE} + getVarpartLength() : 0;
    }

    /// Marks the packet as compressed to `newVarpartLength` and keeps its full length in the other length field.
    static void adjustHeaderAfterCompress(RawPacket* raw, std::uint32_t newVarpartLength) noexcept;
    /// Takes the mark off and exchanges the two lengths.
    static void adjustHeaderAfterDecompress(RawPacket* raw) noexcept;

protected:
    /// Null unless the header counts a segment and the varpart holds a segment header.
    RawSegment* firstRawSegment() const noexcept;
    /// Null unless the varpart holds a segment header after `segment`.
    RawSegment* nextRawSegment(RawSegment* segment) const noexcept;
    /// Counts a new segment and returns its place; null at `MAX_SEGMENTS` or with less than `room` free.
    RawSegment* claimRawSegment(std::uint32_t room) noexcept;
    /// The counted segment with this number, and its position from 1; null when there is none.
    RawSegment* findRawSegment(std::int16_t number, std::uint32_t& position) const noexcept;
    /// Zeroes the header but for the varpart size.
    void clearHeader() noexcept;

private:
    template <class HeaderField>
    auto get() const noexcept -> decltype(HeaderField::get(nullptr)) {
        return HeaderField::get(m_rawPacket, hasOtherByteOrder());
    }
    template <class HeaderField, class Value>
    void set(Value value) noexcept {
        HeaderField::set(m_rawPacket, value, hasOtherByteOrder());
    }

    void switchByteOrder() noexcept {
        m_byteOrder = hasOtherByteOrder() ? EndiannessEnum::LITTLE : EndiannessEnum::BIG;
    }

    RawPacket* m_rawPacket = nullptr;
    EndiannessEnum m_byteOrder = EndiannessEnum::LITTLE;
};

class RequestPacket : public Packet {
public:
    RequestPacket() noexcept = default;
    explicit RequestPacket(RawPacket* raw, EndiannessEnum byteOrder = EndiannessEnum::LITTLE) noexcept
        : Packet(raw, byteOrder) {}

    /// Makes an empty request in the host's byte order. A `bufferSize` of 0 keeps the size that the header has,
    /// which is the peer's word once a reply has been received into the buffer.
    void reset(std::uint32_t bufferSize) noexcept;

    /// A null view, and nothing changed, without room for the header or at `MAX_SEGMENTS`.
    RequestSegment addSegment(MessageTypeEnum type) noexcept;

    RequestSegment getFirstSegment() const noexcept { return view(firstRawSegment()); }
    RequestSegment GetNextSegment(const RequestSegment& segment) const noexcept {
        return view(nextRawSegment(segment.getRawSegment()));
    }
    /// Points `segment` at the one with this number, as after the buffer has moved; at none when there is none.
    void UpdateSegmentPointer(RequestSegment& segment, std::int16_t number) const noexcept;

    /// Overwrites the id in the first segment's STATEMENTID part; `PI_NOT_OK` when there is none.
    PI_Retcode setStatementID(const Identifier& id) noexcept;
    /// Overwrites the options 0 and 1 of the first segment's PROFILE part. `PI_NOT_OK` without that part or when they
    /// aren't BIGINT, `PI_NO_DATA_FOUND` when one is missing.
    PI_Retcode storeProfile(std::int64_t value0, std::int64_t value1) noexcept;

    /// Whether all counted segments and parts lie in the `receivedLength` bytes of the buffer. Repairs nothing.
    bool validate(std::uint32_t receivedLength, bool otherByteOrder) noexcept;
    /// The same for a packet of the other byte order, which it converts to the host's as far as it gets.
    bool changeByteOrderAndValidate(std::uint32_t receivedLength) noexcept;

private:
    RequestSegment view(RawSegment* raw) const noexcept {
        return raw != nullptr ? RequestSegment(getRawPacket(), raw) : RequestSegment();
    }
};

/// Nothing of a received reply may be believed before `validate` has accepted it. After that no walk and no reader
/// leaves the received bytes. Two numbers are still no measure of the buffer: the varpart size is the peer's word, and
/// the last segment's length may count up to 7 bytes of padding that never arrived.
class ReplyPacket : public Packet {
public:
    ReplyPacket() noexcept = default;
    explicit ReplyPacket(RawPacket* raw, EndiannessEnum byteOrder = EndiannessEnum::LITTLE) noexcept
        : Packet(raw, byteOrder) {}
    /// Makes an empty reply in a buffer of `bufferSize` bytes.
    ReplyPacket(RawPacket* raw, std::uint32_t bufferSize) noexcept;

    /// Whether all counted segments and parts lie in the `receivedLength` bytes of the buffer; up to 7 bytes of padding
    /// may be missing at the end. Puts right the sizes and segment lengths on its way, whatever the result.
    bool validate(std::uint32_t receivedLength) noexcept;
    /// The same for a packet of the other byte order, which it converts to the host's as far as it gets.
    bool changeByteOrderAndValidate(std::uint32_t receivedLength) noexcept;

    // The walk visits only as many segments as the header counts, since `validate` has seen no others.
    ReplySegment GetFirstSegment() const noexcept { return view(firstRawSegment(), 1); }
    ReplySegment GetNextSegment(const ReplySegment& segment) const noexcept;
    /// Points `segment` at the one with this number, as after the buffer has moved; at none when there is none.
    void UpdateSegmentPointer(ReplySegment& segment, std::int16_t number) const noexcept;

    /// Starts the answer to `request`, with its session id, packet count and options. False without both buffers.
    bool Init(const RequestPacket& request) noexcept;
    bool Init(std::int64_t sessionID, std::int32_t packetCount) noexcept;
    /// A null view, and nothing changed, unless there is more room than the header takes.
    ReplySegment AddSegment(bool flag) noexcept;

private:
    ReplySegment view(RawSegment* raw, std::uint32_t position) const noexcept {
        return raw != nullptr ? ReplySegment(getRawPacket(), raw, position) : ReplySegment();
    }
    void dropSegments() noexcept;
};

}  // namespace Communication::Protocol
