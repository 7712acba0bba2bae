#include "protocol/Packet.hpp"

#include "protocol/ByteOrder.hpp"
#include "protocol/StatementParts.hpp"

namespace Communication::Protocol {
namespace {

std::uint32_t varpartSizeOf(std::uint32_t bufferSize) {
    return bufferSize > PACKET_HEADER_SIZE ? bufferSize - PACKET_HEADER_SIZE : 0;
}

RawSegment* segmentAt(RawPacket* packet, std::uint64_t varpartOffset) {
    return reinterpret_cast<RawSegment*>(bytesOf(packet) + PACKET_HEADER_SIZE + varpartOffset);
}

PI_Retcode overwriteOption(ProfilePart& part, ProfileEnum id, std::int64_t value) {
    const PI_Retcode result = part.findOption(id);
    return result == PI_OK ? part.setOptionBigIntValue(value) : result;
}

}  // namespace

void Packet::ReplaceRawPacketPointer(RawPacket* raw, std::uint32_t bufferSize) noexcept {
    m_rawPacket = raw;
    const std::uint32_t growth = varpartSizeOf(bufferSize) - getVarpartSize();  // wraps for a smaller buffer, rightly
    setVarpartSize(varpartSizeOf(bufferSize));

    const bool other = hasOtherByteOrder();
    for (RawSegment* next = firstRawSegment(); next != nullptr; next = nextRawSegment(next)) {
        const RequestSegment segment(raw, next);  // the view whose walk includes an open part
        for (Part part = segment.getFirstPart(other); part.isValid(); part = segment.GetNextPart(part, other)) {
            RawPart* const header = part.getRawPart();
            PartLayout::BufferSize::set(header, PartLayout::BufferSize::get(header, other) + growth, other);
        }
    }
}

void Packet::swapToNative() noexcept {
    if (isValid()) {
        ByteOrder::swapPacket(m_rawPacket, ByteOrder::Direction::ToNative);
        switchByteOrder();
    }
}

void Packet::swapFromNative() noexcept {
    if (isValid()) {
        ByteOrder::swapPacket(m_rawPacket, ByteOrder::Direction::FromNative);
        switchByteOrder();
    }
}

void Packet::setPacketOption(PacketOptionEnum option, bool on) noexcept {
    PacketOptions options = getPacketOptions();
    if (on) {
        options.add(option);
    } else {
        options.remove(option);
    }
    setPacketOptions(options);
}

void Packet::adjustHeaderAfterCompress(RawPacket* raw, std::uint32_t newVarpartLength) noexcept {
    Packet packet(raw, EndiannessEnum::LITTLE);
    packet.setPacketOption(PacketOptionEnum::COMPRESSED);
    PacketLayout::CompressedVarpartLength::set(raw, packet.getVarpartLength());
    packet.setVarpartLength(newVarpartLength);
}

void Packet::adjustHeaderAfterDecompress(RawPacket* raw) noexcept {
    Packet packet(raw, EndiannessEnum::LITTLE);
    const std::uint32_t fullLength = packet.getCompressedVarpartLength();
    packet.setPacketOption(PacketOptionEnum::COMPRESSED, false);
    PacketLayout::CompressedVarpartLength::set(raw, packet.getVarpartLength());
    packet.setVarpartLength(fullLength);
}

RawSegment* Packet::firstRawSegment() const noexcept {
    const bool present = getNumberOfSegments() != 0 && getVarpartLength() >= SEGMENT_HEADER_SIZE;
    return present ? segmentAt(m_rawPacket, 0) : nullptr;
}

RawSegment* Packet::nextRawSegment(RawSegment* segment) const noexcept {
    const std::uint32_t length = SegmentLayout::Length::get(segment, hasOtherByteOrder());
    if (!isValid() || length < SEGMENT_HEADER_SIZE || segment < segmentAt(m_rawPacket, 0)) {
        return nullptr;
    }
    const std::uint64_t offset = bytesOf(segment) - bytesOf(segmentAt(m_rawPacket, 0)) + std::uint64_t{length};
    return offset + SEGMENT_HEADER_SIZE <= getVarpartLength() ? segmentAt(m_rawPacket, offset) : nullptr;
}

RawSegment* Packet::claimRawSegment(std::uint32_t room) noexcept {
    if (getNumberOfSegments() == MAX_SEGMENTS || std::uint64_t{getVarpartLength()} + room > getVarpartSize()) {
        return nullptr;
    }
    setNumberOfSegments(getNumberOfSegments() + 1);
    return segmentAt(m_rawPacket, getVarpartLength());
}

RawSegment* Packet::findRawSegment(std::int16_t number, std::uint32_t& position) const noexcept {
    RawSegment* segment = firstRawSegment();
    for (position = 1; segment != nullptr && position <= getNumberOfSegments(); ++position) {
        if (SegmentLayout::Number::get(segment, hasOtherByteOrder()) == number) {
            return segment;
        }
        segment = nextRawSegment(segment);
    }
    return nullptr;
}

void Packet::clearHeader() noexcept {
    if (isValid()) {
        const std::uint32_t size = getVarpartSize();
        *m_rawPacket = {};
        setVarpartSize(size);
    }
}

void RequestPacket::reset(std::uint32_t bufferSize) noexcept {
    setRawPacket(getRawPacket(), EndiannessEnum::LITTLE);
    if (bufferSize != 0) {
        setVarpartSize(varpartSizeOf(bufferSize));
    }
    clearHeader();
}

RequestSegment RequestPacket::addSegment(MessageTypeEnum type) noexcept {
    RequestSegment segment = view(claimRawSegment(SEGMENT_HEADER_SIZE));
    segment.Init(type, SQLModeEnum::NIL, false, getVarpartLength(), getNumberOfSegments());
    return segment;
}

void RequestPacket::UpdateSegmentPointer(RequestSegment& segment, std::int16_t number) const noexcept {
    std::uint32_t position = 0;
    segment = view(findRawSegment(number, position));
}

PI_Retcode RequestPacket::setStatementID(const Identifier& id) noexcept {
    const Part part = getFirstSegment().FindPart(PartKindEnum::STATEMENTID);
    if (!part.holds(0, sizeof id)) {
        return PI_NOT_OK;
    }
    std::memcpy(bytesOf(part.getRawPart()) + PART_HEADER_SIZE, id, sizeof id);
    return PI_OK;
}

PI_Retcode RequestPacket::storeProfile(std::int64_t value0, std::int64_t value1) noexcept {
    ProfilePart part(getFirstSegment().FindPart(PartKindEnum::PROFILE));
    if (!part.isValid()) {
        return PI_NOT_OK;
    }
    const PI_Retcode result = overwriteOption(part, ProfileEnum::Value0, value0);
    return result == PI_OK ? overwriteOption(part, ProfileEnum::Value1, value1) : result;
}

ReplyPacket::ReplyPacket(RawPacket* raw, std::uint32_t bufferSize) noexcept : Packet(raw, EndiannessEnum::LITTLE) {
    setVarpartSize(varpartSizeOf(bufferSize));
    clearHeader();
}

ReplySegment ReplyPacket::GetNextSegment(const ReplySegment& segment) const noexcept {
    if (segment.getPosition() >= getNumberOfSegments()) {
        return {};
    }
    return view(nextRawSegment(segment.getRawSegment()), segment.getPosition() + 1);
}

void ReplyPacket::UpdateSegmentPointer(ReplySegment& segment, std::int16_t number) const noexcept {
    std::uint32_t position = 0;
    RawSegment* const raw = findRawSegment(number, position);
    segment = view(raw, position);
}

bool ReplyPacket::Init(const RequestPacket& request) noexcept {
    if (!isValid() || !request.isValid()) {
        return false;
    }
    const std::uint32_t size = getVarpartSize();
    std::memmove(getRawPacket(), request.getRawPacket(), PACKET_HEADER_SIZE);  // the two may share a buffer
    setVarpartSize(size);
    dropSegments();
    return true;
}

bool ReplyPacket::Init(std::int64_t sessionID, std::int32_t packetCount) noexcept {
    setSessionID(sessionID);
    setPacketCount(packetCount);
    setPacketOptions({});
    dropSegments();
    return isValid();
}

ReplySegment ReplyPacket::AddSegment(bool flag) noexcept {
    RawSegment* const raw = claimRawSegment(SEGMENT_HEADER_SIZE + 1);
    ReplySegment segment = view(raw, getNumberOfSegments());
    segment.Init(getVarpartLength(), getNumberOfSegments(), flag);
    return segment;
}

void ReplyPacket::dropSegments() noexcept {
    setVarpartLength(0);
    setNumberOfSegments(0);
    PacketLayout::CompressedVarpartLength::set(getRawPacket(), 0);
}

}  // namespace Communication::Protocol
