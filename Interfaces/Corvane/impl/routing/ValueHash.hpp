// The hash by which the server spreads rows over partitions: Bob Jenkins' lookup2 with the initial value 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Corvane::ValueHash {
namespace detail {

struct State {
    /// Adds the 12 bytes of a block, or the up to 11 of the tail. There the lowest byte of `c` belongs to the length.
    constexpr void add(std::string_view bytes, unsigned shiftOfC) noexcept {
        a += word(bytes, 0);
        b += word(bytes, 4);
        c += word(bytes, 8) << shiftOfC;
        mix();
    }

    /// Returns the little-endian word of those of the four bytes from `offset` on that exist.
    static constexpr std::uint32_t word(std::string_view bytes, std::size_t offset) noexcept {
        const auto byte = [&](unsigned index) {
            return offset + index < bytes.size()
                       ? std::uint32_t{static_cast<unsigned char>(bytes[offset + index])} << 8 * index
                       : 0;
        };
        return byte(0) | byte(1) | byte(2) | byte(3);
    }

    constexpr void mix() noexcept {
        a = (a - b - c) ^ (c >> 13);
        b = (b - c - a) ^ (a << 8);
        c = (c - a - b) ^ (b >> 13);
        a = (a - b - c) ^ (c >> 12);
        b = (b - c - a) ^ (a << 16);
        c = (c - a - b) ^ (b >> 5);
        a = (a - b - c) ^ (c >> 3);
        b = (b - c - a) ^ (a << 10);
        c = (c - a - b) ^ (b >> 15);
    }

    std::uint32_t a = 0x9E3779B9;
    std::uint32_t b = 0x9E3779B9;
    std::uint32_t c = 0;
};

}  // namespace detail

/// The bytes count as unsigned, and may lie at any address.
constexpr std::uint32_t OsHash(std::string_view bytes) noexcept {
    constexpr std::size_t BLOCK_SIZE = 12;
    const auto length = static_cast<std::uint32_t>(bytes.size());
    detail::State state;
    for (; bytes.size() >= BLOCK_SIZE; bytes.remove_prefix(BLOCK_SIZE)) {
        state.add({bytes.data(), BLOCK_SIZE}, 0);
    }
    state.c += length;
    state.add(bytes, 8);
    return state.c;
}

/// The hash of NULL, and of an empty value.
inline constexpr std::uint32_t nullHash = OsHash({});

constexpr std::uint32_t getHash(std::string_view bytes) noexcept {
    return bytes.empty() ? nullHash : OsHash(bytes);
}

}  // namespace Corvane::ValueHash
