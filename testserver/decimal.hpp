// Decimal numbers of any length, on their way between the wire and SQLite.
#pragma once

#include <optional>

#include "testserver/value.hpp"

namespace testserver {

__extension__ using Unsigned128 = unsigned __int128;

class Decimal {
public:
    Decimal(bool isNegative, Unsigned128 coefficient, int exponent);

    /// Returns nothing unless the text is a number, with or without an exponent and blanks around it.
    static std::optional<Decimal> parse(std::string_view text);

    /// Of an integer, of a finite real's first 15 digits, or of a text or blob that is a number.
    static std::optional<Decimal> of(const Value& value);

    /// Each rounds half away from zero.
    void roundToScale(int scale);
    void roundToDigits(int count);

    bool isNegative() const { return m_isNegative && !m_digits.empty(); }

    /// The number of digits from the first to the last that isn't 0, and the power of ten of that last one.
    int digitCount() const { return static_cast<int>(m_digits.size()); }
    int exponent() const { return m_exponent; }

    /// The number of digits before the point; negative when zeros follow the point.
    int magnitude() const { return digitCount() + m_exponent; }

    /// The digits down to the place of `exponent`, which is at most the own one. They must be no more than 38.
    Unsigned128 coefficient(int exponent) const;

    std::optional<std::int64_t> toInteger() const;
    double toReal() const;

    /// Without an exponent and without trailing zeros in the fraction.
    void writePlain(std::string& text) const;

private:
    Decimal() = default;
    void trim();

    bool m_isNegative = false;
    std::string m_digits;  // neither begins nor ends with 0; none for zero
    int m_exponent = 0;
};

}  // namespace testserver
