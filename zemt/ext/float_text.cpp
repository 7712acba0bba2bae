#include "zemt/ext/float_text.hpp"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string_view>
#include <type_traits>

#include "zemt/ext/ascii.hpp"
#include "zemt/impl/cutting_writer.hpp"
#include "zemt/impl/write_integer.hpp"

namespace zemtc {
namespace {

using ascii::isDigit;

bool isExponentLetter(char c) {
    return c == 'e' || c == 'E';
}

/// The exponent that may stand at `text`, else 0. Saturates far beyond the length of any mantissa.
std::int64_t readExponent(const char* text) {
    if (!isExponentLetter(*text)) {
        return 0;
    }
    ++text;
    const bool negative = *text == '-';
    if (negative || *text == '+' || *text == ' ') {
        ++text;
    }
    constexpr std::int64_t limit = std::int64_t{1} << 56;
    std::int64_t exponent = 0;
    for (; isDigit(*text); ++text) {
        exponent = std::min(exponent * 10 + (*text - '0'), limit);
    }
    return negative ? -exponent : exponent;
}

/// Converts any unsigned number of the grammar, whatever its length and range.
///
/// The number is rewritten as "DIGITSeEXPONENT": without a point, the C library reads it alike in every locale. No
/// midpoint of two neighbouring values has more than `maxDigits` significant digits, so of the digits after these it
/// only matters whether any is not zero.
template <class Float>
Float zemtATiDT(const char* text) {
    using limits = std::numeric_limits<Float>;
    constexpr std::size_t maxDigits = limits::digits - limits::min_exponent + limits::min_exponent10 + 3;
    char plain[maxDigits + 2 + impl::integer_text_size];
    std::size_t count = 0;
    std::int64_t exponent = 0;
    bool inFraction = false;
    bool droppedNonZero = false;
    for (; isDigit(*text) || (*text == '.' && !inFraction); ++text) {
        if (*text == '.') {
            inFraction = true;
            continue;
        }
        exponent -= inFraction ? 1 : 0;
        if (count == maxDigits) {
            droppedNonZero = droppedNonZero || *text != '0';
            ++exponent;
        } else if (count != 0 || *text != '0') {
            plain[count++] = *text;
        }
    }
    if (count == 0) {
        return 0;
    }
    if (droppedNonZero) {
        plain[count++] = '1';
        --exponent;
    }
    plain[count++] = 'e';
    impl::write_integer(exponent + readExponent(text), plain + count, impl::fmt_dec, 0);

    const int savedError = errno;
    Float magnitude = 0;
    if constexpr (std::is_same_v<Float, double>) {
        magnitude = std::strtod(plain, nullptr);
    } else {
        magnitude = std::strtold(plain, nullptr);
    }
    errno = savedError;
    return magnitude;
}

/// The quick way for numbers within the range and without a blank in the exponent; false for all others.
bool readOrdinaryMagnitude(const char* text, double& magnitude) {
    if (!isDigit(*text) && *text != '.') {
        return false;
    }
    // Whatever follows the number may be far longer than it is.
    const char* last = text;
    const auto skipDigits = [&last] {
        while (isDigit(*last)) {
            ++last;
        }
    };
    skipDigits();
    last += *last == '.' ? 1 : 0;
    skipDigits();
    if (isExponentLetter(*last)) {
        last += last[1] == '+' || last[1] == '-' ? 2 : 1;
        skipDigits();
    }
    const auto [end, error] = std::from_chars(text, last, magnitude);
    return error == std::errc() && !isExponentLetter(*end);
}

template <class Float>
Float zemtStringToDoubleT(const char* text) {
    const bool negative = *text == '-';
    if (negative || *text == '+') {
        ++text;
    }
    Float magnitude = 0;
    if constexpr (std::is_same_v<Float, double>) {
        if (!readOrdinaryMagnitude(text, magnitude)) {
            magnitude = zemtATiDT<Float>(text);
        }
    } else {
        magnitude = zemtATiDT<Float>(text);
    }
    return negative && magnitude != 0 ? -magnitude : magnitude;
}

/// The significant digits of a finite value above zero.
class Decimal {
public:
    explicit Decimal(double magnitude) : count_(magnitude < 0x1p53 ? 16 : 17) {
        const std::size_t shortest =
            take(std::to_chars(text_, std::end(text_), magnitude, std::chars_format::scientific).ptr);
        if (shortest <= count_) {
            return;
        }
        // The shortest text has been rounded once already: a 5 doesn't tell on which side the value lies. That case
        // and the carry are left to a second conversion.
        const char dropped = text_[1 + count_];
        char& last = text_[count_];
        if (dropped == '5' || (dropped > '5' && last == '9')) {
            take(std::to_chars(text_, std::end(text_), magnitude, std::chars_format::scientific, 15).ptr);
        } else if (dropped > '5') {
            ++last;
        }
    }

    std::string_view digits() const { return {text_ + 1, count_}; }
    int point() const { return point_; }

private:
    /// Turns "D[.DDD]e+XX[X]" into padded digits from `text_[1]` on; returns how many there were.
    std::size_t take(char* end) {
        char* const letter = end[-4] == 'e' ? end - 4 : end - 5;
        int exponent = 0;
        for (const char* digit = letter + 2; digit != end; ++digit) {
            exponent = exponent * 10 + (*digit - '0');
        }
        point_ = (letter[1] == '-' ? -exponent : exponent) + 1;
        std::memset(letter, '0', 17);
        text_[1] = text_[0];
        return std::max<std::size_t>(static_cast<std::size_t>(letter - text_) - 1, 1);
    }

    char text_[40] = {};
    std::size_t count_;
    int point_ = 0;
};

std::string_view nonFiniteWord(double value, std::size_t length) {
    if (std::isinf(value)) {
        return length > 8 ? "Infinity" : "Inf";
    }
    constexpr std::uint64_t quietBit = std::uint64_t{1} << 51U;
    return (std::bit_cast<std::uint64_t>(value) & quietBit) != 0 ? "QNaN" : "SNaN";
}

char* copyTerminated(std::string_view text, char* buffer) {
    std::memcpy(buffer, text.data(), text.size());
    buffer[text.size()] = '\0';
    return buffer;
}

}  // namespace

double strtod(const char* text) noexcept {
    return zemtStringToDoubleT<double>(text);
}

long double strtold(const char* text) noexcept {
    return zemtStringToDoubleT<long double>(text);
}

float strtof(const char* text) noexcept {
    return static_cast<float>(zemtc::strtod(text));
}

char* ecvt_r(double value, int ndigit, int* decpt, int* sign, char* buffer, std::size_t length) noexcept {
    *sign = std::signbit(value) ? 1 : 0;
    *decpt = 0;
    if (length < 2) {
        return nullptr;
    }
    if (!std::isfinite(value)) {
        return length < 5 ? nullptr : copyTerminated(nonFiniteWord(value, length), buffer);
    }
    if (value == 0) {
        return copyTerminated("0", buffer);
    }
    const Decimal decimal(std::fabs(value));
    *decpt = decimal.point();
    const std::size_t wanted = std::min(static_cast<std::size_t>(std::max(ndigit, 0)), length - 1);
    return copyTerminated(decimal.digits().substr(0, wanted), buffer);
}

char* dtoa(double value, int ndigit, char* buffer, std::size_t length) noexcept {
    char digitText[18];
    int point = 0;
    int negative = 0;
    if (length <= 2 || ndigit <= 1 ||
        zemtc::ecvt_r(value, ndigit, &point, &negative, digitText, std::min(length, sizeof digitText)) == nullptr) {
        return nullptr;
    }
    const std::string_view digits(digitText);
    const std::string_view sign = negative != 0 ? "-" : "";
    const std::size_t room = length - 1 - sign.size();

    if (point == 0 || (point > 0 && point < ndigit && static_cast<std::size_t>(point) < room)) {
        const auto integerDigits = static_cast<std::size_t>(point);
        impl::CuttingWriter text(buffer, length - 1);
        text.put(sign);
        text.putPadded(point == 0 ? "0" : digits, std::max<std::size_t>(integerDigits, 1));
        text.put(".");
        text.put(digits.substr(std::min(integerDigits, digits.size())));
        *text.next() = '\0';
        return buffer;
    }

    return impl::writeExponentForm(sign, digits, point, static_cast<std::size_t>(ndigit) - 1, buffer, length);
}

}  // namespace zemtc
