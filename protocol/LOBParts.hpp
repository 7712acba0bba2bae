// The parts by which large objects are read, searched and written. The server names each by a locator of 8 bytes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "protocol/EntryListPart.hpp"

namespace Communication::Protocol {

///     entry = locator (8), offset from 1 (8), length (4), zero (4)
class ReadLOBRequestPart : public EntryListPart<24> {
public:
    using EntryListPart::EntryListPart;

    /// `PI_NOT_OK` for a null view, `PI_BUFFER_FULL` without room.
    PI_Retcode addLOBRequest(const Identifier& locator, std::int64_t offset, std::uint32_t length) noexcept;

    // Of the first entry; the results are those of `getEntry`.
    PI_Retcode getLocatorID(Identifier& locator) const noexcept;
    PI_Retcode getReadOffset(std::int64_t& offset) const noexcept;
    PI_Retcode getChunkReadLength(std::uint32_t& length) const noexcept;
};

/// The base of the two parts whose entries are a header and a chunk of data. The header begins with the locator and
/// the options, and has the chunk's length at `LengthAt`. The view has a current entry, at first the first one.
template <std::uint32_t HeaderSize, std::uint32_t LengthAt>
class LOBChunkListPart : public TypedPart {
public:
    static constexpr std::uint32_t HEADER_SIZE = HeaderSize;

    using TypedPart::TypedPart;

    PI_Retcode getLocatorID(Identifier& locator) const noexcept { return getData(locator, m_offset, sizeof locator); }
    LOBOptions getOptions() const noexcept { return LOBOptions(getInt1(entryOffset() + OPTIONS_AT)); }
    /// Returns nothing unless the entry lies wholly in the part.
    std::optional<std::span<const unsigned char>> getChunk() const noexcept {
        if (!holds(m_offset, std::uint64_t{HeaderSize} + chunkLength())) {
            return std::nullopt;
        }
        return std::span(getReadData(m_offset + HeaderSize), chunkLength());
    }
    /// `PI_NO_DATA_FOUND` when the part counts no further entry.
    PI_Retcode nextLOB() noexcept {
        if (m_index + 1 >= getArgumentCount()) {
            return PI_NO_DATA_FOUND;
        }
        ++m_index;
        m_offset += std::uint64_t{HeaderSize} + chunkLength();
        return PI_OK;
    }

    /// Where the chunk of a new entry goes, before the entry is added. Empty when there is no room for a byte of it.
    std::span<unsigned char> roomForChunk() const noexcept {
        return hasRoom(HeaderSize + 1) ? std::span(getWriteData() + HeaderSize, freeBytes() - HeaderSize)
                                       : std::span<unsigned char>();
    }

protected:
    std::int64_t entryOffset() const noexcept { return static_cast<std::int64_t>(m_offset); }

    /// Counts an entry whose chunk is in its place, and returns its header; null without room.
    unsigned char* addHeader(const Identifier& locator, LOBOptions options, std::uint32_t length) noexcept {
        if (!hasRoom(HeaderSize, length)) {
            return nullptr;
        }
        unsigned char* const header = addArgument(HeaderSize + length);
        std::memset(header, 0, HeaderSize);
        std::memcpy(header, locator, sizeof locator);
        header[OPTIONS_AT] = options.bits();
        storeLittleEndian(header + LengthAt, length);
        return header;
    }

private:
    static constexpr std::uint32_t OPTIONS_AT = 8;

    std::uint32_t chunkLength() const noexcept { return static_cast<std::uint32_t>(getInt4(entryOffset() + LengthAt)); }

    std::int32_t m_index = 0;
    std::uint64_t m_offset = 0;
};

///     entry = locator (8), options (1), length (4), zero (3), chunk
class ReadLOBReplyPart : public LOBChunkListPart<16, 9> {
public:
    using LOBChunkListPart::LOBChunkListPart;

    /// Adds the entry for `length` bytes in `roomForChunk`. `PI_BUFFER_FULL` when they aren't there.
    PI_Retcode addLOBDescriptor(const Identifier& locator, LOBOptions options, std::uint32_t length) noexcept {
        return addHeader(locator, options, length) != nullptr ? PI_OK : PI_BUFFER_FULL;
    }
};

///     entry = locator (8), options (1), offset (8), length (4), chunk
class WriteLOBRequestPart : public LOBChunkListPart<21, 17> {
public:
    /// The offset of a chunk that goes to the end of its value.
    static constexpr std::int64_t APPEND = -1;

    using LOBChunkListPart::LOBChunkListPart;

    /// Adds the entry that appends `length` bytes in `roomForChunk`. `PI_BUFFER_FULL` when they aren't there.
    PI_Retcode addLOBChunk(const Identifier& locator, LOBOptions options, std::uint32_t length) noexcept;
    std::int64_t getWriteOffset() const noexcept { return getInt8(entryOffset() + OFFSET_AT); }

private:
    static constexpr std::uint32_t OFFSET_AT = 9;
};

/// The locators of the values whose last data is still to come.
class WriteLOBReplyPart : public EntryListPart<sizeof(Identifier)> {
public:
    using EntryListPart::EntryListPart;

    PI_Retcode addLOBDescriptor(const Identifier& locator) noexcept {
        return isValid() ? addEntry(locator) : PI_NOT_OK;
    }
    PI_Retcode getLocatorID(Identifier& locator) const noexcept { return getEntry(locator); }
    PI_Retcode nextLOB() noexcept { return next(); }
};

///     request = locator (8), offset from 0 (8), length of the pattern (4), pattern and zeros (256), zero (4)
class FindLOBRequestPart : public TypedPart {
public:
    static constexpr std::uint32_t MAX_PATTERN_LENGTH = 256;

    using TypedPart::TypedPart;

    /// Leaves the argument count alone. `PI_NOT_OK` for a pattern that is too long, `PI_BUFFER_FULL` without room.
    PI_Retcode addRequest(const Identifier& locator, std::int64_t offset,
                          std::span<const unsigned char> pattern) noexcept;

    PI_Retcode getLocatorID(Identifier& locator) const noexcept { return getData(locator, 0, sizeof locator); }
    std::int64_t getFindOffset() const noexcept { return getInt8(OFFSET_AT); }
    std::uint32_t getPatternLength() const noexcept { return static_cast<std::uint32_t>(getInt4(LENGTH_AT)); }
    PI_Retcode getPattern(unsigned char (&pattern)[MAX_PATTERN_LENGTH]) const noexcept {
        return getData(pattern, PATTERN_AT, sizeof pattern);
    }

private:
    static constexpr std::uint32_t OFFSET_AT = 8;
    static constexpr std::uint32_t LENGTH_AT = 16;
    static constexpr std::uint32_t PATTERN_AT = 20;
    static constexpr std::uint32_t REQUEST_SIZE = 280;
};

/// Where the pattern was found, from 0; negative when it wasn't.
class FindLOBReplyPart : public EntryListPart<sizeof(std::int64_t)> {
public:
    using EntryListPart::EntryListPart;

    PI_Retcode addOffset(std::int64_t offset) noexcept;
    /// Returns the first one, whatever the part counts; nothing when it is too short.
    std::optional<std::int64_t> getOffset() const noexcept {
        return holds(0, sizeof(std::int64_t)) ? std::optional(getInt8(0)) : std::nullopt;
    }
};

}  // namespace Communication::Protocol
