// The view of one part of a segment: its header, and the primitives that write and read its data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "protocol/Layout.hpp"

namespace Communication::Protocol {

/// The first byte of a variable-length field: its length up to `MAX_SHORT`, or one of the markers.
struct LengthIndicator {
    static constexpr std::uint8_t MAX_SHORT = 245;
    static constexpr std::uint8_t TWO_BYTES = 246;   ///< An unsigned 16-bit length follows.
    static constexpr std::uint8_t FOUR_BYTES = 247;  ///< A signed 32-bit length follows.
    static constexpr std::uint8_t NULL_VALUE = 255;

    /// The bytes that announce `length`: 1, 3 or 5.
    static constexpr std::uint32_t sizeFor(std::uint64_t length) noexcept {
        return length <= MAX_SHORT ? 1 : length <= 0xFFFF ? 3 : 5;
    }

    /// Writes `length` in the form that takes `size` bytes.
    static void write(unsigned char* target, std::uint32_t size, std::uint32_t length) noexcept {
        if (size == 1) {
            *target = static_cast<std::uint8_t>(length);
        } else if (size == 3) {
            *target = TWO_BYTES;
            storeLittleEndian(target + 1, static_cast<std::uint16_t>(length));
        } else {
            *target = FOUR_BYTES;
            storeLittleEndian(target + 1, length);
        }
    }
};

/// The id of a statement or a result set on the server: opaque bytes.
using Identifier = unsigned char[8];

/// The length that readers report for a NULL field.
inline constexpr std::uint32_t NULL_LENGTH = 0xFFFFFFFF;

/// Points into a buffer that somebody else owns. Every operation accepts a null view: it has no data and no room. No
/// reader looks beyond the used length, and a writer that fails changes nothing.
///
/// A typed view is made from the part that a segment hands out: `ParametersPart part(segment.addParametersPart())`.
class Part {
public:
    Part() noexcept = default;
    explicit Part(RawPart* raw) noexcept : m_rawPart(raw) {}
    Part(const Part&) noexcept = default;
    Part& operator=(const Part&) noexcept = default;
    virtual ~Part() = default;

    /// Called when the segment closes the part, for views that have something left to write.
    virtual void close() {}

    bool isValid() const noexcept { return m_rawPart != nullptr; }
    RawPart* getRawPart() const noexcept { return m_rawPart; }
    /// Follows the part into a buffer that has moved; a typed view keeps its state.
    void setRawPart(RawPart* raw) noexcept { m_rawPart = raw; }

    // The header.

    /// Writes the header of an empty part.
    void Init(PartKindEnum kind, std::uint32_t /*unused*/, std::uint32_t spaceIncludingHeader) noexcept;

    PartKindEnum getPartKind() const noexcept { return PartLayout::Kind::get(m_rawPart); }

    PartAttributes getAttributes() const noexcept { return PartLayout::Attributes::get(m_rawPart); }
    bool hasAttribute(PartAttributesEnum attribute) const noexcept { return getAttributes().contains(attribute); }
    /// Adds one attribute to those that are set.
    void setAttributes(PartAttributesEnum attribute) noexcept;

    /// The number of rows, options or entries, from whichever field holds it. In a reply it is only a claim.
    std::int32_t getArgumentCount() const noexcept {
        const std::int16_t count = PartLayout::ArgumentCount::get(m_rawPart);
        return count == -1 ? PartLayout::BigArgumentCount::get(m_rawPart) : count;
    }
    /// Puts the count into the 16-bit field, or with `big` into the 32-bit one.
    void storeArgumentCount(std::int32_t count, bool big) noexcept {
        PartLayout::ArgumentCount::set(m_rawPart, static_cast<std::int16_t>(big ? -1 : count));
        PartLayout::BigArgumentCount::set(m_rawPart, big ? count : 0);
    }
    /// Stores a count of rows or lines. From 32767 on it goes into the 32-bit field.
    void setArgumentCount(std::int32_t count) noexcept { storeArgumentCount(count, count >= INT16_MAX); }
    /// Counts one more argument. Unlike `setArgumentCount`, it takes the 32-bit field only from 32768 on.
    void incrementArgumentCount() noexcept {
        const std::int16_t count = PartLayout::ArgumentCount::get(m_rawPart);
        storeArgumentCount(getArgumentCount() + 1, count == -1 || count == INT16_MAX);
    }

    /// The used length: bytes of data in use.
    std::uint32_t getBufferLength() const noexcept { return PartLayout::BufferLength::get(m_rawPart); }
    std::uint32_t getBufferSize() const noexcept { return PartLayout::BufferSize::get(m_rawPart); }
    /// The room after the used length.
    std::uint32_t freeBytes() const noexcept {
        const std::uint32_t size = getBufferSize();
        const std::uint32_t length = getBufferLength();
        return size > length ? size - length : 0;
    }
    /// Whether `head` and `length` more bytes fit. Right for any length, since nothing is added.
    bool hasRoom(std::uint64_t head, std::uint64_t length = 0) const noexcept {
        const std::uint32_t room = freeBytes();
        return isValid() && head <= room && length <= room - head;
    }

    /// Sets the used length, unchecked.
    void setLength(std::uint32_t length) noexcept { PartLayout::BufferLength::set(m_rawPart, length); }
    /// Adds `length` to the used length; only what exceeds `alreadyCounted` must fit.
    PI_Retcode ExtendLength(std::uint64_t length, std::int64_t alreadyCounted = 0) noexcept {
        if (!hasRoom(length - static_cast<std::uint64_t>(alreadyCounted))) {
            return PI_BUFFER_FULL;
        }
        setLength(getBufferLength() + static_cast<std::uint32_t>(length));
        return PI_OK;
    }
    /// Takes `length` off the used length, down to 0.
    PI_Retcode ShrinkLength(std::uint32_t length) noexcept;
    /// Drops data and arguments. An open part that is given up must be cleared before the next one is added: a walk
    /// would step over the length that it still has.
    void clear() noexcept;

    // Writing. `PI_BUFFER_FULL` when the value doesn't fit.

    PI_Retcode AddInt1(std::uint8_t value) noexcept { return append(value); }
    PI_Retcode AddInt2(std::int16_t value) noexcept { return append(value); }
    PI_Retcode AddInt4(std::int32_t value) noexcept { return append(value); }
    PI_Retcode AddInt8(std::int64_t value) noexcept { return append(value); }
    PI_Retcode AddDouble(double value) noexcept { return append(value); }
    PI_Retcode AddData(const void* source, std::uint64_t length) noexcept {
        if (!hasRoom(length)) {
            return PI_BUFFER_FULL;
        }
        copyBytes(reserve(length), source, length);
        return PI_OK;
    }

    /// Appends the bytes and counts them as one argument. A null `source` counts one without bytes.
    PI_Retcode AddArgument(const void* source, std::uint64_t length) noexcept;
    /// Counts one argument and returns the place for its `length` bytes. The caller has made sure of the room.
    unsigned char* addArgument(std::uint32_t length) noexcept;

    /// Writes the length indicator and returns the place for the field's data, which the used length already
    /// includes; null when the two don't fit.
    unsigned char* AddVariableField(std::uint64_t length, bool isNull) noexcept;
    /// Appends a whole variable-length field; `PI_NOT_OK` when it doesn't fit.
    PI_Retcode AddVariableFieldData(const void* data, std::uint64_t length) noexcept;
    /// The bytes of such a field with its indicator. With `longLengths` the two-byte form ends at 32767.
    static constexpr std::uint64_t getVariableFieldDataSize(std::uint64_t length, bool isNull,
                                                            bool longLengths) noexcept {
        return isNull ? 1 : length + (longLengths && length > INT16_MAX ? 5 : LengthIndicator::sizeFor(length));
    }

    /// The place after the used length; null for a null view.
    unsigned char* getWriteData() const noexcept { return isValid() ? data() + getBufferLength() : nullptr; }

    // Reading. Offsets count from the start of the data.

    /// Whether `length` bytes at `offset` lie wholly in the used length.
    bool holds(std::uint64_t offset, std::uint64_t length) const noexcept {
        const std::uint32_t used = getBufferLength();
        return isValid() && offset <= used && length <= used - offset;
    }

    // 0 for a value that doesn't lie wholly in the used length.
    std::uint8_t getInt1(std::int64_t offset) const noexcept { return read<std::uint8_t>(offset); }
    std::int16_t getInt2(std::int64_t offset) const noexcept { return read<std::int16_t>(offset); }
    std::int32_t getInt4(std::int64_t offset) const noexcept { return read<std::int32_t>(offset); }
    std::int64_t getInt8(std::int64_t offset) const noexcept { return read<std::int64_t>(offset); }
    double getDouble(std::int64_t offset) const noexcept { return read<double>(offset); }

    /// Copies bytes out; `PI_NOT_OK` unless they start and end in the used length.
    PI_Retcode getData(void* target, std::uint64_t offset, std::uint64_t length) const noexcept;

    /// The address of the byte at `offset`; null when that is above the used length.
    const unsigned char* getReadData(std::uint64_t offset = 0) const noexcept {
        return holds(offset, 0) ? data() + offset : nullptr;
    }

    /// The data of the variable-length field at `cursor`, which moves past it. Null with `NULL_LENGTH` for a NULL
    /// field; null with length 0, and the cursor unmoved, when there is no whole field.
    const unsigned char* getNextVariableLengthString(std::uint32_t& cursor, std::uint32_t& length) const noexcept {
        const std::uint8_t indicator = getInt1(cursor);
        std::uint64_t start = std::uint64_t{cursor} + 1;
        std::uint32_t size = indicator;
        if (indicator > LengthIndicator::MAX_SHORT) [[unlikely]] {
            if (indicator == LengthIndicator::NULL_VALUE) {
                ++cursor;
                length = NULL_LENGTH;
                return nullptr;
            }
            if (indicator == LengthIndicator::TWO_BYTES) {
                size = read<std::uint16_t>(start);
                start += 2;
            } else {
                size = indicator == LengthIndicator::FOUR_BYTES ? read<std::uint32_t>(start) : NULL_LENGTH;
                start += 4;
            }
        }
        if (!holds(start, size)) {
            length = 0;
            return nullptr;
        }
        cursor = static_cast<std::uint32_t>(start + size);
        length = size;
        return data() + start;
    }

    /// The address at offset 2 * `index`; null when the byte before it is the NULL indicator.
    const unsigned char* GetParameterData(std::int32_t index) const noexcept;

protected:
    /// Not for a null view.
    unsigned char* data() const noexcept { return bytesOf(m_rawPart) + PART_HEADER_SIZE; }

    /// Adds bytes for which there is room to the used length and returns their place.
    unsigned char* reserve(std::uint64_t length) noexcept {
        const std::uint32_t used = getBufferLength();
        setLength(used + static_cast<std::uint32_t>(length));
        return data() + used;
    }

    /// `memcpy` for which an empty source may be null.
    static void copyBytes(void* target, const void* source, std::size_t length) noexcept {
        if (length != 0) {
            std::memcpy(target, source, length);
        }
    }

private:
    template <class Value>
    PI_Retcode append(Value value) noexcept {
        if (!hasRoom(sizeof value)) {
            return PI_BUFFER_FULL;
        }
        storeLittleEndian(reserve(sizeof value), value);
        return PI_OK;
    }

    /// A negative offset arrives as a huge one.
    template <class Value>
    Value read(std::uint64_t offset) const noexcept {
        return holds(offset, sizeof(Value)) ? loadLittleEndian<Value>(data() + offset) : Value{};
    }

    RawPart* m_rawPart = nullptr;
};

/// The base of the typed views, which inherit its constructors.
class TypedPart : public Part {
public:
    TypedPart() noexcept = default;
    explicit TypedPart(const Part& part) noexcept : Part(part) {}
};

}  // namespace Communication::Protocol
