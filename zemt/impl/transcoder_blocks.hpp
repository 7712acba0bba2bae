// The fast paths of the text converters: 16 units at a time, in loops without branches, of which compilers make vector
// instructions. A block that holds anything unusual is declined, and goes character by character.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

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

/// `encodeUtf8Block` stores every sequence as four bytes and lets the following ones overwrite what is spare. So that
/// nothing spare stays behind, it makes sure that this many units beyond the block will convert as well.
inline constexpr std::size_t utf8_block_lookahead = 3;

/// Writes one block of 16-bit units as UTF-8 and answers the bytes written; 0 when there is a surrogate. Source and
/// target must suffice for the block and its lookahead, at three bytes a unit.
template <class From>
std::size_t encodeUtf8Block(const std::uint8_t* from, std::uint8_t* to) noexcept {
    using Word = std::uint16_t;
    const auto maskOf = [](bool condition) { return static_cast<Word>(-static_cast<int>(condition)); };
    const auto shifted = [](Word unit, int bits) { return static_cast<Word>(unit >> bits); };
    constexpr Word surrogatePrefix = 0xD800 >> 11;

    Word heads[block_units];  // the first byte of each sequence, and above it the second
    Word thirdBytes[block_units];
    Word lengths[block_units];
    Word surrogates[block_units];
    for (std::size_t i = 0; i < block_units; ++i) {
        const auto unit = static_cast<Word>(From::load(from + From::size * i));
        const auto ahead = static_cast<Word>(From::load(from + From::size * (i + utf8_block_lookahead)));
        surrogates[i] = maskOf(shifted(unit, 11) == surrogatePrefix) | maskOf(shifted(ahead, 11) == surrogatePrefix);

        const Word fitsOne = maskOf(shifted(unit, 7) == 0);
        const Word fitsTwo = maskOf(shifted(unit, 11) == 0);
        const Word ofTwo = 0x80C0 | unit >> 6 | (unit & 0x3F) << 8;
        const Word ofThree = 0x80E0 | unit >> 12 | (unit & 0xFC0) << 2;
        heads[i] = (unit & fitsOne) | (((ofTwo & fitsTwo) | (ofThree & ~fitsTwo)) & ~fitsOne);
        thirdBytes[i] = 0x80 | (unit & 0x3F);
        lengths[i] = 3 + fitsOne + fitsTwo;  // a mask that is set counts -1
    }
    if (bitsSetIn<sizeof(surrogates)>(surrogates) != 0) {
        return 0;
    }
    Word sequences[2 * block_units];
    for (std::size_t i = 0; i < block_units; ++i) {
        sequences[2 * i] = Little16::reorder(heads[i]);
        sequences[2 * i + 1] = Little16::reorder(thirdBytes[i]);
    }
    std::size_t written = 0;
#pragma GCC unroll 16
    for (std::size_t i = 0; i < block_units; ++i) {
        std::memcpy(to + written, sequences + 2 * i, 2 * sizeof(Word));
        written += lengths[i];
    }
    return written;
}

}  // namespace zemtc::UC::impl
