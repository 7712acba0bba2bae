#include "protocol/RequestPacketValidator.hpp"

#include <cstring>

namespace Communication::Protocol {
namespace {

/// Unlike `FindPart`, it looks only at the parts that the segment counts, since validation has seen no others.
Part commandOf(const RequestSegment& segment) noexcept {
    Part part;
    for (int left = segment.getNumberOfParts(); left > 0; --left) {
        part = segment.GetNextPart(part);
        if (!part.isValid() || part.getPartKind() == PartKindEnum::COMMAND) {
            return part;
        }
    }
    return {};
}

bool validateCommand(const RequestSegment& generated, const RequestSegment& captured) noexcept {
    const Part ours = commandOf(generated);
    const Part theirs = commandOf(captured);
    return ours.isValid() && theirs.isValid() && ours.getBufferLength() == theirs.getBufferLength() &&
           std::memcmp(bytesOf(ours.getRawPart()) + PART_HEADER_SIZE, bytesOf(theirs.getRawPart()) + PART_HEADER_SIZE,
                       ours.getBufferLength()) == 0;
}

}  // namespace

bool validPacket(const RequestPacket& generated, const RequestPacket& captured) noexcept {
    if (generated.getNumberOfSegments() != captured.getNumberOfSegments() ||
        generated.getPacketCount() != captured.getPacketCount()) {
        return false;
    }
    RequestSegment ours = generated.getFirstSegment();
    RequestSegment theirs = captured.getFirstSegment();
    for (int left = generated.getNumberOfSegments(); left > 0; --left) {
        // A segment that is missing has the message type 0.
        const MessageTypeEnum type = ours.getMessageType();
        const bool hasCommand = type == MessageTypeEnum::EXECUTEDIRECT || type == MessageTypeEnum::PREPARE;
        if (type != theirs.getMessageType() || (hasCommand && !validateCommand(ours, theirs))) {
            return false;
        }
        ours = generated.GetNextSegment(ours);
        theirs = captured.GetNextSegment(theirs);
    }
    return true;
}

}  // namespace Communication::Protocol
