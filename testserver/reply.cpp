#include "testserver/reply.hpp"

#include <lz4.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace testserver {

ReplyPart ReplyPart::options(PartKind kind, const Options& options) {
    ReplyPart part{kind, static_cast<std::int32_t>(options.size()), {}};
    for (const Option& option : options) {
        part.data += encodeOption(option);
    }
    return part;
}

ReplyPart ReplyPart::lines(PartKind kind, const std::vector<Options>& lines) {
    ReplyPart part{kind, static_cast<std::int32_t>(lines.size()), {}};
    for (const Options& line : lines) {
        append<std::uint16_t>(part.data, line.size());
        part.data += options(kind, line).data;
    }
    return part;
}

ReplyPart ReplyPart::ids(PartKind kind, const std::vector<std::uint64_t>& ids) {
    ReplyPart part{kind, static_cast<std::int32_t>(ids.size()), {}};
    for (const std::uint64_t id : ids) {
        append<std::uint64_t>(part.data, id);
    }
    return part;
}

ReplyPart ReplyPart::numbers(PartKind kind, const std::vector<std::int32_t>& numbers) {
    ReplyPart part{kind, static_cast<std::int32_t>(numbers.size()), {}};
    for (const std::int32_t number : numbers) {
        append<std::int32_t>(part.data, number);
    }
    return part;
}

ReplyPart ReplyPart::transactionFlags(const std::vector<std::uint8_t>& flags) {
    Options list;
    for (const std::uint8_t flag : flags) {
        list.push_back(Option::boolean(flag, true));
    }
    return options(PartKind::TransactionFlags, list);
}

ReplyPart ReplyPart::authentication(const Parameters& parameters) {
    return {PartKind::Authentication, 1, encodeParameters(parameters)};
}

ReplyPart ReplyPart::errors(const std::vector<ErrorEntry>& entries) {
    ReplyPart part{PartKind::Error, static_cast<std::int32_t>(entries.size()), {}};
    for (const ErrorEntry& entry : entries) {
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

ReplyPart* Reply::find(PartKind wanted) {
    const auto found = std::ranges::find(parts, wanted, &ReplyPart::kind);
    return found == parts.end() ? nullptr : &*found;
}

ReplyPart& Reply::part(PartKind wanted) {
    ReplyPart* const found = find(wanted);
    if (found == nullptr) {
        throw std::logic_error("the reply has no part of kind " + std::to_string(static_cast<int>(wanted)));
    }
    return *found;
}

void Reply::takeInTails() {
    for (ReplyPart& part : parts) {
        part.data += std::exchange(part.tail, {}).bytes;
    }
}

Bytes Reply::encode() const {
    std::size_t size = at::firstPart;
    for (const ReplyPart& part : parts) {
        size += inPart::data + padded(part.data.size() + part.tail.bytes.size());
    }
    Bytes packet;
    packet.reserve(size);
    packet.resize(at::firstPart);
    for (const ReplyPart& part : parts) {
        const std::size_t start = packet.size();
        const std::size_t length = part.data.size() + part.tail.bytes.size();
        packet.resize(start + inPart::data);
        store<PartKind>(packet, start + inPart::kind, part.kind);
        store<std::uint8_t>(packet, start + inPart::attributes, part.attributes);
        const bool isBig = part.arguments >= INT16_MAX || part.arguments < 0;
        store<std::int16_t>(packet, start + inPart::argumentCount,
                            static_cast<std::int16_t>(isBig ? -1 : part.arguments));
        store<std::int32_t>(packet, start + inPart::bigArgumentCount, isBig ? part.arguments : 0);
        store<std::uint32_t>(packet, start + inPart::bufferLength, length);
        store<std::uint32_t>(packet, start + inPart::bufferSize, length);
        packet.append(part.data).append(part.tail.bytes);
        packet.resize(padded(packet.size()));
    }
    store<std::int64_t>(packet, at::sessionId, sessionId);
    store<std::int32_t>(packet, at::packetCount, packetCount);
    for (const std::size_t field : {at::varpartLength, at::varpartSize, at::segmentLength}) {
        store<std::uint32_t>(packet, field, packet.size() - kPacketHeaderSize);
    }
    store<std::uint16_t>(packet, at::segmentCount, 1);
    store<std::uint8_t>(packet, at::packetOptions, packetOptions);
    store<std::uint16_t>(packet, at::partCount, parts.size());
    store<std::uint16_t>(packet, at::segmentNumber, 1);
    store<SegmentKind>(packet, at::segmentKind, kind);
    store<FunctionCode>(packet, at::functionCode, functionCode);
    return packet;
}

Bytes compressBody(ByteView packet) {
    const ByteView body = packet.substr(at::firstPart);
    const int size = static_cast<int>(body.size());
    Bytes block(LZ4_compressBound(size), '\0');
    block.resize(LZ4_compress_default(body.data(), block.data(), size, static_cast<int>(block.size())));
    return block;
}

Bytes withCompressedBody(ByteView packet, ByteView block) {
    Bytes compressed(packet.substr(0, at::firstPart));
    store<std::uint8_t>(compressed, at::packetOptions, load<std::uint8_t>(packet, at::packetOptions) | kCompressed);
    store<std::uint32_t>(compressed, at::uncompressedLength, packet.size() - kPacketHeaderSize);
    store<std::uint32_t>(compressed, at::varpartLength, kSegmentHeaderSize + block.size());
    return compressed.append(block);
}

}  // namespace testserver
