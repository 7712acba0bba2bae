// Words with their most significant byte first, at any alignment.
#pragma once

#include <bit>
#include <concepts>
#include <cstring>

namespace zemtc::impl {

static_assert(std::endian::native == std::endian::little);

template <std::unsigned_integral Word>
constexpr Word reverseBytes(Word word) noexcept {
    if constexpr (sizeof(Word) == 2) {
        return __builtin_bswap16(word);
    } else if constexpr (sizeof(Word) == 4) {
        return __builtin_bswap32(word);
    } else {
        static_assert(sizeof(Word) == 8);
        return __builtin_bswap64(word);
    }
}

template <std::unsigned_integral Word>
inline Word loadBigEndian(const void* bytes) noexcept {
    Word word = 0;
    std::memcpy(&word, bytes, sizeof(word));
    return reverseBytes(word);
}

template <std::unsigned_integral Word>
inline void storeBigEndian(void* bytes, Word word) noexcept {
    word = reverseBytes(word);
    std::memcpy(bytes, &word, sizeof(word));
}

}  // namespace zemtc::impl
