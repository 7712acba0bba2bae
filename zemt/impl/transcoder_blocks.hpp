// The fast paths of the text converters: 16 units at a time, with vector instructions and no branch on a character. A
// block that holds anything unusual is declined, and goes character by character.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "zemt/impl/code_unit.hpp"

namespace zemtc::UC::impl {

inline constexpr std::size_t block_units = 16;

/// All words of 64 bits in the `Size` bytes at `bytes`, or-ed together.
template <std::size_t Size>
std::uint64_t bitsSetIn(const void* bytes) noexcept {
    std::uint64_t seen = 0;
#pragma GCC unroll 8
    for (std::size_t offset = 0; offset < Size; offset += sizeof(seen)) {
        std::uint64_t word = 0;
        std::memcpy(&word, static_cast<const std::uint8_t*>(bytes) + offset, sizeof(word));
        seen |= word;
    }
    return seen;
}

/// Copies one block if all of it is ASCII.
template <class From, class To>
bool copyAsciiBlock(const std::uint8_t* from, std::uint8_t* to) noexcept {
    using FromWord = typename From::word;
    using ToWord = typename To::word;
    constexpr auto allBits = static_cast<FromWord>(~FromWord{0});
    constexpr std::uint64_t highBits = ~std::uint64_t{0} / allBits * From::reorder(allBits ^ 0x7F);

    if ((bitsSetIn<block_units * From::size>(from) & highBits) != 0) {
        return false;
    }
    FromWord units[block_units];
    ToWord converted[block_units];
    std::memcpy(units, from, sizeof(units));
    for (std::size_t i = 0; i < block_units; ++i) {
        converted[i] = To::reorder(static_cast<ToWord>(From::reorder(units[i])));
    }
    std::memcpy(to, converted, sizeof(converted));
    return true;
}

/// Bytes taken from the source and put into the target.
struct BlockProgress {
    std::size_t consumed = 0;
    std::size_t written = 0;
};

/// The routines below read this many bytes beyond a block, and need a source of at least that much more.
inline constexpr std::size_t block_lookahead = 3;

/// Convert some blocks between UTF-8 and `Big16` or `Little16`, and write nothing behind what they report. They stop
/// before a block with a surrogate (encoding), or with anything but well-formed sequences of up to three bytes
/// (decoding), and convert nothing on a processor that can't shuffle bytes.
template <class From>
BlockProgress encodeUtf8Blocks(std::span<const std::uint8_t> source, std::span<std::uint8_t> target) noexcept;
template <class To>
BlockProgress decodeUtf8Blocks(std::span<const std::uint8_t> source, std::span<std::uint8_t> target) noexcept;

}  // namespace zemtc::UC::impl
