// The checks that stand between received bytes and everybody who reads them.

#include <algorithm>

#include "protocol/Packet.hpp"

namespace Communication::Protocol {
namespace {

constexpr std::uint32_t MAX_PACKET_LENGTH = INT32_MAX;
constexpr std::uint32_t MAX_PADDING = 7;

/// The received bytes that are not yet accounted for.
struct Remainder {
    unsigned char* next;
    std::uint32_t size;

    /// Steps over `count` bytes; false when there are fewer.
    bool skip(std::uint64_t count) {
        if (count > size) {
            return false;
        }
        next += count;
        size -= static_cast<std::uint32_t>(count);
        return true;
    }

    /// Steps over a header; null when it isn't there.
    template <class Raw>
    Raw* take() {
        auto* const header = reinterpret_cast<Raw*>(next);
        return skip(sizeof(Raw)) ? header : nullptr;
    }
};

/// Finds the received varpart; false when it is shorter than the header says.
bool findVarpart(const Packet& packet, std::uint32_t receivedLength, Remainder& varpart) {
    varpart = {bytesOf(packet.getRawPacket()), receivedLength};
    return packet.isValid() && receivedLength <= MAX_PACKET_LENGTH && varpart.skip(PACKET_HEADER_SIZE) &&
           packet.getVarpartLength() <= varpart.size;
}

bool holdsSegmentHeaders(const Packet& packet, const Remainder& varpart) {
    return SEGMENT_HEADER_SIZE * packet.getNumberOfSegments() <= varpart.size;
}

/// Checks the request segment at the start of `rest` and steps over it.
bool checkRequestSegment(Remainder& rest) {
    const RawSegment* const segment = Remainder(rest).take<RawSegment>();
    const std::int32_t partCount = SegmentLayout::NumberOfParts::get(segment);
    Remainder parts{rest.next, SegmentLayout::Length::get(segment)};
    if (partCount < 0 || !rest.skip(parts.size) || !parts.skip(SEGMENT_HEADER_SIZE)) {
        return false;
    }
    for (std::int32_t i = 0; i < partCount; ++i) {
        const RawPart* const part = parts.take<RawPart>();
        if (part == nullptr || !parts.skip(padded(PartLayout::BufferLength::get(part)))) {
            return false;
        }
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

}  // namespace

bool RequestPacket::validate(std::uint32_t receivedLength, bool otherByteOrder) noexcept {
    if (otherByteOrder) {
        return changeByteOrderAndValidate(receivedLength);
    }
    Remainder rest{};
    if (!findVarpart(*this, receivedLength, rest) || getVarpartLength() > getVarpartSize() ||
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

bool RequestPacket::changeByteOrderAndValidate(std::uint32_t /*receivedLength*/) noexcept {
    return false;
}

bool ReplyPacket::validate(std::uint32_t receivedLength) noexcept {
    if (hasOtherByteOrder()) {
        return changeByteOrderAndValidate(receivedLength);
    }
    Remainder rest{};
    if (!findVarpart(*this, receivedLength, rest)) {
        return false;
    }
    setVarpartSize(std::max(getVarpartSize(), getVarpartLength()));
    if (!holdsSegmentHeaders(*this, rest)) {
        return false;
    }
    for (std::uint32_t left = getNumberOfSegments(); left > 0; --left) {
        if (!checkReplySegment(rest, left == 1)) {
            return false;
        }
    }
    return true;
}

bool ReplyPacket::changeByteOrderAndValidate(std::uint32_t /*receivedLength*/) noexcept {
    return false;
}

}  // namespace Communication::Protocol
