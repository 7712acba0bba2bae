// What the two codecs of internal tables share. In both, runs alternate with groups of units that are copied as they
// are:
//
//     raw group = any number of (255, 254 units), then a count of 0 to 254 and so many units
#pragma once

#include <cstddef>
#include <cstring>

namespace Corvane::RawGroups {

inline constexpr std::size_t MAX_UNITS = 254;
inline constexpr unsigned char CONTINUED = 255;

/// Writes one raw group. Its count byte is written last, so that a group that is dropped touches nothing.
template <std::size_t UnitSize>
class Writer {
public:
    explicit Writer(unsigned char* target) noexcept : m_countByte(target) {}

    void add(const unsigned char* unit) noexcept {
        if (m_count == MAX_UNITS) [[unlikely]] {
            *m_countByte = CONTINUED;
            m_countByte += 1 + MAX_UNITS * UnitSize;
            m_count = 0;
        }
        std::memcpy(m_countByte + 1 + m_count * UnitSize, unit, UnitSize);
        ++m_count;
    }

    // Both return the place after the group.
    unsigned char* close() noexcept {
        *m_countByte = static_cast<unsigned char>(m_count);
        return m_countByte + 1 + m_count * UnitSize;
    }
    unsigned char* closeUnlessEmpty() noexcept { return m_count != 0 ? close() : m_countByte; }

private:
    unsigned char* m_countByte;
    std::size_t m_count = 0;
};

/// A codec's texts for a piece that ends after the source, and for one that doesn't fit the target.
struct Exhaustion {
    const char* source;
    const char* target;
};

/// Where a decompressor is in its source and its target. An operation that can fail returns the text of its error,
/// and has then written nothing; null is success.
class Cursor {
public:
    Cursor(const void* source, std::size_t sourceLength, void* target, std::size_t capacity) noexcept
        : m_source(static_cast<const unsigned char*>(source)),
          m_sourceEnd(m_source + sourceLength),
          m_targetStart(static_cast<unsigned char*>(target)),
          m_target(m_targetStart),
          m_targetEnd(m_targetStart + capacity) {}

    std::size_t sourceLeft() const noexcept { return static_cast<std::size_t>(m_sourceEnd - m_source); }
    std::size_t targetLeft() const noexcept { return static_cast<std::size_t>(m_targetEnd - m_target); }
    std::size_t written() const noexcept { return static_cast<std::size_t>(m_target - m_targetStart); }

    /// Lets the source go on for `length` more bytes.
    void extendSource(std::size_t length) noexcept { m_sourceEnd += length; }

    const char* check(std::size_t sourceBytes, std::size_t targetBytes, const Exhaustion& errors) const noexcept {
        return sourceBytes > sourceLeft() ? errors.source : targetBytes > targetLeft() ? errors.target : nullptr;
    }

    // These step over bytes that are known to be there, and return their place.
    const unsigned char* take(std::size_t length) noexcept { return (m_source += length) - length; }
    unsigned char* put(std::size_t length) noexcept { return (m_target += length) - length; }

    const char* copy(std::size_t length, const Exhaustion& errors) noexcept {
        const char* const error = check(length, length, errors);
        if (error == nullptr) {
            std::memcpy(put(length), take(length), length);
        }
        return error;
    }

    /// The count byte is known to be there. Bytes of the target after the group may change.
    template <std::size_t UnitSize>
    const char* copyGroup(const Exhaustion& ofContinued, const Exhaustion& ofLast) noexcept {
        constexpr std::size_t CONTINUED_SIZE = MAX_UNITS * UnitSize;
        std::size_t count = *take(1);
        for (; count == CONTINUED; count = *take(1)) {
            if (const char* const error = check(CONTINUED_SIZE + 1, CONTINUED_SIZE, ofContinued)) {
                return error;
            }
            std::memcpy(put(CONTINUED_SIZE), take(CONTINUED_SIZE), CONTINUED_SIZE);
        }
        const std::size_t length = count * UnitSize;
        if (length <= BLOCK_SIZE && sourceLeft() >= BLOCK_SIZE && targetLeft() >= BLOCK_SIZE) [[likely]] {
            std::memcpy(put(length), take(length), BLOCK_SIZE);
            return nullptr;
        }
        return copy(length, ofLast);
    }

    /// Where there is room, a short piece is written as a block of this size: no branch then depends on its length.
    static constexpr std::size_t BLOCK_SIZE = 64;

private:
    const unsigned char* m_source;
    const unsigned char* m_sourceEnd;
    unsigned char* m_targetStart;
    unsigned char* m_target;
    unsigned char* m_targetEnd;
};

}  // namespace Corvane::RawGroups
