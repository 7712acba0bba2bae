// Large numbers as a test writes and reads them, and the answers of known_numbers.py. None of it uses the arithmetic
// that is tested with it.
#pragma once

#include <cstdint>
#include <cstring>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "include/Corvane.h"
#include "testing/hex.hpp"

namespace testing {

/// The two's complement of digits with an optional "-".
inline unsigned __int128 integer128(std::string_view text) {
    unsigned __int128 value = 0;
    for (const char digit : text.substr(text.starts_with('-') ? 1 : 0)) {
        value = value * 10 + static_cast<unsigned>(digit - '0');
    }
    return text.starts_with('-') ? -value : value;
}

inline std::string digitsOf(unsigned __int128 value) {
    return (value > 9 ? digitsOf(value / 10) : "") + static_cast<char>('0' + value % 10);
}

/// The structure of a signed magnitude, such as "-1234".
inline Corvane::SQL_NUMERIC_STRUCT numericOf(std::string_view text, int scale) {
    const bool negative = text.starts_with('-');
    Corvane::SQL_NUMERIC_STRUCT numeric{0, static_cast<std::int8_t>(scale), static_cast<std::uint8_t>(!negative), {}};
    const unsigned __int128 magnitude = integer128(text.substr(negative ? 1 : 0));
    std::memcpy(numeric.val, &magnitude, sizeof magnitude);
    return numeric;
}

/// The decimal of "-15e-1": exactly this sign, coefficient and exponent.
inline Corvane::Decimal decimalOf(const std::string& text) {
    const std::size_t first = text.starts_with('-') ? 1 : 0;
    const std::size_t letter = text.find('e');
    return Corvane::Decimal::fromParts(first == 1, integer128(text.substr(first, letter - first)),
                                       std::stoi(text.substr(letter + 1)));
}

/// A row of known_numbers.inc.
struct KnownNumber {
    std::string source, input;
    int scale = 0;
    std::string fixed, decimal, numeric;

    /// The input's fields between the slashes.
    std::string field(int index) const {
        std::istringstream fields(input);
        std::string text;
        while (std::getline(fields, text, '/') && index-- > 0) {
        }
        return text;
    }
    int number(int index) const { return std::stoi(field(index)); }

    template <class Float>
    Float floating() const {
        const std::uint64_t bits = std::stoull(input, nullptr, 16);
        Float value;
        std::memcpy(&value, &bits, sizeof value);
        return value;
    }
};

inline std::vector<KnownNumber> knownNumbers() {
    std::istringstream table(
#include "testing/known_numbers.inc"
    );
    std::vector<KnownNumber> rows;
    for (KnownNumber row; table >> row.source >> row.input >> row.scale >> row.fixed >> row.decimal >> row.numeric;) {
        rows.push_back(row);
    }
    return rows;
}

}  // namespace testing
