#include "testserver/request.hpp"

#include <lz4.h>

#include <algorithm>

namespace testserver {
namespace {

bool isOptionList(PartKind kind) {
    return kind == PartKind::ClientContext || kind == PartKind::SessionContext || kind == PartKind::ConnectOptions ||
           kind == PartKind::DbConnectInfo;
}

bool decompress(ByteView sent, Bytes& plain, Findings& findings) {
    auto const varpartLength = load<std::uint32_t>(sent, at::uncompressedLength);
    if (!isSoundVarpartLength(varpartLength, at::uncompressedLength, findings)) {
        return false;
    }
    plain = sent.substr(0, at::firstPart);
    plain.resize(kPacketHeaderSize + varpartLength);
    store<std::uint32_t>(plain, at::varpartLength, varpartLength);
    store<std::uint32_t>(plain, at::uncompressedLength, 0);
    store<std::uint8_t>(plain, at::packetOptions, load<std::uint8_t>(sent, at::packetOptions) & ~kCompressed);

    ByteView const block = sent.substr(at::firstPart);
    int const wanted = static_cast<int>(plain.size() - at::firstPart);
    int const got = LZ4_decompress_safe(block.data(), &plain[at::firstPart], static_cast<int>(block.size()), wanted);
    return findings.expect(at::firstPart, "the size of the unpacked block", got, wanted);
}

void checkHeaders(ByteView packet, Findings& findings) {
    std::int64_t const varpartLength = std::ssize(packet) - std::int64_t{kPacketHeaderSize};
    auto const expect = [&]<class Field>(std::size_t offset, char const* subject, Field expected) {
        findings.expect(offset, subject, load<Field>(packet, offset), expected);
    };
    expect(at::sessionId, "session id", std::int64_t{0});
    expect(at::packetCount, "packet count", std::int32_t{0});
    if (auto const size = load<std::int32_t>(packet, at::varpartSize); size < varpartLength) {
        findings.add(at::varpartSize, "varpart size", std::to_string(size),
                     "at least " + std::to_string(varpartLength));
    }
    expect(at::segmentCount, "number of segments", std::uint16_t{1});
    expect(at::packetOptions, "packet options", std::uint8_t{0});
    expect(at::packetOptions + 1, "a reserved byte", std::uint8_t{0});
    expect(at::uncompressedLength, "compressed varpart length", std::int32_t{0});
    expect(at::uncompressedLength + 4, "a reserved word", std::int32_t{0});
    expect(at::segmentLength, "segment length", static_cast<std::int32_t>(varpartLength));
    expect(at::segmentOffset, "segment offset", std::int32_t{0});
    expect(at::segmentNumber, "segment number", std::int16_t{1});
    expect(at::segmentKind, "segment kind", static_cast<std::uint8_t>(SegmentKind::Request));
    expect(at::autocommit, "autocommit", std::uint8_t{0});
    expect(at::commandOptions, "command options", std::uint8_t{0});
    expect(at::commandOptions + 1, "the reserved end of the segment header", std::int64_t{0});
}

/// Adds the part at `offset` to the request, unless it runs past the end.
bool readPart(Request& request, std::size_t offset, Findings& findings) {
    ByteView const rest = ByteView(request.plain).substr(offset);
    if (rest.size() < inPart::data) {
        findings.add(offset, "the room for a part", std::to_string(rest.size()), "at least 16");
        return false;
    }
    findings.expect(offset + inPart::attributes, "part attributes", load<std::uint8_t>(rest, inPart::attributes), 0);
    findings.expect(offset + inPart::bigArgumentCount, "big argument count",
                    load<std::int32_t>(rest, inPart::bigArgumentCount), 0);

    std::size_t const length = load<std::uint32_t>(rest, inPart::bufferLength);
    std::size_t const room = rest.size() - inPart::data;
    if (padded(length) > room) {
        findings.add(offset + inPart::bufferLength, "buffer length", std::to_string(length),
                     "at most " + std::to_string(room) + " with its padding");
        return false;
    }
    if (auto const size = load<std::int32_t>(rest, inPart::bufferSize); size < static_cast<std::int64_t>(length)) {
        findings.add(offset + inPart::bufferSize, "buffer size", std::to_string(size),
                     "at least " + std::to_string(length));
    }
    for (std::size_t index = inPart::data + length; index < inPart::data + padded(length); ++index) {
        findings.expect(offset + index, "padding", load<std::uint8_t>(rest, index), 0);
    }

    RequestPart part{load<PartKind>(rest, inPart::kind),
                     load<std::int16_t>(rest, inPart::argumentCount),
                     Bytes(rest.substr(inPart::data, length)),
                     {},
                     offset};
    if (isOptionList(part.kind)) {
        part.options = decodeOptions(part.data, part.dataOffset(), findings);
        findings.expect(offset + inPart::argumentCount, "argument count", part.arguments, std::ssize(part.options));
    }
    request.parts.push_back(std::move(part));
    return true;
}

}  // namespace

RequestPart const* Request::find(PartKind kind) const {
    auto const found = std::find_if(parts.begin(), parts.end(), [kind](auto const& part) { return part.kind == kind; });
    return found == parts.end() ? nullptr : &*found;
}

Options Request::options(PartKind kind) const {
    RequestPart const* const part = find(kind);
    return part != nullptr ? part->options : Options();
}

std::vector<PartKind> Request::kinds() const {
    std::vector<PartKind> kinds;
    for (RequestPart const& part : parts) {
        kinds.push_back(part.kind);
    }
    return kinds;
}

bool isSoundVarpartLength(std::uint32_t length, std::size_t offset, Findings& findings) {
    bool const sound = length >= kSegmentHeaderSize && length <= kLargestVarpart;
    if (!sound) {
        findings.add(offset, "varpart length", std::to_string(length), "24 to " + std::to_string(kLargestVarpart));
    }
    return sound;
}

bool readRequest(Request& request, Findings& findings) {
    request.type = static_cast<MessageType>(load<std::uint8_t>(request.sent, at::messageType));
    request.packetCount = load<std::int32_t>(request.sent, at::packetCount);
    request.parts.clear();
    if ((load<std::uint8_t>(request.sent, at::packetOptions) & kCompressed) == 0) {
        request.plain = request.sent;
    } else if (!decompress(request.sent, request.plain, findings)) {
        return false;
    }

    if (findings.areWanted()) {
        checkHeaders(request.plain, findings);
    }
    std::size_t offset = at::firstPart;
    while (offset < request.plain.size() && readPart(request, offset, findings)) {
        offset += inPart::data + padded(request.parts.back().data.size());
    }
    findings.expect(at::partCount, "number of parts", load<std::int16_t>(request.plain, at::partCount),
                    std::ssize(request.parts));
    return true;
}

}  // namespace testserver
