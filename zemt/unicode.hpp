// Conversions between UTF-8 and UTF-16, UCS-4 and 8-bit text, on buffers of the caller.
//
// The UTF-8 of these routines is the long and lenient form: sequences have up to six bytes, continuation bytes are
// not checked, overlong forms and surrogates pass (so CESU-8 does too). Check input from outside before it gets here.
//
// Every routine converts whole characters until the source ends, the destination is full or a character is bad, and
// always reports how far it got: `sourceAt` is the first unit not converted, `destAt` lies after the last unit
// written. Nothing allocates, throws or keeps state.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zemtc::UC {

enum conversion_result : int {
    success = 0,           ///< The whole source was converted.
    source_exhausted = 1,  ///< The source ends inside a character.
    source_corrupted = 2,  ///< The unit at `sourceAt` can't start a character.
    target_exhausted = 3,  ///< No room for the next character; call again from `sourceAt`.
};

/// One UTF-16 unit as two bytes, in an order that the caller names.
struct usc2_bytes {
    unsigned char bytes[2];
};

/// UTF-16 to UTF-8. A surrogate without its partner is written as three bytes, except a high one at the very end.
conversion_result convertFromUTF16(const unsigned short* source, const unsigned short* sourceEnd,
                                   const unsigned short*& sourceAt, unsigned char* dest, unsigned char* destEnd,
                                   unsigned char*& destAt) noexcept;
conversion_result kernelConvertFromUTF16(const usc2_bytes* source, const usc2_bytes* sourceEnd,
                                         const usc2_bytes*& sourceAt, bool littleEndian, unsigned char* dest,
                                         unsigned char* destEnd, unsigned char*& destAt) noexcept;

/// UTF-8 to UTF-16. Values above U+10FFFF become U+FFFD.
conversion_result convertToUTF16(const unsigned char* source, const unsigned char* sourceEnd,
                                 const unsigned char*& sourceAt, unsigned short* dest, unsigned short* destEnd,
                                 unsigned short*& destAt) noexcept;
conversion_result kernelConvertToUTF16(const unsigned char* source, const unsigned char* sourceEnd,
                                       const unsigned char*& sourceAt, usc2_bytes* dest, usc2_bytes* destEnd,
                                       usc2_bytes*& destAt, bool littleEndian) noexcept;

/// UCS-4 to UTF-8. A value with the top bit set is no character and becomes the bytes FF BD.
conversion_result convertFromUCS4(const unsigned int* source, const unsigned int* sourceEnd,
                                  const unsigned int*& sourceAt, unsigned char* dest, unsigned char* destEnd,
                                  unsigned char*& destAt) noexcept;

/// UTF-8 to UCS-4. A value with the top bit set becomes U+FFFD.
conversion_result convertToUCS4(const unsigned char* source, const unsigned char* sourceEnd,
                                const unsigned char*& sourceAt, unsigned int* dest, unsigned int* destEnd,
                                unsigned int*& destAt) noexcept;

/// Counts the whole characters of UTF-8 text, and their bytes, up to its end, a zero byte or a bad character.
conversion_result bytelen(const unsigned char* source, const unsigned char* sourceEnd, const unsigned char*& sourceAt,
                          std::size_t& characters, std::size_t& bytes) noexcept;

/// ISO 8859-1 to UTF-8.
conversion_result convertFromASCII(const signed char* source, const signed char* sourceEnd,
                                   const signed char*& sourceAt, unsigned char* dest, unsigned char* destEnd,
                                   unsigned char*& destAt) noexcept;

/// UTF-8 to ISO 8859-1. Characters above U+00FF become `replacement` and are counted in `replaced`; with a zero
/// replacement they are corrupted input. So is a sequence cut by the end of the source.
conversion_result convertToASCII(const unsigned char* source, const unsigned char* sourceEnd,
                                 const unsigned char*& sourceAt, signed char* dest, signed char* destEnd,
                                 signed char*& destAt, char replacement, std::size_t& replaced) noexcept;

/// The arithmetic of single characters, shared with the other text layers.
namespace impl {

inline constexpr std::uint32_t replacement_character = 0xFFFD;
inline constexpr std::uint32_t first_supplementary = 0x10000;
inline constexpr std::uint32_t last_code_point = 0x10FFFF;

/// Length of a sequence by its first byte; 0 for a continuation byte.
inline constexpr std::array<std::uint8_t, 256> UTF8_element_size = [] {
    std::array<std::uint8_t, 256> sizes{};
    for (std::size_t lead = 0; lead < sizes.size(); ++lead) {
        if (lead < 0x80) {
            sizes[lead] = 1;
        } else if (lead >= 0xC0) {
            sizes[lead] =
                static_cast<std::uint8_t>(2 + (lead >= 0xE0) + (lead >= 0xF0) + (lead >= 0xF8) + (lead >= 0xFC));
        }
    }
    return sizes;
}();

/// By sequence length: what the marker bits add up to when the bytes are accumulated six bits apart.
inline constexpr std::uint32_t UTF8_offsets[7] = {0, 0, 0x3080, 0xE2080, 0x3C82080, 0xFA082080, 0x82082080};

/// By sequence length: the marker bits of the first byte.
inline constexpr std::uint8_t UTF8_leading_byte_mark[7] = {0, 0, 0xC0, 0xE0, 0xF0, 0xF8, 0xFC};

constexpr bool isContinuation(std::uint32_t byte) noexcept {
    return (byte & 0xC0) == 0x80;
}
constexpr bool isSurrogate(std::uint32_t value) noexcept {
    return value - 0xD800 < 0x800;
}
constexpr bool isHighSurrogate(std::uint32_t value) noexcept {
    return value - 0xD800 < 0x400;
}
constexpr bool isLowSurrogate(std::uint32_t value) noexcept {
    return value - 0xDC00 < 0x400;
}

constexpr std::uint32_t joinSurrogates(std::uint32_t high, std::uint32_t low) noexcept {
    return first_supplementary + ((high - 0xD800) << 10) + (low - 0xDC00);
}

/// The halves of a supplementary character. A pair holds 20 bits, so values above U+10FFFF wrap.
constexpr std::uint32_t highSurrogateOf(std::uint32_t value) noexcept {
    return 0xD800 | (((value - first_supplementary) >> 10) & 0x3FF);
}
constexpr std::uint32_t lowSurrogateOf(std::uint32_t value) noexcept {
    return 0xDC00 | (value & 0x3FF);
}

/// Bytes that `value` takes in UTF-8.
constexpr unsigned utf8Length(std::uint32_t value) noexcept {
    return 1U + (value >= 0x80) + (value >= 0x800) + (value >= 0x10000) + (value >= 0x200000) + (value >= 0x4000000);
}

/// The value of the `length` (1 to 6) bytes at `sequence`, whatever their top bits are.
constexpr std::uint32_t decodeUtf8(const std::uint8_t* sequence, unsigned length) noexcept {
    std::uint32_t value = 0;
    for (unsigned i = 0; i < length; ++i) {
        value = (value << 6) + sequence[i];
    }
    return value - UTF8_offsets[length];
}

/// Writes `value` as a sequence of `length` (1 to 6) bytes.
constexpr void encodeUtf8(std::uint32_t value, unsigned length, std::uint8_t* sequence) noexcept {
    for (unsigned i = length - 1; i > 0; --i) {
        sequence[i] = static_cast<std::uint8_t>(0x80 | (value & 0x3F));
        value >>= 6;
    }
    sequence[0] = static_cast<std::uint8_t>(UTF8_leading_byte_mark[length] | value);
}

}  // namespace impl
}  // namespace zemtc::UC
