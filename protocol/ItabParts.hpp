// The parts in which internal tables and the rows of streams travel. Writers return `PI_BUFFER_FULL`, and change
// nothing, when their bytes don't fit; readers return `PI_NOT_OK` for what doesn't lie in the used length.
#pragma once

#include <cstdint>

#include "protocol/Part.hpp"

namespace Corvane {
struct Corvane_ItabDescriptor;
struct Corvane_ShmDescriptor;
}  // namespace Corvane

namespace Communication::Protocol {

struct VersionId {
    friend bool operator==(const VersionId& left, const VersionId& right) = default;

    std::uint16_t major = 0;
    std::uint16_t minor = 0;
};

enum class TransportTypeEnum : std::int32_t { SharedMemory = 0, Socket = 1 };

/// Describes a table to the server.
///
///     offset  0  transport type (4)    16  `Corvane_ShmDescriptor` (40)
///             4  version (4)           56  `Corvane_ItabDescriptor` (48)
///             8  length of the rest    104  a `Corvane_FieldDescriptor` (16) for each field
class JxrRequestMetadata : public TypedPart {
public:
    static constexpr std::uint32_t PREAMBLE_SIZE = 16;

    using TypedPart::TypedPart;

    /// The bytes of the whole description of a table with so many fields.
    static constexpr std::uint32_t getDescriptionSize(std::uint16_t fieldCount) noexcept {
        return FIELDS_OFFSET + FIELD_SIZE * fieldCount;
    }

    /// Appends the preamble and the descriptors, these as they lie in memory.
    PI_Retcode writeDescription(TransportTypeEnum transport, VersionId version,
                                const Corvane::Corvane_ItabDescriptor& itab,
                                const Corvane::Corvane_ShmDescriptor& memory) noexcept;
    PI_Retcode writeItabDescription(const Corvane::Corvane_ItabDescriptor& itab,
                                    const Corvane::Corvane_ShmDescriptor& memory) noexcept {
        return writeDescription(TransportTypeEnum::Socket, {}, itab, memory);
    }

    PI_Retcode setPreamble(TransportTypeEnum transport, VersionId version, std::uint64_t metadataLength) noexcept;
    PI_Retcode appendSerializedMetadata(const void* bytes, std::uint64_t length) noexcept {
        return AddData(bytes, length);
    }

    PI_Retcode getTransportType(TransportTypeEnum& transport) const noexcept { return getData(&transport, 0, 4); }
    PI_Retcode getProtocolVersionId(VersionId& version) const noexcept { return getData(&version, 4, 4); }
    PI_Retcode getSerializedMetadataLength(std::uint64_t& length) const noexcept { return getData(&length, 8, 8); }
    PI_Retcode readSerializedMetadata(void* target, std::uint64_t length, std::uint32_t offset) const noexcept {
        return getData(target, std::uint64_t{PREAMBLE_SIZE} + offset, length);
    }
    /// Null unless the whole range lies in the used length.
    const unsigned char* getSerializedMetadataPtr(std::uint32_t offset, std::uint64_t length) const noexcept {
        const std::uint64_t start = std::uint64_t{PREAMBLE_SIZE} + offset;
        return holds(start, length) ? data() + start : nullptr;
    }

    /// Converts the description of a peer with the other byte order. `PI_NOT_OK` when it ends early; the whole records
    /// before that are converted.
    PI_Retcode byteswap() noexcept;

private:
    static constexpr std::uint32_t FIELDS_OFFSET = 104;
    static constexpr std::uint32_t FIELD_SIZE = 16;
};

/// Comes with each chunk of a result: a version (4), the length of the rest (8), and a byte that marks the last chunk.
class JxrReplyMetadata : public TypedPart {
public:
    static constexpr std::uint32_t PREAMBLE_SIZE = 12;

    using TypedPart::TypedPart;

    PI_Retcode setPreamble(VersionId version, std::uint64_t metadataLength) noexcept;
    PI_Retcode appendSerializedMetadata(const void* bytes, std::uint64_t length) noexcept {
        return AddData(bytes, length);
    }

    PI_Retcode getProtocolVersionId(VersionId& version) const noexcept { return getData(&version, 0, 4); }
    PI_Retcode getSerializedMetadataLength(std::uint64_t& length) const noexcept { return getData(&length, 4, 8); }
    PI_Retcode readSerializedMetadata(void* target, std::uint64_t length, std::uint32_t offset) const noexcept {
        return getData(target, std::uint64_t{PREAMBLE_SIZE} + offset, length);
    }

    /// As that of the request.
    PI_Retcode byteswap() noexcept;
};

/// A length (8), and so many bytes of a packed chunk.
class ChunkPartItab : public TypedPart {
public:
    static constexpr std::uint32_t LENGTH_SIZE = 8;

    using TypedPart::TypedPart;

    /// Reserves the length word and `chunkSize` bytes, for the caller to fill. When only the word fits, it stays.
    PI_Retcode initializeChunkDataBuffer(std::uint64_t chunkSize, unsigned char*& lengthWord,
                                         unsigned char*& chunk) noexcept;
    /// Appends the length word, and counts the bytes that the caller has put after its place.
    PI_Retcode setChunkDataLength(std::uint64_t length) noexcept;
    /// In a reply it is only a claim.
    std::uint64_t getChunkLength() const noexcept { return static_cast<std::uint64_t>(getInt8(0)); }
};

// Two records that are only ever copied whole.
struct ChunkMetadata {
    unsigned char bytes[72];
};
struct ItabShmData {
    unsigned char bytes[24];
};

class ChunkMetadataPartItab : public TypedPart {
public:
    using TypedPart::TypedPart;

    PI_Retcode setResultData(const ChunkMetadata& record) noexcept { return AddData(&record, sizeof record); }
    /// Null without room.
    unsigned char* reserveSpaceForResultData() noexcept {
        return hasRoom(sizeof(ChunkMetadata)) ? reserve(sizeof(ChunkMetadata)) : nullptr;
    }
    PI_Retcode getResultData(ChunkMetadata& record) const noexcept { return getData(&record, 0, sizeof record); }
};

class ItabShmPart : public TypedPart {
public:
    using TypedPart::TypedPart;

    PI_Retcode setShmData(const ItabShmData& record) noexcept { return AddData(&record, sizeof record); }
    PI_Retcode getShmData(ItabShmData& record) const noexcept { return getData(&record, 0, sizeof record); }
};

/// Rows of a stream, as the application and the server lay them out. The argument count is their number.
class StreamDataPart : public TypedPart {
public:
    /// A row count that makes the other side start the stream anew.
    static constexpr std::int32_t RESET = -2;

    using TypedPart::TypedPart;

    /// Not for a null view.
    unsigned char* rows() const noexcept { return data(); }
};

}  // namespace Communication::Protocol
