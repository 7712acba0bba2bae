// Unsigned 128-bit integers as decimal digits: the arithmetic under all decimal and fixed-point values.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace Corvane::Conversion {

using Magnitude = unsigned __int128;

/// 10^0 to 10^38.
inline constexpr auto POWERS_OF_TEN = [] {
    std::array<Magnitude, 39> powers{1};
    for (std::size_t n = 1; n < powers.size(); ++n) {
        powers[n] = powers[n - 1] * 10;
    }
    return powers;
}();

/// The most digits of which every number fits a signed 128-bit integer, and the first number with more.
inline constexpr int MAX_PRECISION = 38;
inline constexpr Magnitude PRECISION_LIMIT = POWERS_OF_TEN[MAX_PRECISION];

/// 2^127, the first magnitude that a signed 128-bit integer can't hold with either sign.
inline constexpr Magnitude SIGNED_LIMIT = Magnitude{1} << 127U;

/// Returns the number of decimal digits, 0 for zero.
int digitCount(Magnitude magnitude) noexcept;

enum class Rounding { CUT, HALF_UP };

/// Returns `magnitude` times 10^`exponent` as a whole number, or nothing when that is `limit` or more. Any exponent
/// is allowed, and none takes longer than another.
constexpr std::optional<Magnitude> scaleByPowerOfTen(Magnitude magnitude, std::int64_t exponent, Magnitude limit,
                                                     Rounding rounding = Rounding::CUT) noexcept {
    Magnitude result = 0;
    if (magnitude == 0 || exponent < -MAX_PRECISION) {
        return result;  // a 39th digit is 3 at most, and so never rounds up
    }
    if (exponent < 0) {
        const Magnitude divisor = POWERS_OF_TEN[static_cast<std::size_t>(-exponent)];
        result = magnitude / divisor;
        if (rounding == Rounding::HALF_UP && magnitude - result * divisor >= divisor / 2) {
            ++result;
        }
    } else if (exponent > MAX_PRECISION ||
               __builtin_mul_overflow(magnitude, POWERS_OF_TEN[static_cast<std::size_t>(exponent)], &result)) {
        return std::nullopt;
    }
    return result < limit ? std::optional(result) : std::nullopt;
}

/// The decimal digits of a magnitude as characters, without leading zeros. Zero is "0".
class DigitText {
public:
    explicit DigitText(Magnitude magnitude) noexcept;

    /// Returns the digits, which live as long as this object.
    std::string_view view() const noexcept { return {m_text.data() + m_start, m_text.size() - m_start}; }

private:
    std::array<char, MAX_PRECISION + 1> m_text;
    std::size_t m_start;
};

}  // namespace Corvane::Conversion
