// The values of FIXED8, FIXED12 and FIXED16 columns: integers that hold a number times 10^scale.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Conversion/Values/Magnitude.hpp"
#include "include/Corvane.h"
#include "zemt/iosfwd.hpp"

namespace Corvane {

struct Fixed8 {
    std::int64_t value = 0;

    /// See `Fixed16::hasMoreDigitThan`.
    bool hasMoreDigitThan(unsigned count) const noexcept;
};

struct Fixed12 {
    std::array<std::uint8_t, 12> bytes{};  ///< Two's complement, little-endian.
};

/// A signed 128-bit integer, through which all three widths are converted. Its 16 bytes in memory are the wire form,
/// and the first 8 or 12 of them that of a narrower value that fits. The scale is not stored.
///
/// A conversion returns `CORVANE_NOT_OK` for malformed data and for a scale outside 0 to 38, and `CORVANE_OVERFLOW` for
/// a number that doesn't fit; unless said otherwise, that is one of more than 38 digits. Digits below the scale are
/// cut. Nothing here throws or allocates.
class Fixed16 {
public:
    using Magnitude = Conversion::Magnitude;
    using Integer = __int128;

    /// Room for the digits of every value, and for every text of `toString` with its terminator.
    static constexpr std::size_t MAX_DIGITS = 39;
    static constexpr std::size_t STRING_SIZE = 42;

    static constexpr bool isValidScale(int scale) noexcept { return scale >= 0 && scale <= Conversion::MAX_PRECISION; }

    constexpr Fixed16() noexcept = default;
    constexpr explicit Fixed16(Integer unscaled) noexcept : m_value(unscaled) {}

    constexpr Integer unscaled() const noexcept { return m_value; }
    constexpr bool isNegative() const noexcept { return m_value < 0; }
    constexpr Magnitude magnitude() const noexcept {
        return isNegative() ? -static_cast<Magnitude>(m_value) : static_cast<Magnitude>(m_value);
    }

    /// Returns whether the value is a two's complement number of `width` bytes, 1 to 16.
    constexpr bool fitsWidth(std::size_t width) const noexcept {
        const Integer signs = m_value >> (8 * width - 1);
        return signs == 0 || signs == -1;
    }

    bool operator==(const Fixed16&) const = default;

    void fromFixed8(Fixed8 narrow) noexcept { m_value = narrow.value; }
    void fromFixed12(const Fixed12& narrow) noexcept;

    /// Takes the integer with this sign and magnitude. Overflows from 2^127.
    Corvane_Retcode fromInteger(bool negative, std::uint64_t magnitude, int scale) noexcept {
        if (!isValidScale(scale)) {
            return CORVANE_NOT_OK;
        }
        return assign(negative, Conversion::scaleByPowerOfTen(magnitude, scale, Conversion::SIGNED_LIMIT));
    }

    /// Takes `digits` (the values 0 to 9, most significant first) times 10^`exponent`; `round` rounds half up.
    Corvane_Retcode fromDigits(const std::uint8_t* digits, int count, int exponent, bool round) noexcept;

    /// Infinity, NaN and the NULL form overflow; `round` rounds half away from zero.
    Corvane_Retcode fromBid(const Decimal& decimal, int scale, bool round) noexcept;

    /// Round the exact value to 34 digits, then half away from zero at the scale. Infinity and NaN overflow.
    Corvane_Retcode fromDouble(double value, int scale) noexcept;
    Corvane_Retcode fromFloat(float value, int scale) noexcept { return fromDouble(value, scale); }

    /// Reads the (`digitCount` + 2) / 2 bytes of a packed decimal (see `unpackDecimal`). Any scales are allowed. A
    /// count from -3 to -1 gives 0.
    Corvane_Retcode fromPackedDecimal(const void* data, int digitCount, int sourceScale, int targetScale) noexcept;

    /// `sourceScale` may be any number, or `SQLNumeric::OWN_SCALE`. Overflows from 2^127.
    Corvane_Retcode fromODBCNumeric(const SQL_NUMERIC_STRUCT& numeric, int sourceScale, int targetScale) noexcept;

    /// Reads a number whose separator is the full stop or `separator`. Blanks may stand around it and before its
    /// exponent, a zero byte ends it, and it needs no digits: "." and "E5" are 0. An exponent beyond 32767 overflows,
    /// whatever its sign. Wide text is narrowed by the caller.
    Corvane_Retcode fromString(std::string_view text, int scale, char separator = '.') noexcept;

    /// Writes the digits of the magnitude as the values 0 to 9 and returns their number; zero has one.
    int getDigits(std::span<std::uint8_t, MAX_DIGITS> digits) const noexcept;

    /// Returns whether the magnitude has more than `count` digits. Always true for 0, never above 38.
    bool hasMoreDigitThan(unsigned count) const noexcept;

    /// Keeps the first 34 digits, rounded half up unless they are all nines. Returns how many were dropped.
    int roundToNearest34Digits() noexcept;

    /// Rounds to 34 digits as above and drops trailing zeros.
    Corvane_Retcode to(Decimal& decimal, int scale) const noexcept;

    /// Write that `Decimal` in its four encodings, of 16, 16, 8 and 8 bytes.
    Corvane_Retcode toBID(void* target, int scale) const noexcept;
    Corvane_Retcode toDPD128(void* target, int scale) const noexcept;
    Corvane_Retcode toDPD64(void* target, int scale) const noexcept;
    Corvane_Retcode toSmallDecimal(void* target, int scale) const noexcept;

    /// Fills `numeric` at the scale that it already holds, with the precision 38. Scaling up overflows from 2^127.
    Corvane_Retcode to(SQL_NUMERIC_STRUCT& numeric, int scale) const noexcept;

    Corvane_Retcode to(double& value, int scale) const noexcept;

    /// Rounds through a double. All but zero overflows unless it lies strictly between the smallest and the largest
    /// normal float.
    Corvane_Retcode to(float& value, int scale) const noexcept;

    /// Writes the number with exactly `scale` places: "-0.050". A zero byte follows where there is room; `terminate`
    /// reserves that room. `fullLength`, unless null, receives the length of the whole text. Returns
    /// `CORVANE_DATA_TRUNC` when the text was cut.
    Corvane_Retcode toString(std::span<char> buffer, std::int64_t* fullLength, bool terminate,
                             int scale) const noexcept;

private:
    /// Takes the result of a scaling; without one the value is 0 and the result an overflow.
    Corvane_Retcode assign(bool negative, std::optional<Magnitude> magnitude) noexcept {
        const Magnitude bits = magnitude.value_or(0);
        m_value = static_cast<Integer>(negative ? -bits : bits);
        return magnitude ? CORVANE_OK : CORVANE_OVERFLOW;
    }

    Integer m_value = 0;
};

static_assert(sizeof(Fixed8) == 8 && sizeof(Fixed12) == 12 && sizeof(Fixed16) == 16);

/// Write the unscaled integer.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Fixed16& value);
zemtc::ostream& operator<<(zemtc::ostream& stream, const Fixed12& value);
zemtc::ostream& operator<<(zemtc::ostream& stream, const Fixed8& value);

}  // namespace Corvane
