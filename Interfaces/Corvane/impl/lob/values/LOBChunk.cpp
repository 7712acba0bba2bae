#include "Interfaces/Corvane/impl/lob/values/LOBChunk.hpp"

#include <algorithm>
#include <bit>

#include "Interfaces/Corvane/Conversion/HostText.hpp"

namespace Corvane::Conversion {
namespace {

constexpr std::size_t BLOCK = 128;
constexpr std::size_t LOOK_AHEAD = 2;

constexpr bool isContinuation(unsigned char byte) noexcept {
    return (byte & 0xC0) == 0x80;
}

/// Returns 0 for a continuation byte.
constexpr std::size_t sequenceLength(unsigned char first) noexcept {
    const int ones = std::countl_one(first);
    return ones < 2 ? 1 - ones : std::min(ones, 6);
}

/// Returns the characters that begin in a block, or 0 unless all are well-formed and have at most three bytes. Reads
/// `LOOK_AHEAD` bytes more. It has no branch, so that the compiler does it with vectors.
std::size_t countInRegularBlock(const unsigned char* block) noexcept {
    auto irregular =
        static_cast<unsigned char>(isContinuation(block[0]) || isContinuation(block[1]) != (block[0] >= 0xC0));
    unsigned char continuations = 0;
    for (std::size_t at = 0; at < BLOCK; ++at) {
        const auto isDue =
            static_cast<unsigned char>(static_cast<int>(block[at] >= 0xE0) | static_cast<int>(block[at + 1] >= 0xC0));
        irregular |= static_cast<unsigned char>(isDue ^ static_cast<int>(isContinuation(block[at + 2])));
        irregular |= static_cast<unsigned char>(block[at] >= 0xF0);
        continuations += static_cast<unsigned char>(isContinuation(block[at]));
    }
    return irregular == 0 ? BLOCK - continuations : 0;
}

}  // namespace

LOBChunk::LOBChunk(const LOBChunk& source, zemtc::allocator& allocator) : LOBChunk(allocator, source.m_countsBytes) {
    if (!source.isEmpty()) {
        set(source.m_position, {source.m_data.get(), source.m_size});
    }
}

void LOBChunk::set(std::int64_t position, Bytes bytes) {
    if (bytes.size() > m_capacity) {
        clear();
        m_data = zemtc::make_buffer<unsigned char>(m_allocator, bytes.size());
        m_capacity = bytes.size();
    }
    std::copy(bytes.begin(), bytes.end(), m_data.get());
    m_size = bytes.size();
    m_position = position;
    m_cursor = {};
    m_end = m_countsBytes || isSevenBit(m_data.get(), m_size) ? Place{m_size, m_size} : walk({}, {m_size, m_size});
}

void LOBChunk::clear() noexcept {
    m_data.reset();
    m_capacity = m_size = 0;
    m_position = 0;
    m_end = m_cursor = {};
}

LOBChunk::Bytes LOBChunk::bytesFrom(std::int64_t position) noexcept {
    const auto index = static_cast<std::size_t>(position - m_position);
    if (m_end.positions == m_end.bytes) {
        m_cursor = {index, index};
    } else {
        m_cursor = walk(index >= m_cursor.positions ? m_cursor : Place{}, {index, m_end.bytes});
    }
    return {m_data.get() + m_cursor.bytes, m_end.bytes - m_cursor.bytes};
}

std::int64_t LOBChunk::consume(std::size_t count) noexcept {
    const Place start = m_cursor;
    const std::size_t end = start.bytes + count;
    if (m_end.positions == m_end.bytes) {
        m_cursor = {end, end};
    } else {
        m_cursor = end == m_end.bytes ? m_end : walk(start, {m_end.positions, end});
    }
    return static_cast<std::int64_t>(m_cursor.positions - start.positions);
}

LOBChunk::Place LOBChunk::walk(Place from, Place limit) const noexcept {
    const unsigned char* const text = m_data.get();
    Place at = from;
    while (limit.positions - at.positions >= BLOCK && limit.bytes - at.bytes >= BLOCK + LOOK_AHEAD) {
        const std::size_t count = countInRegularBlock(text + at.bytes);
        if (count == 0) {
            break;
        }
        at.positions += count;
        at.bytes += BLOCK;
        if (isContinuation(text[at.bytes])) {
            at.bytes += isContinuation(text[at.bytes + 1]) ? 2 : 1;
        }
    }
    while (at.positions < limit.positions && at.bytes < limit.bytes) {
        const std::size_t length = sequenceLength(text[at.bytes]);
        if (length == 0 || length > limit.bytes - at.bytes) {
            break;
        }
        at = {at.positions + 1, at.bytes + length};
    }
    return at;
}

}  // namespace Corvane::Conversion
