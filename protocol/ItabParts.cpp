#include "protocol/ItabParts.hpp"

#include <algorithm>
#include <initializer_list>

#include "include/Corvane.h"

namespace Communication::Protocol {
namespace {

using Corvane::Corvane_FieldDescriptor;
using Corvane::Corvane_ItabDescriptor;
using Corvane::Corvane_ShmDescriptor;

struct Number {
    std::uint32_t offset;
    std::uint32_t size;
};

/// Reverses the numbers of the record at `start`. Returns false when the used length ends in it.
bool reverseRecord(const Part& part, std::uint32_t start, std::uint32_t size, std::initializer_list<Number> numbers) {
    if (!part.holds(start, size)) {
        return false;
    }
    unsigned char* const record = bytesOf(part.getRawPart()) + PART_HEADER_SIZE + start;
    for (const Number& number : numbers) {
        std::reverse(record + number.offset, record + number.offset + number.size);
    }
    return true;
}

}  // namespace

PI_Retcode JxrRequestMetadata::writeDescription(TransportTypeEnum transport, VersionId version,
                                                const Corvane_ItabDescriptor& itab,
                                                const Corvane_ShmDescriptor& memory) noexcept {
    static_assert(PREAMBLE_SIZE + sizeof memory + sizeof itab == FIELDS_OFFSET);
    static_assert(sizeof(Corvane_FieldDescriptor) == FIELD_SIZE);
    const std::uint32_t size = getDescriptionSize(itab.fcnt);
    if (!hasRoom(size)) {
        return PI_BUFFER_FULL;
    }
    setPreamble(transport, version, size - PREAMBLE_SIZE);
    appendSerializedMetadata(&memory, sizeof memory);
    appendSerializedMetadata(&itab, sizeof itab);
    return appendSerializedMetadata(itab.flist, size - FIELDS_OFFSET);
}

PI_Retcode JxrRequestMetadata::setPreamble(TransportTypeEnum transport, VersionId version,
                                           std::uint64_t metadataLength) noexcept {
    if (!hasRoom(PREAMBLE_SIZE)) {
        return PI_BUFFER_FULL;
    }
    AddInt4(static_cast<std::int32_t>(transport));
    AddData(&version, sizeof version);
    return AddInt8(static_cast<std::int64_t>(metadataLength));
}

PI_Retcode JxrRequestMetadata::byteswap() noexcept {
    constexpr std::uint32_t FIELD_COUNT_OFFSET = 96;
    bool isWhole = reverseRecord(*this, 0, 4, {{0, 4}}) && reverseRecord(*this, 4, 4, {{0, 2}, {2, 2}}) &&
                   reverseRecord(*this, 8, 8, {{0, 8}}) &&
                   reverseRecord(*this, 16, 40, {{0, 4}, {16, 8}, {24, 8}, {32, 4}}) &&
                   reverseRecord(*this, 56, 48, {{0, 4}, {4, 4}, {8, 8}, {16, 8}, {24, 8}, {40, 2}});
    const auto fieldCount = static_cast<std::uint16_t>(getInt2(FIELD_COUNT_OFFSET));
    for (std::uint16_t field = 0; isWhole && field < fieldCount; ++field) {
        isWhole = reverseRecord(*this, getDescriptionSize(field), FIELD_SIZE, {{2, 2}, {4, 4}, {8, 4}, {12, 4}});
    }
    return isWhole ? PI_OK : PI_NOT_OK;
}

PI_Retcode JxrReplyMetadata::setPreamble(VersionId version, std::uint64_t metadataLength) noexcept {
    if (!hasRoom(PREAMBLE_SIZE)) {
        return PI_BUFFER_FULL;
    }
    AddData(&version, sizeof version);
    return AddInt8(static_cast<std::int64_t>(metadataLength));
}

PI_Retcode JxrReplyMetadata::byteswap() noexcept {
    return reverseRecord(*this, 0, 4, {{0, 2}, {2, 2}}) && reverseRecord(*this, 4, 8, {{0, 8}}) ? PI_OK : PI_NOT_OK;
}

PI_Retcode ChunkPartItab::initializeChunkDataBuffer(std::uint64_t chunkSize, unsigned char*& lengthWord,
                                                    unsigned char*& chunk) noexcept {
    lengthWord = getWriteData();
    if (ExtendLength(LENGTH_SIZE) != PI_OK) {
        return PI_BUFFER_FULL;
    }
    chunk = getWriteData();
    return ExtendLength(chunkSize);
}

PI_Retcode ChunkPartItab::setChunkDataLength(std::uint64_t length) noexcept {
    if (!hasRoom(LENGTH_SIZE, length)) {
        return PI_BUFFER_FULL;
    }
    AddInt8(static_cast<std::int64_t>(length));
    return ExtendLength(length);
}

}  // namespace Communication::Protocol
