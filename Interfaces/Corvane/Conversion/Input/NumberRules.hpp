// Which numbers fit the natural types of TINYINT, SMALLINT, INTEGER, BIGINT, REAL and DOUBLE, and what they become.
#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <utility>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"

namespace Corvane::Conversion {

/// Returns nothing outside the range of an integer `T`. Into a floating-point `T` every integer fits, in one rounding.
template <class T, std::integral Source>
constexpr std::optional<T> narrowNumber(Source value) noexcept {
    if constexpr (std::integral<T>) {
        if (!std::in_range<T>(value)) {
            return std::nullopt;
        }
    }
    return static_cast<T>(value);
}

/// Tests the range first and cuts or rounds then, so that 255.5 and -0.5 are no TINYINT. NaN and infinity never fit.
template <class T>
constexpr std::optional<T> narrowNumber(double value) noexcept {
    // The largest BIGINT is no double: the nearest one is beyond it.
    constexpr double HIGHEST =
        std::same_as<T, std::int64_t> ? 0x1p63 - 0x1p10 : static_cast<double>(std::numeric_limits<T>::max());
    constexpr auto LOWEST = static_cast<double>(std::numeric_limits<T>::lowest());
    return value >= LOWEST && value <= HIGHEST ? std::optional(static_cast<T>(value)) : std::nullopt;
}

/// Returns the integer of this sign and magnitude; nothing without a magnitude and outside the range of BIGINT.
constexpr std::optional<std::int64_t> signedInteger(bool negative, std::optional<Magnitude> magnitude) noexcept {
    constexpr Magnitude HIGHEST = std::numeric_limits<std::int64_t>::max();
    if (!magnitude || *magnitude > HIGHEST + (negative ? 1 : 0)) {
        return std::nullopt;
    }
    const auto bits = static_cast<std::uint64_t>(*magnitude);
    return static_cast<std::int64_t>(negative ? -bits : bits);
}

// Return a number without its fraction, or nothing outside the range of BIGINT.
inline std::optional<std::int64_t> integerPart(const ScannedNumber& number) noexcept {
    return signedInteger(number.negative, SignificantDigits(number).scaled(0));
}
inline std::optional<std::int64_t> integerPart(const Decimal& number) noexcept {
    return signedInteger(number.isNegative(), scaleByPowerOfTen(number.coefficient(), number.exponent(), SIGNED_LIMIT));
}

// Read the usual form of a number in one pass, and return nothing for any other text, which `scanNumber` then judges.

/// An optional minus and 1 to 18 digits.
inline std::optional<std::int64_t> usualInteger(std::string_view text) noexcept {
    const bool negative = text.starts_with('-');
    text.remove_prefix(negative ? 1 : 0);
    if (text.empty() || text.size() > std::numeric_limits<std::int64_t>::digits10) {
        return std::nullopt;
    }
    std::uint64_t value = 0;
    for (; text.size() >= NumberScan::BLOCK; text.remove_prefix(NumberScan::BLOCK)) {
        const std::uint64_t block = NumberScan::loadBlock(text.data());
        if (!NumberScan::hasOnlyDigits(block)) {
            return std::nullopt;
        }
        value = value * NumberScan::BLOCK_LIMIT + NumberScan::joinDigits(block);
    }
    for (const char digit : text) {
        if (!zemtc::ascii::isDigit(digit)) {
            return std::nullopt;
        }
        value = value * 10 + static_cast<unsigned>(digit - '0');
    }
    return static_cast<std::int64_t>(negative ? -value : value);
}

/// A number within the range that has no blanks, no plus and no comma, and ends in a digit.
template <std::floating_point Float>
std::optional<Float> usualFloating(std::string_view text) noexcept {
    if (text.empty() || !zemtc::ascii::isDigit(text.back())) {
        return std::nullopt;
    }
    const char* const end = text.data() + text.size();
    Float value = 0;
    const std::from_chars_result read = std::from_chars(text.data(), end, value);
    return read.ec == std::errc() && read.ptr == end ? std::optional(value) : std::nullopt;
}

/// Returns the `Float` nearest to a well-formed number, or an infinity. A zero keeps its sign.
template <std::floating_point Float>
Float nearestNumber(const ScannedNumber& number) noexcept {
    const auto size = SignificantDigits(number).nearest<Float>();
    return number.negative ? -size : size;
}

/// Returns the nearest double, rounded again for a float, or an infinity. A zero coefficient has no sign.
template <std::floating_point Float>
Float nearestNumber(const Decimal& number) noexcept {
    static_assert(std::numeric_limits<Float>::is_iec559, "a double beyond the range of float becomes infinity");
    const auto size = static_cast<Float>(nearestDouble(number.coefficient(), number.exponent()));
    return number.isNegative() && number.coefficient() != 0 ? -size : size;
}

}  // namespace Corvane::Conversion
