#include "zemt/impl/number_text.hpp"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <string_view>

#include "zemt/ext/float_text.hpp"
#include "zemt/string.hpp"

namespace zemtc::impl {
namespace {

/// A digit count that can hold any precision plus or minus any decimal exponent.
using Count = std::int64_t;

constexpr Count default_precision = 6;

/// How many digits are worked out; all further ones are written as '0'.
template <class Float>
struct DigitLimits;

template <>
struct DigitLimits<double> {
    static constexpr Count significant = 17;  ///< also the places of a magnitude of 1 and above
    static constexpr Count places_below_one = 324;
};

template <>
struct DigitLimits<long double> {
    static constexpr Count significant = 20;
    static constexpr Count places_below_one = 4951;
};

template <class Float>
using DigitBuffer = char[DigitLimits<Float>::places_below_one + 10];

static_assert(sizeof(DigitBuffer<double>) > std::numeric_limits<double>::max_exponent10 + 2 + 17);
static_assert(sizeof(DigitBuffer<long double>) > std::numeric_limits<long double>::max_exponent10 + 2 + 20);

/// The magnitude 0.DIGITS x 10^point. Zero is "0" with point 1; a value that was rounded away has no digits.
struct Digits {
    std::string_view text;
    Count point;
    bool negative;
};

/// The digits of a value other than zero, rounded to `places` after the point.
template <class Float>
Digits roundedDigits(Float value, Count places, DigitBuffer<Float>& buffer) {
    char* end =
        std::to_chars(buffer, std::end(buffer), std::fabs(value), std::chars_format::fixed, static_cast<int>(places))
            .ptr;
    end = std::remove(buffer, end, '.');
    const char* first = std::find_if(buffer, end, [](char digit) { return digit != '0'; });
    return {{first, end}, end - first - places, std::signbit(value)};
}

/// At most `count` leading digits of a value other than zero.
Digits significantDigits(double value, Count count, DigitBuffer<double>& buffer) {
    int point = 0;
    int sign = 0;
    const char* text = zemtc::ecvt_r(value, static_cast<int>(count), &point, &sign, buffer, sizeof buffer);
    return {text, point, sign != 0};
}

Digits significantDigits(long double value, Count count, DigitBuffer<long double>& buffer) {
    char* const end = std::to_chars(buffer, std::end(buffer), std::fabs(value), std::chars_format::scientific,
                                    static_cast<int>(count - 1))
                          .ptr;
    char* const letter = std::find(buffer, end, 'e');
    int exponent = 0;
    std::from_chars(letter + (letter[1] == '+' ? 2 : 1), end, exponent);
    return {{buffer, std::remove(buffer, letter, '.')}, exponent + 1, std::signbit(value)};
}

void appendSign(string& text, bool negative, IosFmtflags flags) {
    if (negative) {
        text.push_back('-');
    } else if (isSet(flags, ios_base::showpos)) {
        text.push_back('+');
    }
}

/// Moves `count` digits from the front of `digits` to `text`, with '0' for those that are missing.
void appendDigits(string& text, std::string_view& digits, Count count) {
    if (count <= 0) {
        return;
    }
    const auto wanted = static_cast<std::size_t>(count);
    const std::size_t taken = std::min(wanted, digits.size());
    text.append(digits.data(), taken);
    digits.remove_prefix(taken);
    if (taken < wanted) {
        text.append(wanted - taken, '0');
    }
}

/// `places` is negative when even the last digits of the integer part are insignificant.
std::size_t formatFloatFixed(string& text, Digits digits, IosFmtflags flags, Count places) {
    appendSign(text, digits.negative && digits.point > -places && !digits.text.empty(), flags);
    if (digits.point < 1) {
        text.push_back('0');
    }
    appendDigits(text, digits.text, digits.point);
    const std::size_t integerEnd = text.size();
    if (places > 0 || isSet(flags, ios_base::showpoint)) {
        text.push_back('.');
        const Count leadingZeros = std::max<Count>(std::min(-digits.point, places), 0);
        std::string_view none = "";
        appendDigits(text, none, leadingZeros);
        appendDigits(text, digits.text, places - leadingZeros);
    }
    return integerEnd;
}

std::size_t formatFloatScientific(string& text, Digits digits, IosFmtflags flags, Count places) {
    appendSign(text, digits.negative, flags);
    appendDigits(text, digits.text, 1);
    const std::size_t integerEnd = text.size();
    if (places != 0 || isSet(flags, ios_base::showpoint)) {
        text.push_back('.');
    }
    appendDigits(text, digits.text, places);

    const Count exponent = std::abs(digits.point - 1);
    char tail[2 + integer_text_size] = {isSet(flags, ios_base::uppercase) ? 'E' : 'e', digits.point > 0 ? '+' : '-'};
    const std::size_t width = std::max<std::size_t>(integerTextLength(exponent, fmt_dec), 2);
    text.append(tail, 2 + write_integer(exponent, tail + 2, fmt_dec, static_cast<int>(width)));
    return integerEnd;
}

/// Whichever of the two notations suits `precision` significant digits.
std::size_t formatFloatGeneral(string& text, const Digits& digits, IosFmtflags flags, Count precision) {
    // Without `showpoint` the trailing zeros go: of the value zero, all digits.
    const Count shown =
        isSet(flags, ios_base::showpoint) ? precision : static_cast<Count>(digits.text.find_last_not_of('0') + 1);
    if (digits.point < -3 || precision < digits.point) {
        return formatFloatScientific(text, digits, flags, shown - 1);
    }
    return formatFloatFixed(text, digits, flags, shown - digits.point);
}

std::size_t formatNanOrInf(string& text, bool isInfinite, bool negative, IosFmtflags flags) {
    static constexpr const char* infinityNames[] = {"inf", "Inf"};
    static constexpr const char* nanNames[] = {"nan", "NaN"};
    appendSign(text, negative, flags);
    const std::size_t integerEnd = text.size();
    text.append((isInfinite ? infinityNames : nanNames)[isSet(flags, ios_base::uppercase) ? 1 : 0]);
    return integerEnd;
}

template <class Float>
std::size_t writeFloatT(string& text, IosFmtflags flags, Count precision, Float value) {
    if (!std::isfinite(value)) {
        return formatNanOrInf(text, std::isinf(value), std::signbit(value), flags);
    }
    using limits = DigitLimits<Float>;
    DigitBuffer<Float> buffer;
    const Digits zero{"0", 1, std::signbit(value)};
    const auto leading = [&](Count count) {
        return value == 0 ? zero : significantDigits(value, std::min(count, limits::significant), buffer);
    };
    if (precision < 0) {
        precision = default_precision;
    }

    const IosFmtflags notation = flags & ios_base::floatfield;
    if (notation == ios_base::fixed) {
        const Count places = std::min(precision, std::fabs(value) < 1 ? limits::places_below_one : limits::significant);
        return formatFloatFixed(text, value == 0 ? zero : roundedDigits(value, places, buffer), flags, precision);
    }
    if (notation == ios_base::scientific) {
        return formatFloatScientific(text, leading(precision + 1), flags, precision);
    }
    if (precision == 0) {
        precision = isSet(flags, ios_base::showpoint) ? 1 : default_precision;
    }
    return formatFloatGeneral(text, leading(precision), flags, precision);
}

/// Calls `insertAt` with each position in `number` before which a separator belongs, from right to left.
template <class Char, class Insert>
void forEachGroupBoundary(std::basic_string_view<Char> number, const string& grouping, Char plus, Char minus,
                          int baseChars, Insert insertAt) {
    if (number.empty() || grouping.empty()) {
        return;
    }
    const std::size_t firstDigit = (number[0] == plus || number[0] == minus ? 1 : 0) + baseChars;
    std::size_t boundary = number.size();
    for (std::size_t group = 0;; ++group) {
        const std::size_t size = static_cast<unsigned char>(grouping[std::min(group, grouping.size() - 1)]);
        if (size == 0 || size == UCHAR_MAX || firstDigit + size >= boundary) {
            return;
        }
        boundary -= size;
        insertAt(boundary);
    }
}

template <class Char>
void insertGroupingAux(basic_string<Char>& text, std::size_t integerEnd, const string& grouping, Char separator,
                       Char plus, Char minus, int baseChars) {
    forEachGroupBoundary(text.view().substr(0, integerEnd), grouping, plus, minus, baseChars,
                         [&](std::size_t position) { text.insert(position, 1, separator); });
}

}  // namespace

[[gnu::flatten]] std::size_t writeFloat(string& text, IosFmtflags flags, int precision, double value) {
    return writeFloatT(text, flags, precision, value);
}

std::size_t writeFloat(string& text, IosFmtflags flags, int precision, long double value) {
    return writeFloatT(text, flags, precision, value);
}

template <class Char>
std::ptrdiff_t insertGrouping(Char* first, Char* last, const string& grouping, Char separator, Char plus, Char minus,
                              int baseChars) {
    forEachGroupBoundary<Char>({first, last}, grouping, plus, minus, baseChars, [&](std::size_t position) {
        std::copy_backward(first + position, last, last + 1);
        first[position] = separator;
        ++last;
    });
    return last - first;
}

template <class Char>
void insertGrouping(basic_string<Char>& text, std::size_t integerEnd, const string& grouping, Char separator, Char plus,
                    Char minus, int baseChars) {
    insertGroupingAux(text, integerEnd, grouping, separator, plus, minus, baseChars);
}

template std::ptrdiff_t insertGrouping(char*, char*, const string&, char, char, char, int);
template std::ptrdiff_t insertGrouping(wchar_t*, wchar_t*, const string&, wchar_t, wchar_t, wchar_t, int);
template void insertGrouping(string&, std::size_t, const string&, char, char, char, int);
template void insertGrouping(wstring&, std::size_t, const string&, wchar_t, wchar_t, wchar_t, int);

}  // namespace zemtc::impl
