// The value of a DECIMAL column.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Values/Magnitude.hpp"
#include "include/Corvane.h"
#include "zemt/iosfwd.hpp"

namespace Corvane {

/// An IEEE 754-2008 decimal128 number in the binary integer (BID) encoding. Its 16 bytes in memory are the wire form.
///
///     bit 127   bits 113 to 126       bits 0 to 112
///     sign      exponent + 6176       coefficient
///
/// The exponent fields from 12288 on are no finite numbers. Nothing here throws or allocates, and all byte forms are
/// little-endian and may lie at any address.
class Decimal {
public:
    using Magnitude = Conversion::Magnitude;

    static constexpr int MAX_DIGITS = 34;
    static constexpr int EXPONENT_BIAS = 6176;
    static constexpr int MIN_EXPONENT = -EXPONENT_BIAS;
    static constexpr int MAX_EXPONENT = 12287 - EXPONENT_BIAS;

    /// Room for every text of `toSimpleString`, and of `toFixedString`, with the terminator.
    static constexpr std::size_t SIMPLE_STRING_SIZE = 45;
    static constexpr std::size_t FIXED_STRING_SIZE = 8200;

    /// All bits clear: a zero with the lowest exponent.
    constexpr Decimal() noexcept = default;

    /// Rounds to exactly 17 significant digits, ties to even. `failed` tells whether the value is no finite number.
    Decimal(double value, bool& failed) noexcept;

    /// Rounds to exactly 7 places after the point, ties to even. `failed` tells whether the value is no finite number
    /// or needs more than 34 digits then.
    Decimal(float value, bool& failed) noexcept;

    /// Returns `value` rounded to 34 digits. An infinity and a NaN stay what they are.
    static Decimal nearest(double value) noexcept;

    static constexpr Decimal fromWords(std::uint64_t high, std::uint64_t low) noexcept {
        Decimal decimal;
        decimal.m_high = high;
        decimal.m_low = low;
        return decimal;
    }

    /// Returns `coefficient` times 10^`exponent`. The coefficient has at most 34 digits; the exponent is in its range.
    static constexpr Decimal fromParts(bool negative, Magnitude coefficient, int exponent) noexcept {
        const auto field = static_cast<std::uint64_t>(std::int64_t{exponent} + EXPONENT_BIAS);
        return fromWords(
            (negative ? SIGN_BIT : 0) | field << EXPONENT_SHIFT | static_cast<std::uint64_t>(coefficient >> 64U),
            static_cast<std::uint64_t>(coefficient));
    }

    /// The same for any coefficient and exponent: trailing zeros are dropped until 34 digits are left. Returns nothing
    /// when that isn't enough or the exponent is then out of range.
    static std::optional<Decimal> exactly(bool negative, Magnitude coefficient, std::int64_t exponent) noexcept;

    static constexpr Decimal infinity(bool negative) noexcept {
        return fromWords((negative ? SIGN_BIT : 0) | 0x7800000000000000U, 0);
    }
    static constexpr Decimal notANumber() noexcept { return fromWords(0x7C00000000000000U, 0); }

    constexpr std::uint64_t high() const noexcept { return m_high; }
    constexpr std::uint64_t low() const noexcept { return m_low; }

    constexpr bool isNegative() const noexcept { return (m_high & SIGN_BIT) != 0; }
    constexpr Magnitude coefficient() const noexcept { return Magnitude{m_high & COEFFICIENT_MASK} << 64U | m_low; }
    constexpr int exponent() const noexcept {
        return static_cast<int>((m_high & ~SIGN_BIT) >> EXPONENT_SHIFT) - EXPONENT_BIAS;
    }

    /// Returns whether the exponent is in its range.
    constexpr bool isFinite() const noexcept { return exponent() <= MAX_EXPONENT; }

    /// Returns true for both infinities, and for the exponent field 12288, which counts as one.
    constexpr bool isInfinity() const noexcept { return combination() == 0x1E || exponent() == MAX_EXPONENT + 1; }
    constexpr bool isNaN() const noexcept { return combination() == 0x1F; }

    /// Returns true for the form that stands for NULL: bits 124 to 126 are set, and it is neither NaN nor infinity.
    constexpr bool isNull() const noexcept { return combination() == 0x1C || combination() == 0x1D; }
    constexpr bool isUnusual() const noexcept { return isInfinity() || isNaN() || isNull(); }

    /// Compares the bits, not the numbers: 1.0 differs from 1.
    bool operator==(const Decimal&) const = default;

    /// Returns the number of digits of the coefficient in these words, 0 for zero.
    static int getDigitCount(std::uint64_t high, std::uint64_t low) noexcept;

    /// Drops the coefficient's trailing zeros as far as the exponent can rise. Zero stays as it is; a value that is not
    /// finite and has coefficient bits becomes the infinity of its sign.
    void normalizeMantissa() noexcept;

    /// Rounds to `scale` places, ties to even. Returns `CORVANE_DATA_TRUNC` when that changed the number, and
    /// `CORVANE_OVERFLOW`, with the value unchanged, when 34 digits are too few.
    Corvane_Retcode rescale(int scale) noexcept;

    /// Read the other encodings: densely packed of 16 and of 8 bytes, and binary of 8 bytes. They return `CORVANE_OK`.
    Corvane_Retcode fromDPD128(const void* source) noexcept;
    Corvane_Retcode fromDPD64(const void* source) noexcept;
    Corvane_Retcode fromSmallDecimal(const void* source) noexcept;

    /// Write them. Those of 8 bytes round to 16 digits, and return `CORVANE_OVERFLOW` without writing when the number
    /// is too large.
    Corvane_Retcode toDPD128(void* target) const noexcept;
    Corvane_Retcode toDPD64(void* target) const noexcept;
    Corvane_Retcode toSmallDecimal(void* target) const noexcept;

    /// Reads a number with the full stop as its separator, cut to 34 digits; blanks may stand around it and before its
    /// exponent, and a zero byte ends it. Every zero becomes +0E0. Returns `CORVANE_NOT_OK` for what is no number (the
    /// value is then NaN) and `CORVANE_OVERFLOW` for one that is too large (infinity).
    Corvane_Retcode fromString(std::string_view text) noexcept;

    /// Reads a packed decimal (see `unpackDecimal`) with the exponent -`scale`. Returns false when it is malformed or
    /// has more than 34 significant digits.
    bool fromPackedDecimal(const void* data, std::size_t length, int digitCount, int scale) noexcept;

    /// Returns "NaN", "inf", "-inf" or "null", and the empty text for every other value.
    std::string_view toUnusualString() const noexcept;

    /// Write a text with its terminator into `buffer`, cut where that is too small, and return it. Unusual values read
    /// as above. For -1.5 and for zero:
    ///
    ///     toSimpleString   -0.15E1   0
    ///     toTraceString    -0.15E1   0.E0 (with its sign and exponent)
    ///     toFixedString    -1.5      0
    std::string_view toSimpleString(std::span<char> buffer) const noexcept;
    std::string_view toTraceString(std::span<char> buffer) const noexcept;
    std::string_view toFixedString(std::span<char> buffer) const noexcept;

private:
    static constexpr std::uint64_t SIGN_BIT = std::uint64_t{1} << 63U;
    static constexpr unsigned EXPONENT_SHIFT = 49;
    static constexpr std::uint64_t COEFFICIENT_MASK = (std::uint64_t{1} << EXPONENT_SHIFT) - 1;

    /// Bits 122 to 126.
    constexpr unsigned combination() const noexcept { return static_cast<unsigned>(m_high >> 58U) & 0x1FU; }

    std::uint64_t m_low = 0;
    std::uint64_t m_high = 0;
};

static_assert(sizeof(Decimal) == 16);

/// Writes the text of `toTraceString`.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Decimal& decimal);

}  // namespace Corvane
