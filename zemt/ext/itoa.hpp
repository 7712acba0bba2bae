// Integers to and from text in a caller's buffer, where a stream would be too heavy. Nothing here allocates.
//
// A `width` of 0 asks for as many digits as needed and a terminator, which every count includes. Any other `width`
// asks for exactly that many characters, padded on the left with '0' and unterminated.
//
// Bases 8, 10 and 16 are written by `impl::write_integer` (lower case; negative values as their two's complement in
// 8 and 16). All other bases from 2 to 36 have the digits 0 to 9 and A to Z, and '-' before a negative magnitude.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string_view>
#include <type_traits>

#include "zemt/ext/array.hpp"
#include "zemt/impl/write_integer.hpp"

namespace zemtc {
namespace impl {

constexpr bool isValidBase(int base) noexcept {
    return base >= 2 && base <= 36;
}

/// Whether `write_integer` knows the base.
constexpr bool isCommonBase(int base) noexcept {
    return base == 10 || base == 16 || base == 8;
}

constexpr FmtFlags flagsOfBase(int base) noexcept {
    if (base == 10) {
        return fmt_dec;
    }
    return base == 16 ? fmt_hex : fmt_oct;
}

/// The text of an integer in any valid base.
class integer_text {
public:
    template <std::integral T>
    integer_text(T value, int base) noexcept {  // NOLINT(*-member-init): only the written tail is read
        char* const end = text_ + sizeof text_;
        const char* first = isCommonBase(base) ? write_integer_backward(value, end, flagsOfBase(base))
                                               : writeBackward(end, magnitudeOf(value), isNegative(value), base);
        length_ = static_cast<std::size_t>(end - first);
    }

    std::string_view view() const noexcept { return {text_ + sizeof text_ - length_, length_}; }

private:
    static char* writeBackward(char* end, std::uint64_t magnitude, bool negative, int base) noexcept;

    char text_[65];  ///< a sign and 64 binary digits, at the end
    std::size_t length_;
};

/// The part of `iToA` that is the same for all types.
bool storeIntegerText(std::string_view text, char* buffer, std::size_t size, int base, std::size_t width) noexcept;

/// The part of `itoa` for the uncommon bases; returns the number of characters written.
std::size_t storeIntegerTextOrThrow(std::string_view text, char* buffer, std::size_t size, std::size_t width);

[[noreturn]] void throwItoaOutOfRange(std::size_t index, std::size_t begin, std::size_t end);
[[noreturn]] void throwItoaBadData(int value);

/// `write_integer` into `size` characters; raises `out_of_range` where that doesn't do.
template <std::integral T>
std::size_t writeIntegerOrThrow(T value, char* buffer, std::size_t size, FmtFlags flags, std::size_t width) {
    if (width == 0 && size >= integer_text_size) {
        return write_integer(value, buffer, flags, 0);
    }
    const std::size_t needed = width != 0 ? width : integerTextLength(value, flags) + 1;
    if (needed > size) {
        throwItoaOutOfRange(needed, 0, size);
    }
    const std::size_t written = write_integer(value, buffer, flags, static_cast<int>(width));
    if (written != needed) {
        throwItoaOutOfRange(written, width, width);
    }
    return written;
}

/// Writes `value` into `size` characters and returns `buffer`. Returns null for a base outside 2 to 36, and when the
/// text exceeds `width` or `size`: the buffer then holds what fitted, terminated if `width` is 0.
template <std::integral T>
char* iToA(T value, char* buffer, std::uint32_t size, int base, unsigned width) noexcept {
    if (!isValidBase(base) || size == 0) {
        return nullptr;
    }
    if (width == 0 && size >= integer_text_size && isCommonBase(base)) {
        write_integer(value, buffer, flagsOfBase(base), 0);
        return buffer;
    }
    return storeIntegerText(integer_text(value, base).view(), buffer, size, base, width) ? buffer : nullptr;
}

/// Writes `value` into `size` characters in the format `Flags` and returns the number of characters written. Raises
/// `out_of_range` when the text exceeds `width` or `size`. No text of a `T` may be longer than `LongestText`.
template <std::integral T, unsigned LongestText, std::uint32_t Flags>
std::size_t iToA(T value, char* buffer, std::size_t size, unsigned width) {
    constexpr auto flags = static_cast<FmtFlags>(Flags);
    static_assert(integerTextLength(std::numeric_limits<T>::min(), flags) <= LongestText &&
                  integerTextLength(std::numeric_limits<T>::max(), flags) <= LongestText);
    if (width == 0 && size > LongestText) {
        return write_integer(value, buffer, flags, 0);
    }
    return writeIntegerOrThrow(value, buffer, size, flags, width);
}

/// The value of a digit or letter; 36 or more for any other character.
template <class Char>
constexpr unsigned alphanumericValue(Char c) noexcept {
    if (c >= '0' && c <= '9') {
        return static_cast<unsigned>(c - '0');
    }
    if (c >= 'a' && c <= 'z') {
        return static_cast<unsigned>(c - 'a') + 10;
    }
    return c >= 'A' && c <= 'Z' ? static_cast<unsigned>(c - 'A') + 10 : 36;
}

}  // namespace impl

/// Writes `value` at the start of `window` and moves the window's end past the last character written.
/// Raises the bad-data error for a base outside 2 to 36, and `out_of_range` when the text exceeds the window. A text
/// that exceeds `width` is `out_of_range` in the bases 8, 10 and 16, bad data in the others. The end then stays.
template <std::integral T>
void itoa(T value, array<char>& window, int base = 10, unsigned width = 0) {
    if (!impl::isValidBase(base)) {
        impl::throwItoaBadData(base);
    }
    char* const first = window.begin();
    const std::size_t written =
        impl::isCommonBase(base)
            ? impl::writeIntegerOrThrow(value, first, window.size(), impl::flagsOfBase(base), width)
            : impl::storeIntegerTextOrThrow(impl::integer_text(value, base).view(), first, window.size(), width);
    window.set_end(first + written);
}

/// Reads an unsigned number from the terminated `text`; `*end`, unless `end` is null, receives the first character not
/// consumed. Never fails, and differs from `strtoul`:
///
/// - only blanks, tabs, newlines and carriage returns are skipped, then one '+'; a '-' gives 0 and stops there;
/// - base 0 means 16 after "0x", 8 after "0", else 10; base 16 skips "0x" as well; "0X" is no prefix;
/// - a digit that doesn't fit stops the parse before it, and the result has all bits set;
/// - a base that is neither 0 nor 2 to 36 has no digits.
template <std::unsigned_integral T, class Char>
T strtoint(const Char* text, std::type_identity_t<const Char**> end, int base) noexcept {
    while (*text == ' ' || *text == '\t' || *text == '\n' || *text == '\r') {
        ++text;
    }
    if (*text == '+') {
        ++text;
    }
    if ((base == 0 || base == 16) && *text == '0') {
        if (*++text == 'x') {
            ++text;
            base = 16;
        } else if (base == 0) {
            base = 8;
        }
    } else if (base == 0) {
        base = 10;
    }
    constexpr T largest = std::numeric_limits<T>::max();
    const unsigned radix = impl::isValidBase(base) ? static_cast<unsigned>(base) : 0;
    T value = 0;
    for (unsigned digit = 0; (digit = impl::alphanumericValue(*text)) < radix; ++text) {
        if (value > (largest - digit) / radix) {
            value = largest;
            break;
        }
        value = static_cast<T>(value * radix + digit);
    }
    if (end != nullptr) {
        *end = text;
    }
    return value;
}

}  // namespace zemtc
