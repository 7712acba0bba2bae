#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"

#include <charconv>
#include <limits>

namespace Corvane::Conversion {

bool isValidDecimalNumberString(std::string_view text) noexcept {
    return scanNumber(text, ',').isWellFormed();
}

template <std::floating_point Float>
Float SignificantDigits::nearest() const noexcept {
    // No midpoint between two doubles has more than 768 digits, so of the digits after these it only matters whether
    // any is not zero.
    constexpr std::size_t DECIDING_DIGITS = 768;
    char text[DECIDING_DIGITS + 32];
    const std::size_t fromHead = m_head.copy(text, DECIDING_DIGITS);
    const std::size_t fromTail = m_tail.copy(text + fromHead, DECIDING_DIGITS - fromHead);
    char* end = text + fromHead + fromTail;
    if (end == text) {
        return 0;
    }
    if (m_head.find_first_not_of('0', fromHead) != std::string_view::npos ||
        m_tail.find_first_not_of('0', fromTail) != std::string_view::npos) {
        *end++ = '1';
    }
    const std::int64_t exponent = m_point - (end - text);
    *end++ = 'e';
    end = std::to_chars(end, std::end(text), exponent).ptr;

    Float magnitude = 0;
    if (std::from_chars(text, end, magnitude).ec != std::errc()) {
        return m_point > 0 ? std::numeric_limits<Float>::infinity() : 0;
    }
    return magnitude;
}

template float SignificantDigits::nearest() const noexcept;
template double SignificantDigits::nearest() const noexcept;

double nearestDouble(Magnitude magnitude, int exponent) noexcept {
    const DigitText digits(magnitude);
    ScannedNumber number;
    number.integerDigits = digits.view();
    number.exponent = exponent;
    return SignificantDigits(number).nearest<double>();
}

}  // namespace Corvane::Conversion
