// Integer text into a caller's character array. Depends on nothing, never allocates, keeps no state.
#pragma once

#include <array>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace zemtc::impl {

/// Format of `write_integer`: one base, and `fmt_uppercase` if wanted. Not the format flags of a stream.
enum FmtFlags : std::uint32_t {
    fmt_uppercase = 0x004,  ///< hexadecimal digits A to F
    fmt_dec = 0x200,
    fmt_oct = 0x400,
    fmt_hex = 0x800,
    fmt_basefield = 0xE00,  ///< any value of this field but `fmt_oct` and `fmt_hex` means decimal
};

constexpr FmtFlags operator|(FmtFlags a, FmtFlags b) noexcept {
    return static_cast<FmtFlags>(static_cast<std::uint32_t>(a) | static_cast<std::uint32_t>(b));
}

/// The sixteen hexadecimal digits; entry 16 is the letter of the "0x" prefix.
constexpr const char* hexCharTableLO() noexcept {
    return "0123456789abcdefx";
}
constexpr const char* hexCharTableHI() noexcept {
    return "0123456789ABCDEFX";
}
constexpr const char* hexCharTable(bool upperCase) noexcept {
    return upperCase ? hexCharTableHI() : hexCharTableLO();
}

/// Room for the longest text of `write_integer` (22 octal digits) and its terminator.
inline constexpr std::size_t integer_text_size = 23;

/// "00" to "99".
inline constexpr auto decimal_pairs = [] {
    std::array<char, 200> pairs{};
    for (std::size_t n = 0; n < 100; ++n) {
        pairs[2 * n] = static_cast<char>('0' + n / 10);
        pairs[2 * n + 1] = static_cast<char>('0' + n % 10);
    }
    return pairs;
}();

/// 10^0 to 10^19.
inline constexpr auto powers_of_ten = [] {
    std::array<std::uint64_t, 20> powers{1};
    for (std::size_t n = 1; n < powers.size(); ++n) {
        powers[n] = powers[n - 1] * 10;
    }
    return powers;
}();

constexpr std::size_t countDecimalDigits(std::uint64_t value) noexcept {
    // 1233 / 4096 is log10(2), closely enough for 64 bits.
    const auto guess = static_cast<std::size_t>(std::bit_width(value | 1U)) * 1233 >> 12U;
    return guess + ((value | 1U) >= powers_of_ten[guess] ? 1 : 0);
}

/// Writes the decimal digits of `value` so that they end just before `end`; returns the first.
template <std::unsigned_integral Unsigned>
char* writeDecimalBackward(char* end, Unsigned value) noexcept {
    for (; value >= 100; value /= 100) {
        end -= 2;
        std::memcpy(end, &decimal_pairs[2 * (value % 100)], 2);
    }
    if (value >= 10) {
        end -= 2;
        std::memcpy(end, &decimal_pairs[2 * value], 2);
    } else {
        *--end = static_cast<char>('0' + value);
    }
    return end;
}

/// The same for a base of 2^`DigitBits`, with digits from `table`.
template <unsigned DigitBits>
char* writeBitsBackward(char* end, std::uint64_t value, const char* table) noexcept {
    do {
        *--end = table[value & ((1U << DigitBits) - 1)];
        value >>= DigitBits;
    } while (value != 0);
    return end;
}

/// The word in which a `T` is formatted: narrow types count as 32 bits wide.
template <std::integral T>
using integer_word = std::conditional_t<sizeof(T) <= 4, std::uint32_t, std::uint64_t>;

/// Plain `char` counts as unsigned on every platform.
template <std::integral T>
constexpr bool isNegative(T value) noexcept {
    if constexpr (std::is_signed_v<T> && !std::is_same_v<T, char>) {
        return value < 0;
    } else {
        return false;
    }
}

/// The two's complement of `value`.
template <std::integral T>
constexpr integer_word<T> bitsOf(T value) noexcept {
    if constexpr (std::is_same_v<T, char>) {
        return static_cast<unsigned char>(value);
    } else {
        return static_cast<integer_word<T>>(value);
    }
}

/// The absolute value, also of the most negative one.
template <std::integral T>
constexpr integer_word<T> magnitudeOf(T value) noexcept {
    return isNegative(value) ? 0 - bitsOf(value) : bitsOf(value);
}

constexpr bool isDecimal(FmtFlags flags) noexcept {
    return (flags & fmt_basefield) != fmt_oct && (flags & fmt_basefield) != fmt_hex;
}

/// Writes the text of `value` so that it ends just before `end`, unterminated; returns its first character.
/// No prefix and no '+'. A negative value is '-' and its magnitude in decimal, its two's complement otherwise.
template <std::integral T>
char* write_integer_backward(T value, char* end, FmtFlags flags) noexcept {
    if (isDecimal(flags)) {
        end = writeDecimalBackward(end, magnitudeOf(value));
        if (isNegative(value)) {
            *--end = '-';
        }
        return end;
    }
    const char* table = hexCharTable((flags & fmt_uppercase) != 0);
    return (flags & fmt_hex) != 0 ? writeBitsBackward<4>(end, bitsOf(value), table)
                                  : writeBitsBackward<3>(end, bitsOf(value), table);
}

/// The length of the text that `write_integer_backward` writes.
template <std::integral T>
constexpr std::size_t integerTextLength(T value, FmtFlags flags) noexcept {
    if (isDecimal(flags)) {
        return countDecimalDigits(magnitudeOf(value)) + (isNegative(value) ? 1 : 0);
    }
    const auto bits = static_cast<std::size_t>(std::bit_width(bitsOf(value) | 1U));
    return (flags & fmt_hex) != 0 ? (bits + 3) / 4 : (bits + 2) / 3;
}

/// Writes the text of `write_integer_backward` to the start of `buffer`.
///
/// - `width` 0: the text and a terminator; returns their count (2 for zero).
/// - `width` > 0: exactly `width` characters, unterminated. A shorter text is preceded by '0' ("00-5") and `width` is
///   returned; of a longer one the last characters are written and its full length is returned.
template <std::integral T>
std::size_t write_integer(T value, char* buffer, FmtFlags flags, int width) noexcept {
    const std::size_t length = integerTextLength(value, flags);
    if (width <= 0) {
        write_integer_backward(value, buffer + length, flags);
        buffer[length] = '\0';
        return length + 1;
    }
    const auto field = static_cast<std::size_t>(width);
    if (length <= field) {
        std::memset(buffer, '0', field - length);
        write_integer_backward(value, buffer + field, flags);
        return field;
    }
    char text[integer_text_size];
    const char* first = write_integer_backward(value, text + sizeof text, flags);
    std::memcpy(buffer, first + (length - field), field);
    return length;
}

}  // namespace zemtc::impl
