// The checks that stand between received bytes and everybody who reads them.
//
// A packet of the other byte order is converted on the way: a header once it is known to have been received, and the
// data of a part once its length has passed.

#include <algorithm>

#include "protocol/ByteOrder.hpp"
#include "protocol/Packet.hpp"

namespace Communication::Protocol {
namespace {

constexpr std::uint32_t MAX_PACKET_LENGTH = INT32_MAX;
constexpr std::uint32_t MAX_PADDING = 7;

/// The received bytes that are not yet accounted for.
struct Remainder {
    unsigned char* next;
    std::uint32_t size;
    bool isForeign;  ///< They are in the other byte order.

    /// Steps over `count` bytes; false when there are fewer.
    bool skip(std::uint64_t count) {
        if (count > size) {
            return false;
        }
        next += count;
        size -= static_cast<std::uint32_t>(count);
        return true;
    }

    /// Steps over a header, which is in the host's order afterwards; null when it isn't there.
    template <class Raw>
    Raw* take() {
        auto* const header = reinterpret_cast<Raw*>(next);
        if (!skip(sizeof(Raw))) {
            return nullptr;
        }
        if (isForeign) [[unlikely]] {
            ByteOrder::swapHeader(header);
        }
        return header;
    }

    void convertData(RawPart* part) const {
        if (isForeign) [[unlikely]] {
            ByteOrder::swapData(part, ByteOrder::Direction::ToNative);
        }
    }
};

/// Finds the received varpart; false when it is shorter than the header says.
bool findVarpart(Packet& packet, std::uint32_t receivedLength, bool isForeign, Remainder& varpart) {
    varpart = {bytesOf(packet.getRawPacket()), receivedLength, isForeign};
    if (!packet.isValid() || receivedLength > MAX_PACKET_LENGTH || varpart.take<RawPacket>() == nullptr) {
        return false;
    }
    if (isForeign) {
        packet.setRawPacket(packet.getRawPacket(), EndiannessEnum::LITTLE);
    }
    return packet.getVarpartLength() <= varpart.size;
}

bool holdsSegmentHeaders(const Packet& packet, const Remainder& varpart) {
    return SEGMENT_HEADER_SIZE * packet.getNumberOfSegments() <= varpart.size;
}

/// Checks the request segment at the start of `rest` and steps over it.
bool checkRequestSegment(Remainder& rest) {
    const RawSegment* const segment = Remainder(rest).take<RawSegment>();
    const std::int32_t partCount = SegmentLayout::NumberOfParts::get(segment);
    Remainder parts{rest.next, SegmentLayout::Length::get(segment), rest.isForeign};
    if (partCount < 0 || !rest.skip(parts.size) || !parts.skip(SEGMENT_HEADER_SIZE)) {
        return false;
    }
    for (std::int32_t i = 0; i < partCount; ++i) {
        RawPart* const part = parts.take<RawPart>();
        if (part == nullptr || !parts.skip(padded(PartLayout::BufferLength::get(part)))) {
            return false;
        }
        parts.convertData(part);
    }
    return true;
}

/// Checks and repairs the reply segment at the start of `rest`, and steps over it unless it is the last. Its parts are
/// held against the received bytes, not against its length, which is raised when they reach further.
bool checkReplySegment(Remainder& rest, bool isLast) {
    Remainder parts = rest;
    RawSegment* const segment = parts.take<RawSegment>();
    if (segment == nullptr) {
        return false;
    }
    const std::uint32_t length = SegmentLayout::Length::get(segment);
    const bool isCut = isLast && length > rest.size;
    if (isCut ? length - rest.size > MAX_PADDING : length < SEGMENT_HEADER_SIZE) {
        return false;
    }
    if (isCut) {
        SegmentLayout::Length::set(segment, rest.size);
    }

    const std::int32_t partCount = SegmentLayout::NumberOfParts::get(segment);
    if (partCount < 0) {
        return false;
    }
    std::uint32_t neededLength = SEGMENT_HEADER_SIZE;
    for (std::int32_t i = 1; i <= partCount; ++i) {
        RawPart* const part = parts.take<RawPart>();
        const std::uint32_t dataLength = PartLayout::BufferLength::get(part);
        if (part == nullptr || dataLength > parts.size) {
            return false;
        }
        PartLayout::BufferSize::set(part, parts.size);
        parts.convertData(part);
        const bool mayLackPadding = isLast && i == partCount;
        if (!parts.skip(padded(dataLength)) && !mayLackPadding) {
            return false;
        }
        neededLength += PART_HEADER_SIZE + static_cast<std::uint32_t>(padded(dataLength));
    }

    if (!isCut) {
        SegmentLayout::Length::set(segment, std::max(length, neededLength));
    }
    return isLast || rest.skip(SegmentLayout::Length::get(segment));
}

bool checkReply(ReplyPacket& packet, std::uint32_t receivedLength, bool isForeign) {
    Remainder rest{};
    if (!findVarpart(packet, receivedLength, isForeign, rest)) {
        return false;
    }
    packet.setVarpartSize(std::max(packet.getVarpartSize(), packet.getVarpartLength()));
    if (!holdsSegmentHeaders(packet, rest)) {
        return false;
    }
    for (std::uint32_t left = packet.getNumberOfSegments(); left > 0; --left) {
        if (!checkReplySegment(rest, left == 1)) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool RequestPacket::validate(std::uint32_t receivedLength, bool otherByteOrder) noexcept {
    Remainder rest{};
    if (!findVarpart(*this, receivedLength, otherByteOrder, rest) || getVarpartLength() > getVarpartSize() ||
        !holdsSegmentHeaders(*this, rest)) {
        return false;
    }
    for (std::uint32_t left = getNumberOfSegments(); left > 0; --left) {
        if (!checkRequestSegment(rest)) {
            return false;
        }
    }
    return true;
}

bool RequestPacket::changeByteOrderAndValidate(std::uint32_t receivedLength) noexcept {
    return validate(receivedLength, /*otherByteOrder=*/true);
}

bool ReplyPacket::validate(std::uint32_t receivedLength) noexcept {
    return checkReply(*this, receivedLength, hasOtherByteOrder());
}

bool ReplyPacket::changeByteOrderAndValidate(std::uint32_t receivedLength) noexcept {
    return checkReply(*this, receivedLength, /*isForeign=*/true);
}

}  // namespace Communication::Protocol
