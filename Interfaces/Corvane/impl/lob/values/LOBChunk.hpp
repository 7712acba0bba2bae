#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "zemt/memory.hpp"

namespace Corvane::Conversion {

/// The client's copy of a piece of a large object, and the way from a position to its byte.
///
/// Positions count from 1, either bytes or characters. A character is one sequence of CESU-8, known by its first byte,
/// so a surrogate pair has two positions. The count ends before a sequence that is cut off or has no first byte.
class LOBChunk {
public:
    using Bytes = std::span<const unsigned char>;

    LOBChunk(zemtc::allocator& allocator, bool countsBytes) noexcept
        : m_allocator(allocator), m_countsBytes(countsBytes) {}
    /// Throws `zemtc::bad_alloc`.
    LOBChunk(const LOBChunk& source, zemtc::allocator& allocator);

    /// Copies the piece that begins at `position`. Allocates only for more bytes than it has held since `clear`.
    /// Throws `zemtc::bad_alloc`, and is empty then.
    void set(std::int64_t position, Bytes bytes);
    /// Frees the copy.
    void clear() noexcept;

    bool countsBytes() const noexcept { return m_countsBytes; }
    bool isEmpty() const noexcept { return m_position == 0; }
    /// 0 when it is empty.
    std::int64_t position() const noexcept { return m_position; }
    std::int64_t positionCount() const noexcept { return static_cast<std::int64_t>(m_end.positions); }
    /// Right after the last position, and so perhaps above the highest that a value can have.
    std::uint64_t end() const noexcept { return static_cast<std::uint64_t>(m_position) + m_end.positions; }
    std::size_t byteCount() const noexcept { return m_size; }
    /// Whether bytes lie after the last position.
    bool hasUncountedBytes() const noexcept { return m_end.bytes != m_size; }

    /// Whether `position` is one of the chunk's, or the one right after them.
    bool reaches(std::int64_t position) const noexcept {
        return !isEmpty() && position >= m_position && position - m_position <= positionCount();
    }
    /// Whether no position of a value of this length lies after the chunk.
    bool holdsEndOf(std::int64_t length) const noexcept {
        return length < m_position || length - m_position < positionCount();
    }

    /// Returns the counted bytes from a position that it `reaches`. Ascending positions cost one pass in all.
    Bytes bytesFrom(std::int64_t position) noexcept;
    /// Returns the positions in the first `count` of the bytes that `bytesFrom` has just returned.
    std::int64_t consume(std::size_t count) noexcept;

private:
    /// A distance from the start of the chunk.
    struct Place {
        std::size_t positions = 0;
        std::size_t bytes = 0;
    };

    /// Goes on over whole characters, as far as both numbers of `limit` allow.
    Place walk(Place from, Place limit) const noexcept;

    zemtc::allocator& m_allocator;
    bool m_countsBytes;
    zemtc::auto_ptr<unsigned char> m_data;
    std::size_t m_capacity = 0;
    std::size_t m_size = 0;
    std::int64_t m_position = 0;
    Place m_end;     ///< After the last whole character.
    Place m_cursor;  ///< Where the last read has ended.
};

}  // namespace Corvane::Conversion
