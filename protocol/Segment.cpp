#include "protocol/Segment.hpp"

#include <algorithm>

#include "protocol/ErrorPart.hpp"
#include "protocol/MetadataParts.hpp"
#include "protocol/StatementParts.hpp"

namespace Communication::Protocol {
namespace {

/// `size` less `used`, and 0 rather than a wrap.
std::uint32_t roomLeft(std::uint64_t size, std::uint64_t used) {
    return size > used ? static_cast<std::uint32_t>(size - used) : 0;
}

}  // namespace

std::uint32_t Segment::getSize() const noexcept {
    if (!isValid()) {
        return 0;
    }
    const std::uint64_t offset = bytesOf(m_rawSegment) - bytesOf(m_rawPacket) - PACKET_HEADER_SIZE;
    return roomLeft(PacketLayout::VarpartSize::get(m_rawPacket), offset);
}

std::uint32_t Segment::getRemainingBytes() const noexcept {
    return roomLeft(getSize(), getLength());
}

PI_Retcode Segment::ExtendLength(std::uint64_t length) noexcept {
    if (!isValid()) {
        return PI_NOT_OK;
    }
    if (length > getRemainingBytes()) {
        return PI_BUFFER_FULL;
    }
    const auto more = static_cast<std::uint32_t>(length);
    SegmentLayout::Length::set(m_rawSegment, getLength() + more);
    PacketLayout::VarpartLength::set(m_rawPacket, PacketLayout::VarpartLength::get(m_rawPacket) + more);
    return PI_OK;
}

void Segment::SetLength(std::uint32_t length) noexcept {
    const auto newLength = static_cast<std::uint32_t>(padded(length));
    PacketLayout::VarpartLength::set(m_rawPacket,
                                     PacketLayout::VarpartLength::get(m_rawPacket) - getLength() + newLength);
    SegmentLayout::Length::set(m_rawSegment, newLength);
}

Part Segment::AddPart(PartKindEnum kind, std::uint64_t minimumDataSize) noexcept {
    const std::uint32_t room =
        roomLeft(PacketLayout::VarpartSize::get(m_rawPacket), PacketLayout::VarpartLength::get(m_rawPacket));
    if (!isValid() || getNumberOfParts() == MAX_PARTS || minimumDataSize > room ||
        padded(PART_HEADER_SIZE + minimumDataSize) > room) {
        return {};
    }
    Part part(reinterpret_cast<RawPart*>(bytesOf(m_rawSegment) + getLength()));
    part.Init(kind, 0, getRemainingBytes() / 8 * 8);
    SegmentLayout::NumberOfParts::set(m_rawSegment, static_cast<std::int16_t>(getNumberOfParts() + 1));
    ExtendLength(PART_HEADER_SIZE);
    return part;
}

void Segment::ClosePart(Part& part) {
    if (!part.isValid()) {
        return;
    }
    part.close();
    const std::uint32_t length = part.getBufferLength();
    if (ExtendLength(padded(length)) == PI_OK) {
        // Buffers are used again, and what is in this one may be a password.
        std::memset(part.getWriteData(), 0, padded(length) - length);
    }
}

PI_Retcode Segment::ResizePart(Part& part, std::uint32_t offset, std::int64_t change) noexcept {
    const std::uint32_t oldLength = part.getBufferLength();
    const auto newLength = static_cast<std::uint32_t>(oldLength + change);
    const auto shift = static_cast<std::int64_t>(padded(newLength)) - static_cast<std::int64_t>(padded(oldLength));
    const std::uint32_t packetLength = PacketLayout::VarpartLength::get(m_rawPacket);
    if (packetLength + shift > PacketLayout::VarpartSize::get(m_rawPacket)) {
        return PI_BUFFER_FULL;
    }

    unsigned char* const data = bytesOf(part.getRawPart()) + PART_HEADER_SIZE;
    unsigned char* const next = data + padded(oldLength);
    unsigned char* const end = bytesOf(m_rawPacket) + PACKET_HEADER_SIZE + packetLength;
    const auto moveRest = [&] { std::memmove(next + shift, next, end - next); };
    const auto moveTail = [&] {
        const std::uint32_t tail = offset + static_cast<std::uint32_t>(change < 0 ? -change : 0);
        std::memmove(data + tail + change, data + tail, oldLength - tail);
    };
    if (shift > 0) {
        moveRest();
        moveTail();
    } else {
        moveTail();
        moveRest();
    }
    part.setLength(newLength);
    std::memset(data + newLength, 0, padded(newLength) - newLength);
    SetLength(static_cast<std::uint32_t>(getLength() + shift));
    return PI_OK;
}

PI_Retcode Segment::AddResultSetIDPart(const Identifier& id) {
    return addArgumentPart(PartKindEnum::RESULTSETID, id, sizeof id) ? PI_OK : refusal(PI_NOT_OK, PI_BUFFER_FULL);
}

PI_Retcode Segment::AddStatementIDPart(const Identifier& id) {
    return addArgumentPart(PartKindEnum::STATEMENTID, id, sizeof id) ? PI_OK : refusal(PI_NOT_OK, PI_BUFFER_FULL);
}

Part Segment::getFirstPart(bool otherByteOrder) const noexcept {
    return getNumberOfParts() != 0 ? partAt(SEGMENT_HEADER_SIZE, otherByteOrder) : Part();
}

Part Segment::GetNextPart(const Part& part, bool otherByteOrder) const noexcept {
    if (!part.isValid()) {
        return getFirstPart(otherByteOrder);
    }
    if (!isValid() || SegmentLayout::NumberOfParts::get(m_rawSegment, otherByteOrder) == 1 ||
        bytesOf(part.getRawPart()) < bytesOf(m_rawSegment)) {
        return {};
    }
    const std::uint64_t offset = bytesOf(part.getRawPart()) - bytesOf(m_rawSegment);
    const std::uint32_t length = PartLayout::BufferLength::get(part.getRawPart(), otherByteOrder);
    return partAt(offset + PART_HEADER_SIZE + padded(length), otherByteOrder);
}

Part Segment::FindPart(const PartKind& kind) const noexcept {
    Part part = getFirstPart();
    for (std::int32_t steps = getNumberOfParts(); part.isValid() && part.getPartKind() != kind; --steps) {
        part = steps > 0 ? GetNextPart(part) : Part();
    }
    return part;
}

Part Segment::partAt(std::uint64_t offset, bool otherByteOrder) const noexcept {
    const std::uint32_t segmentLength = SegmentLayout::Length::get(m_rawSegment, otherByteOrder);
    const std::uint64_t dataOffset = offset + PART_HEADER_SIZE;
    if (dataOffset > segmentLength) {
        return {};
    }
    auto* const raw = reinterpret_cast<RawPart*>(bytesOf(m_rawSegment) + offset);
    if (!m_mayHoldOpenPart && dataOffset + PartLayout::BufferLength::get(raw, otherByteOrder) > segmentLength) {
        return {};
    }
    return Part(raw);
}

void Segment::initHeader(SegmentKindEnum kind, std::uint32_t offset, std::int32_t number) noexcept {
    if (!isValid()) {
        return;
    }
    *m_rawSegment = {};
    SegmentLayout::Offset::set(m_rawSegment, offset);
    SegmentLayout::Number::set(m_rawSegment, static_cast<std::int16_t>(number));
    setSegmentKind(kind);
    ExtendLength(SEGMENT_HEADER_SIZE);
}

PI_Retcode Segment::refusal(PI_Retcode withoutBuffer, PI_Retcode withoutRoom) const noexcept {
    if (!isValid()) {
        return withoutBuffer;
    }
    return getNumberOfParts() == MAX_PARTS ? PI_TOO_MANY_PARTS : withoutRoom;
}

bool Segment::addArgumentPart(PartKindEnum kind, const void* argument, std::uint32_t length) {
    Part part = AddPart(kind, length);
    part.AddArgument(argument, length);
    ClosePart(part);
    return part.isValid();
}

bool Segment::addNumberPart(PartKindEnum kind, std::int32_t number) {
    unsigned char argument[sizeof number];
    storeLittleEndian(argument, number);
    return addArgumentPart(kind, argument, sizeof argument);
}

void RequestSegment::Init(MessageTypeEnum type, SQLModeEnum /*mode*/, bool /*flag*/, std::uint32_t offset,
                          std::int32_t number) noexcept {
    initHeader(SegmentKindEnum::CMD, offset, number);
    setMessageType(type);
}

void RequestSegment::addCommandOption(CommandOptionEnum option) noexcept {
    CommandOptions options = getCommandOptions();
    options.add(option);
    setCommandOptions(options);
}

Part RequestSegment::addTableParameterPart(std::int32_t number) noexcept {
    Part part = AddPart(PartKindEnum::TABLE_PARAMETER, sizeof number);
    part.AddInt4(number);
    return part;
}

PI_Retcode RequestSegment::addFetchSize(std::int32_t rows) {
    return addNumberPart(PartKindEnum::FETCHSIZE, rows) ? PI_OK : refusal(PI_NOT_OK, PI_NOT_OK);
}

PI_Retcode RequestSegment::addStreamResult(std::int32_t result) {
    return addNumberPart(PartKindEnum::OUTPUT_STREAM_RESULT, result) ? PI_OK : refusal(PI_NOT_OK, PI_NOT_OK);
}

PI_Retcode RequestSegment::addFetchOffset(std::int64_t offset) {
    FetchOptionsPart part(AddPart(PartKindEnum::FETCHOPTIONS));
    if (!part.isValid()) {
        return refusal(PI_NOT_OK, PI_NOT_OK);
    }
    const PI_Retcode result = part.addCountedOption(FetchOptionsEnum::FetchPosition, OptionValue::BigInt(offset));
    ClosePart(part);
    return result;
}

std::int32_t ReplySegment::FindParts(std::int32_t count, const PartKind* kinds, Part* parts) const noexcept {
    const PartKind* const kindsEnd = kinds + std::max(count, 0);
    std::fill_n(parts, count, Part());
    std::int32_t matches = 0;
    for (Part part = getFirstPart(); part.isValid(); part = GetNextPart(part)) {
        if (const PartKind* const kind = std::find(kinds, kindsEnd, part.getPartKind()); kind != kindsEnd) {
            parts[kind - kinds] = part;
            ++matches;
        }
    }
    return matches;
}

void ReplySegment::Init(std::uint32_t offset, std::int32_t number, bool flag) noexcept {
    initHeader(SegmentKindEnum::RETURN, offset, number);
    SegmentLayout::ReplyFlag::set(getRawSegment(), flag ? 1 : 0);
}

Part ReplySegment::addResultSetMetaDataPart(std::int32_t columns) noexcept {
    const std::int32_t entries = std::max(columns, 0);
    Part part = AddPart(PartKindEnum::RESULTSETMETADATA, sizeof(RawColumnEntry) * entries);
    part.setArgumentCount(entries);
    return part;
}

PI_Retcode ReplySegment::addRowsAffectedPart(std::int32_t rows) {
    return addNumberPart(PartKindEnum::ROWSAFFECTED, rows) ? PI_OK : refusal(PI_TOO_MANY_PARTS, PI_NOT_OK);
}

PI_Retcode ReplySegment::addTavecIStreamPart(std::int32_t id, const void* data, std::uint32_t length,
                                             std::int32_t arguments) {
    return addStreamPart(PartKindEnum::TAVEC_INPUT_STREAM, id, data, length, arguments);
}

PI_Retcode ReplySegment::addTavecOStreamPart(std::int32_t id, const void* data, std::uint32_t length) {
    return addStreamPart(PartKindEnum::TAVEC_OUTPUT_STREAM, id, data, length, 1);
}

PI_Retcode ReplySegment::addStreamPart(PartKindEnum kind, std::int32_t id, const void* data, std::uint32_t length,
                                       std::int32_t arguments) {
    Part part = AddPart(kind, sizeof id + length);
    if (!part.isValid()) {
        return refusal(PI_TOO_MANY_PARTS, PI_NOT_OK);
    }
    part.storeArgumentCount(arguments, arguments > INT16_MAX);
    part.AddInt4(id);
    part.AddData(data, length);
    ClosePart(part);
    return PI_OK;
}

PI_Retcode ReplySegment::addErrorPart(std::int32_t code, std::uint32_t position, std::uint32_t textLength,
                                      ErrorLevelEnum level, const char* sqlState, const void* text) {
    constexpr std::uint64_t ROOM_BESIDE_TEXT = 36;
    setSegmentKind(SegmentKindEnum::ERROR);
    ErrorPart part(getRemainingBytes() >= ROOM_BESIDE_TEXT + textLength
                       ? AddPart(PartKindEnum::ERROR, ErrorPart::getErrorSize(textLength))
                       : Part());
    if (!part.isValid()) {
        return refusal(PI_BUFFER_FULL, PI_BUFFER_FULL);
    }
    part.addError(code, position, textLength, level, sqlState, text);
    part.setLength(ErrorPart::ENTRY_HEADER_SIZE + textLength + 1);  // the entry's padding is the part's here
    ClosePart(part);
    return PI_OK;
}

}  // namespace Communication::Protocol
