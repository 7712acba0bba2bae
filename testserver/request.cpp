#include "testserver/request.hpp"

#include <lz4.h>

#include <algorithm>

#include "testserver/parameters.hpp"
#include "testserver/reader.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

bool isOptionList(PartKind kind) {
    switch (kind) {
    case PartKind::CommandInfo:
    case PartKind::ClientContext:
    case PartKind::SessionContext:
    case PartKind::Profile:
    case PartKind::StatementContext:
    case PartKind::ConnectOptions:
    case PartKind::CommitOptions:
    case PartKind::XaTransactionInfo:
    case PartKind::SessionCookie:
    case PartKind::SessionReattach:
    case PartKind::DbConnectInfo: return true;
    default: return false;
    }
}

/// These have data, and yet the argument count 0.
bool isUncounted(PartKind kind) {
    return kind == PartKind::CommitOptions || kind == PartKind::TransactionId;
}

std::uint8_t ownCommandOptions(MessageType type) {
    using namespace commandOption;
    switch (type) {
    case MessageType::ExecuteDirect:
    case MessageType::Prepare:
    case MessageType::ExecuteItab:
    case MessageType::Execute: return holdOverCommit | holdOverRollback | scrollableCursor | executeLocally;
    case MessageType::FetchNext: return scrollableCursor;
    default: return 0;
    }
}

std::uint8_t ownAttributes(PartKind kind) {
    const bool hasRows =
        kind == PartKind::Parameters || kind == PartKind::TableParameter || kind == PartKind::StreamData;
    return hasRows ? attribute::lastPacket : 0;
}

bool decompress(Request& request, Findings& findings) {
    const auto varpartLength = load<std::uint32_t>(request.sent, at::uncompressedLength);
    if (!isSoundVarpartLength(varpartLength, at::uncompressedLength, findings)) {
        return false;
    }
    Bytes headers(request.sent.substr(0, at::firstPart));
    store<std::uint32_t>(headers, at::varpartLength, varpartLength);
    store<std::uint32_t>(headers, at::uncompressedLength, 0);
    store<std::uint8_t>(headers, at::packetOptions, load<std::uint8_t>(headers, at::packetOptions) & ~kCompressed);
    request.plainMemory = std::make_unique_for_overwrite<char[]>(kPacketHeaderSize + varpartLength);
    request.plain = {request.plainMemory.get(), kPacketHeaderSize + varpartLength};
    char* const body = std::ranges::copy(headers, request.plainMemory.get()).out;

    const ByteView block = request.sent.substr(at::firstPart);
    const int wanted = static_cast<int>(request.plain.size() - at::firstPart);
    const int got = LZ4_decompress_safe(block.data(), body, static_cast<int>(block.size()), wanted);
    return findings.expect(at::firstPart, "the size of the unpacked block", got, wanted);
}

void checkHeaders(ByteView packet, Findings& findings) {
    const std::int64_t varpartLength = std::ssize(packet) - std::int64_t{kPacketHeaderSize};
    const auto expect = [&]<class Field>(std::size_t offset, const char* subject, Field expected) {
        findings.expect(offset, subject, load<Field>(packet, offset), expected);
    };
    if (const auto size = load<std::int32_t>(packet, at::varpartSize); size < varpartLength) {
        findings.add(at::varpartSize, "varpart size", std::to_string(size),
                     "at least " + std::to_string(varpartLength));
    }
    expect(at::segmentCount, "number of segments", std::uint16_t{1});
    findings.expect(at::packetOptions, "packet options", load<std::uint8_t>(packet, at::packetOptions) & ~kReattach, 0);
    expect(at::packetOptions + 1, "a reserved byte", std::uint8_t{0});
    expect(at::uncompressedLength, "compressed varpart length", std::int32_t{0});
    expect(at::uncompressedLength + 4, "a reserved word", std::int32_t{0});
    expect(at::segmentLength, "segment length", static_cast<std::int32_t>(varpartLength));
    expect(at::segmentOffset, "segment offset", std::int32_t{0});
    expect(at::segmentNumber, "segment number", std::int16_t{1});
    expect(at::segmentKind, "segment kind", static_cast<std::uint8_t>(SegmentKind::Request));
    expect(at::commandOptions + 1, "the reserved end of the segment header", std::int64_t{0});
}

/// Adds the part at `offset` to the request, unless it runs past the end.
bool readPart(Request& request, std::size_t offset, Findings& findings) {
    const ByteView rest = request.plain.substr(offset);
    if (rest.size() < inPart::data) {
        findings.add(offset, "the room for a part", std::to_string(rest.size()), "at least 16");
        return false;
    }
    const auto smallCount = load<std::int16_t>(rest, inPart::argumentCount);
    const auto bigCount = load<std::int32_t>(rest, inPart::bigArgumentCount);
    if (smallCount != -1) {
        findings.expect(offset + inPart::bigArgumentCount, "big argument count", bigCount, 0);
    }

    const std::size_t length = load<std::uint32_t>(rest, inPart::bufferLength);
    const std::size_t room = rest.size() - inPart::data;
    if (padded(length) > room) {
        findings.add(offset + inPart::bufferLength, "buffer length", std::to_string(length),
                     "at most " + std::to_string(room) + " with its padding");
        return false;
    }
    if (const auto size = load<std::int32_t>(rest, inPart::bufferSize); size < static_cast<std::int64_t>(length)) {
        findings.add(offset + inPart::bufferSize, "buffer size", std::to_string(size),
                     "at least " + std::to_string(length));
    }
    for (std::size_t index = inPart::data + length; index < inPart::data + padded(length); ++index) {
        findings.expect(offset + index, "padding", load<std::uint8_t>(rest, index), 0);
    }

    RequestPart part{load<PartKind>(rest, inPart::kind),
                     smallCount == -1 ? bigCount : smallCount,
                     rest.substr(inPart::data, length),
                     {},
                     offset,
                     load<std::uint8_t>(rest, inPart::attributes)};
    if (isOptionList(part.kind)) {
        part.options = decodeOptions(part.data, part.dataOffset(), findings);
    }
    if (isOptionList(part.kind) || isUncounted(part.kind)) {
        findings.expect(offset + inPart::argumentCount, "argument count", part.arguments,
                        isUncounted(part.kind) ? 0 : std::ssize(part.options));
    }
    if (isUncounted(part.kind) && length == 0) {
        findings.add(offset + inPart::bufferLength, "buffer length", "0", "some data");
    }
    request.parts.push_back(std::move(part));
    return true;
}

}  // namespace

const RequestPart* Request::find(PartKind kind) const {
    const auto found = std::find_if(parts.begin(), parts.end(), [kind](const auto& part) { return part.kind == kind; });
    return found == parts.end() ? nullptr : &*found;
}

Options Request::options(PartKind kind) const {
    const RequestPart* const part = find(kind);
    return part != nullptr ? part->options : Options();
}

std::vector<PartKind> Request::kinds() const {
    std::vector<PartKind> kinds;
    for (const RequestPart& part : parts) {
        kinds.push_back(part.kind);
    }
    return kinds;
}

namespace {

Parameters logonMessageOf(const Request& request) {
    const RequestPart* const part = request.find(PartKind::Authentication);
    return decodeParameters(part != nullptr ? part->data : ByteView()).value_or(Parameters());
}

}  // namespace

std::string Request::logonName() const {
    const Parameters parameters = logonMessageOf(*this);
    return parameters.empty() ? "" : parameters.front();
}

std::vector<std::string> Request::offeredMethods() const {
    const Parameters parameters = logonMessageOf(*this);
    std::vector<std::string> methods;
    for (std::size_t index = 1; index < parameters.size(); index += 2) {
        methods.push_back(parameters[index]);
    }
    return methods;
}

ClientInfo Request::clientInfo() const {
    ClientInfo pairs;
    if (const RequestPart* const part = find(PartKind::ClientInfo)) {
        Reader reader(*part);
        for (int pair = 0; pair < part->arguments; ++pair) {
            const ByteView name = reader.bytesWithLength();
            if (reader.skipIf(kNullLength)) {
                pairs.emplace_back(name, std::nullopt);
            } else {
                pairs.emplace_back(name, reader.bytesWithLength());
            }
        }
        reader.expectEnd();
    }
    return pairs;
}

std::optional<std::int32_t> Request::fetchSize() const {
    const RequestPart* const part = find(PartKind::FetchSize);
    return part != nullptr ? std::optional(Reader(*part).number<std::int32_t>()) : std::nullopt;
}

std::vector<LobPiece> Request::lobPieces() const {
    const RequestPart& part = requiredPart(*this, PartKind::WriteLobRequest);
    Reader reader(part);
    std::vector<LobPiece> pieces;
    while (std::ssize(pieces) < part.arguments) {
        const std::size_t offset = reader.offset();
        LobPiece& piece = pieces.emplace_back();
        piece.locator = reader.number<std::uint64_t>();
        piece.options = reader.number<std::uint8_t>();
        reader.expectNumber<std::int64_t>(-1, "the offset in the LOB");
        piece.data = reader.bytes(reader.number<std::uint32_t>());
        expectLobOptions(piece.options, !piece.data.empty(), offset + sizeof piece.locator);
    }
    reader.expectEnd();
    return pieces;
}

LobRange Request::lobRange() const {
    Reader reader(requiredPart(*this, PartKind::ReadLobRequest));
    const LobRange range{reader.number<std::uint64_t>(), reader.numberFrom<std::int64_t>(1, "the position"),
                         reader.numberFrom<std::int32_t>(0, "the length")};
    reader.expectNumber<std::int32_t>(0, "a reserved word");
    reader.expectEnd();
    return range;
}

bool isSoundVarpartLength(std::uint32_t length, std::size_t offset, Findings& findings) {
    const bool sound = length >= kSegmentHeaderSize && length <= kLargestVarpart;
    if (!sound) {
        findings.add(offset, "varpart length", std::to_string(length), "24 to " + std::to_string(kLargestVarpart));
    }
    return sound;
}

bool readRequest(Request& request, Findings& findings) {
    request.type = static_cast<MessageType>(load<std::uint8_t>(request.sent, at::messageType));
    request.packetCount = load<std::int32_t>(request.sent, at::packetCount);
    request.sessionId = load<std::int64_t>(request.sent, at::sessionId);
    request.commits = load<std::uint8_t>(request.sent, at::autocommit) != 0;
    request.commandOptions = load<std::uint8_t>(request.sent, at::commandOptions);
    request.offersReattach = (load<std::uint8_t>(request.sent, at::packetOptions) & kReattach) != 0;
    request.parts.clear();
    if ((load<std::uint8_t>(request.sent, at::packetOptions) & kCompressed) == 0) {
        request.plain = request.sent;
    } else if (!decompress(request, findings)) {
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
    request.sql.clear();
    if (const RequestPart* const command = request.find(PartKind::Command)) {
        Bytes room;
        request.sql = toUtf8(command->data, room);
    }
    return true;
}

void checkOutsideSession(const Request& request, Findings& findings) {
    findings.expect(at::packetOptions, "the reattach option", request.offersReattach ? 1 : 0, 0);
    findings.expect(at::sessionId, "session id", request.sessionId, 0);
    findings.expect(at::packetCount, "packet count", request.packetCount, 0);
    findings.expect(at::autocommit, "autocommit", load<std::uint8_t>(request.plain, at::autocommit), 0);
    findings.expect(at::commandOptions, "command options", request.commandOptions, 0);
    for (const RequestPart& part : request.parts) {
        findings.expect(part.offset + inPart::attributes, "part attributes", part.attributes, 0);
    }
}

void checkInsideSession(const Request& request, Findings& findings) {
    findings.expect(at::autocommit, "autocommit", load<std::uint8_t>(request.plain, at::autocommit),
                    request.commits ? 1 : 0);
    findings.expect(at::commandOptions, "command options", request.commandOptions,
                    request.commandOptions & ownCommandOptions(request.type));
    for (const RequestPart& part : request.parts) {
        findings.expect(part.offset + inPart::attributes, "part attributes", part.attributes,
                        part.attributes & ownAttributes(part.kind));
    }
}

}  // namespace testserver
