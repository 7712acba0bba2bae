// The descriptor, and the requests and replies. ReadLOBTransfer.cpp fills the application's buffers.
#include "Interfaces/Corvane/impl/lob/values/ReadLOB.hpp"

#include <algorithm>
#include <optional>

#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/connection/item/Outcome.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/lob/values/Failure.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBType.hpp"

namespace Corvane::Conversion {
namespace {

namespace Protocol = Communication::Protocol;
using Option = Protocol::LOBOptionsTypeEnum;
using Protocol::loadLittleEndian;

// Places in a descriptor.
constexpr std::size_t OPTIONS_AT = 1;
constexpr std::size_t CHARACTERS_AT = 4;
constexpr std::size_t BYTES_AT = 12;
constexpr std::size_t LOCATOR_AT = 20;
constexpr std::size_t CHUNK_LENGTH_AT = 28;
constexpr std::size_t CHUNK_AT = 32;

/// What a reply may need beside its chunk.
constexpr std::uint32_t PACKET_OVERHEAD = 1024;

Protocol::LOBOptions optionsOf(const DatabaseValue& descriptor) noexcept {
    return Protocol::LOBOptions(descriptor.data[OPTIONS_AT]);
}

std::uint32_t chunkLengthOf(const DatabaseValue& descriptor) noexcept {
    return optionsOf(descriptor).contains(Option::DATA_INCLUDED)
               ? loadLittleEndian<std::uint32_t>(descriptor.data + CHUNK_LENGTH_AT)
               : 0;
}

/// Returns the pattern as it is sent, for a text in `converted`; nothing when it is unsound or doesn't fit there.
std::optional<LOBChunk::Bytes> patternBytes(const LOBPattern& pattern, std::span<unsigned char> converted) noexcept {
    const bool isBinary = pattern.hostType == CORVANE_HOSTTYPE_BINARY;
    const BoundValue value{pattern.hostType, static_cast<const unsigned char*>(pattern.data), pattern.length};
    HostText text;
    if ((pattern.length != 0 && pattern.data == nullptr) || (isBinary && pattern.length < 0) ||
        findHostText(value, TrailingBlanks::Keep, text) != LengthResult::Valid) {
        return std::nullopt;
    }
    if (isBinary) {
        return LOBChunk::Bytes(text.data, text.length);
    }
    std::size_t length = 0;
    if (support::UC::convertString(support::UC::CESU8, converted.data(), converted.size(), &length, false,
                                   text.encoding, text.data, text.length, nullptr) != support::UC::success) {
        return std::nullopt;
    }
    return converted.first(length);
}

}  // namespace

bool ReadLOB::isNull(const DatabaseValue& descriptor) noexcept {
    return descriptor.size > OPTIONS_AT && optionsOf(descriptor).contains(Option::NULL_VALUE);
}

bool ReadLOB::isComplete(const DatabaseValue& descriptor) noexcept {
    return isNull(descriptor) ||
           (descriptor.size >= CHUNK_AT && chunkLengthOf(descriptor) <= descriptor.size - CHUNK_AT);
}

ReadLOB::ReadLOB(const Origin& origin, const DatabaseValue& descriptor, ConnectionItem& item)
    : m_origin(origin),
      m_lobType(lobTypeOf(origin.dataType, LOBSourceTypeEnum{descriptor.data[0]})),
      m_options(optionsOf(descriptor)),
      m_chunk(item.getAllocator(), m_lobType != TypeCode::NCLOB || origin.dataType == TypeCode::BINTEXT) {
    const TranslatorCall call(item, "ReadLOB::ReadLOB");
    call.trace("column", origin.column);
    call.trace("row", origin.row);
    call.trace("locatortype", static_cast<int>(origin.dataType));
    if (isNull(descriptor)) {
        return;
    }
    m_byteSize = loadLittleEndian<std::int64_t>(descriptor.data + BYTES_AT);
    m_characterSize =
        m_chunk.countsBytes() ? m_byteSize : loadLittleEndian<std::int64_t>(descriptor.data + CHARACTERS_AT);
    std::memcpy(m_locator.bytes, descriptor.data + LOCATOR_AT, sizeof m_locator.bytes);
    m_locator.connectionID = origin.connectionID;
    if (const std::uint32_t length = chunkLengthOf(descriptor); length != 0) {
        m_chunk.set(1, {descriptor.data + CHUNK_AT, length});
    }
}

ReadLOB::ReadLOB(std::int64_t index, ConnectionItem& item, const ReadLOB& source, const ResultSetID& resultSetID)
    : m_origin(source.m_origin),
      m_lobType(source.m_lobType),
      m_byteSize(source.m_byteSize),
      m_characterSize(source.m_characterSize),
      m_locator(source.m_locator),
      m_resultSetID(resultSetID),
      m_position(source.m_position),
      m_bytesBefore(source.m_bytesBefore),
      m_options(source.m_options),
      m_chunk(source.m_chunk, item.getAllocator()) {
    const TranslatorCall call(item, "ReadLOB::cloneForKeepAlive");
    call.trace("lobindex", index);
    m_origin.column = 1;
    m_origin.row = index;
}

void ReadLOB::clearData() noexcept {
    m_chunk.clear();
    m_requestedPosition = 0;
    m_requestedLength = 0;
    m_idleReplies = 0;
}

// One reply without progress is in order: it may have brought half a pair, or half a character.
Corvane_Retcode ReadLOB::requestLOBChunk(std::uint64_t length, ConnectionItem& item) {
    const TranslatorCall call(item, "ReadLOB::requestLOBChunk");
    call.trace("position", m_position);
    call.trace("bytelength", length);
    call.trace("m_chunkpos", m_chunk.position());
    call.trace("m_chunksize_characters", m_chunk.positionCount());
    const std::uint32_t packetSize = m_origin.packetSize > PACKET_OVERHEAD ? m_origin.packetSize : PacketSize::STANDARD;
    m_requestedPosition = m_position;
    m_requestedLength = static_cast<std::uint32_t>(std::min<std::uint64_t>(length, packetSize - PACKET_OVERHEAD));
    if (m_idleReplies < 2) {
        return call.returns(CORVANE_NEED_DATA);
    }
    reportMissingData(item);
    clearData();
    return call.returns(CORVANE_NOT_OK);
}

Corvane_Retcode ReadLOB::reportMissingData(ConnectionItem& item) const {
    item.error().setRuntimeError(item, ErrorCode::LobDataMissing, static_cast<std::int32_t>(m_origin.row),
                                 m_origin.column, static_cast<std::int32_t>(m_requestedPosition),
                                 static_cast<std::int32_t>(m_requestedLength));
    return CORVANE_NOT_OK;
}

void ReadLOB::limitRequest(std::uint32_t packetSize) noexcept {
    constexpr std::uint32_t LONGEST_CHARACTER = 3;
    const std::uint32_t bytes = packetSize - std::min(packetSize, PACKET_OVERHEAD);
    m_requestedLength = std::min(m_requestedLength, m_chunk.countsBytes() ? bytes : bytes / LONGEST_CHARACTER);
}

Corvane_Retcode ReadLOB::addReadLOBDescriptor(Protocol::ReadLOBRequestPart& part, ConnectionItem& item) const {
    const TranslatorCall call(item, "ReadLOB::addReadLOBDescriptor");
    call.trace("m_nextchunk_pos", m_requestedPosition);
    call.trace("m_nextchunk_size", m_requestedLength);
    const bool wasAdded =
        part.addLOBRequest(m_locator.bytes, m_requestedPosition, m_requestedLength) == Protocol::PI_OK;
    return call.returns(wasAdded ? CORVANE_OK : failOn(item, ErrorCode::PacketExhausted));
}

// Nothing is ever asked for behind the declared end, so no chunk may be empty.
Corvane_Retcode ReadLOB::update(LOBOptions options, LOBChunk::Bytes data, ConnectionItem& item) {
    const TranslatorCall call(item, "ReadLOB::update");
    call.trace("length", data.size());
    if (data.empty()) {
        return call.returns(reportMissingData(item));
    }
    return call.returns(guarded(item, item.error(), [&] {
        m_chunk.set(m_requestedPosition, data);
        m_options = options;
        m_requestedPosition = 0;
        m_requestedLength = 0;
        ++m_idleReplies;
        return CORVANE_OK;
    }));
}

Corvane_Retcode ReadLOB::update(Protocol::ReadLOBReplyPart part, ConnectionItem& item) {
    std::optional<LOBChunk::Bytes> own;
    LOBOptions options;
    for (bool more = part.getArgumentCount() > 0; more; more = part.nextLOB() == Protocol::PI_OK) {
        const std::optional<LOBChunk::Bytes> chunk = part.getChunk();
        LocatorID locator{.connectionID = m_locator.connectionID};
        part.getLocatorID(locator.bytes);
        if (!chunk || (locator == m_locator && own)) {
            return failOn(item, ErrorCode::InvalidReplyPacket);
        }
        if (locator == m_locator) {
            own = chunk;
            options = part.getOptions();
        }
    }
    return own ? update(options, *own, item) : failOn(item, ErrorCode::InvalidReplyPacket);
}

Corvane_Retcode ReadLOB::addFindRequest(Protocol::FindLOBRequestPart& part, const LOBPattern& pattern,
                                        ConnectionItem& item) const {
    const bool isBinary = pattern.hostType == CORVANE_HOSTTYPE_BINARY;
    const TranslatorCall call(item, isBinary ? "ReadLOB::addFindBLOBRequest" : "ReadLOB::addFindCLOBRequest");
    unsigned char converted[2 * Protocol::FindLOBRequestPart::MAX_PATTERN_LENGTH];
    const std::optional<LOBChunk::Bytes> bytes = patternBytes(pattern, converted);
    const std::int64_t offset = std::max<std::int64_t>(pattern.startPosition, INT64_MIN + 1) - 1;
    switch (bytes ? part.addRequest(m_locator.bytes, offset, *bytes) : Protocol::PI_NOT_OK) {
    case Protocol::PI_OK: part.incrementArgumentCount(); return call.returns(CORVANE_OK);
    case Protocol::PI_NOT_OK: return call.returns(failOn(item, ErrorCode::InvalidLobPattern));
    default: return call.returns(failOn(item, ErrorCode::PacketExhausted));
    }
}

}  // namespace Corvane::Conversion
