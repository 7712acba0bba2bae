#include "testserver/reply.hpp"

#include <lz4.h>

#include <algorithm>
#include <stdexcept>

namespace testserver {

ReplyPart ReplyPart::options(PartKind kind, Options const& options) {
    ReplyPart part{kind, static_cast<std::int16_t>(options.size()), {}};
    for (Option const& option : options) {
        part.data += encodeOption(option);
    }
    return part;
}

ReplyPart ReplyPart::authentication(Parameters const& parameters) {
    return {PartKind::Authentication, 1, encodeParameters(parameters)};
}

ReplyPart ReplyPart::errors(std::vector<ErrorEntry> const& entries) {
    ReplyPart part{PartKind::Error, static_cast<std::int16_t>(entries.size()), {}};
    for (ErrorEntry const& entry : entries) {
        append<std::int32_t>(part.data, entry.code);
        append<std::int32_t>(part.data, entry.position);
        append<std::uint32_t>(part.data, entry.text.size());
        append<ErrorLevel>(part.data, entry.level);
        part.data += (entry.sqlState + "00000").substr(0, 5);
        part.data += entry.text;
        part.data.resize(padded(part.data.size() + 1));  // at least one zero ends the text
    }
    return part;
}

ReplyPart& Reply::part(PartKind wanted) {
    auto const found =
        std::find_if(parts.begin(), parts.end(), [wanted](auto const& one) { return one.kind == wanted; });
    if (found == parts.end()) {
        throw std::logic_error("the reply has no part of kind " + std::to_string(static_cast<int>(wanted)));
    }
    return *found;
}

Bytes Reply::encode() const {
    Bytes packet(at::firstPart, '\0');
    for (ReplyPart const& part : parts) {
        std::size_t const start = packet.size();
        packet.resize(start + inPart::data);
        store<PartKind>(packet, start + inPart::kind, part.kind);
        store<std::int16_t>(packet, start + inPart::argumentCount, part.arguments);
        store<std::uint32_t>(packet, start + inPart::bufferLength, part.data.size());
        store<std::uint32_t>(packet, start + inPart::bufferSize, part.data.size());
        packet += part.data;
        packet.resize(padded(packet.size()));
    }
    store<std::int64_t>(packet, at::sessionId, sessionId);
    store<std::int32_t>(packet, at::packetCount, packetCount);
    for (std::size_t const field : {at::varpartLength, at::varpartSize, at::segmentLength}) {
        store<std::uint32_t>(packet, field, packet.size() - kPacketHeaderSize);
    }
    store<std::uint16_t>(packet, at::segmentCount, 1);
    store<std::uint16_t>(packet, at::partCount, parts.size());
    store<std::uint16_t>(packet, at::segmentNumber, 1);
    store<SegmentKind>(packet, at::segmentKind, kind);
    store<FunctionCode>(packet, at::functionCode, functionCode);
    return packet;
}

Bytes compressBody(ByteView packet) {
    ByteView const body = packet.substr(at::firstPart);
    int const size = static_cast<int>(body.size());
    Bytes block(LZ4_compressBound(size), '\0');
    block.resize(LZ4_compress_default(body.data(), block.data(), size, static_cast<int>(block.size())));
    return block;
}

Bytes withCompressedBody(ByteView packet, ByteView block) {
    Bytes compressed(packet.substr(0, at::firstPart));
    store<std::uint8_t>(compressed, at::packetOptions, kCompressed);
    store<std::uint32_t>(compressed, at::uncompressedLength, packet.size() - kPacketHeaderSize);
    store<std::uint32_t>(compressed, at::varpartLength, kSegmentHeaderSize + block.size());
    return compressed.append(block);
}

}  // namespace testserver
