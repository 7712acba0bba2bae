// The text of numbers under a stream's format flags, before punctuation and padding. No state, no stream.
#pragma once

#include <concepts>
#include <cstddef>

#include "zemt/impl/write_integer.hpp"
#include "zemt/ios_base.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc::impl {

/// Room for every text of `writeIntegerBackward`; the longest has 23 characters.
inline constexpr std::size_t stream_integer_size = 34;

constexpr bool isSet(IosFmtflags flags, IosFmtflags anyOf) noexcept {
    return (flags & anyOf) != 0;
}

/// Writes `value` with sign, base and prefix as `flags` say, so that it ends just before `end`, unterminated; returns
/// its first character. Hexadecimal and octal show a negative value as its two's complement.
template <std::integral T>
char* writeIntegerBackward(char* end, IosFmtflags flags, T value) noexcept {
    IosFmtflags base = flags & ios_base::basefield;
    if (value == 0) {
        // For zero one base bit is enough, whatever else the field holds.
        base &= isSet(base, ios_base::hex) ? ios_base::hex : ios_base::oct;
    }
    if (base == ios_base::hex) {
        const char* table = hexCharTable(isSet(flags, ios_base::uppercase));
        end = writeBitsBackward<4>(end, bitsOf(value), table);
        if (isSet(flags, ios_base::showbase)) {
            *--end = table[16];
            *--end = '0';
        }
    } else if (base == ios_base::oct) {
        end = writeBitsBackward<3>(end, bitsOf(value), hexCharTableLO());
        if (isSet(flags, ios_base::showbase)) {
            *--end = '0';
        }
    } else {
        end = writeDecimalBackward(end, magnitudeOf(value));
        if (isNegative(value)) {
            *--end = '-';
        } else if (isSet(flags, ios_base::showpos)) {
            *--end = '+';
        }
    }
    return end;
}

/// Appends `value` in the notation of `flags` and returns the position in `text` where the integer part ends. The
/// point is always '.'. A negative `precision` counts as 6.
///
/// Fixed notation rounds. The others take their digits from `ecvt_r`, which cuts; a `long double` is rounded.
std::size_t writeFloat(basic_string<char>& text, IosFmtflags flags, int precision, double value);
std::size_t writeFloat(basic_string<char>& text, IosFmtflags flags, int precision, long double value);

/// Puts `separator` between the digit groups of [first, last) and returns the new length; the array must have room.
/// A leading `plus` or `minus` and `baseChars` characters after it are no digits. `grouping` holds the group sizes
/// from the right; the last one repeats, and 0 or 255 ends the grouping. For `char` and `wchar_t`.
template <class Char>
std::ptrdiff_t insertGrouping(Char* first, Char* last, const basic_string<char>& grouping, Char separator, Char plus,
                              Char minus, int baseChars);

/// The same for the characters of `text` before `integerEnd`.
template <class Char>
void insertGrouping(basic_string<Char>& text, std::size_t integerEnd, const basic_string<char>& grouping,
                    Char separator, Char plus, Char minus, int baseChars);

}  // namespace zemtc::impl
