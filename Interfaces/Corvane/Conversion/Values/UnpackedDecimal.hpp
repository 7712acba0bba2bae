// The reader of packed decimals, under `Decimal` and `Fixed16`.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "Interfaces/Corvane/Conversion/Values/Magnitude.hpp"

namespace Corvane::Conversion {

/// The digits of a packed decimal, read as an integer.
struct UnpackedDecimal {
    Magnitude leadingDigits = 0;     ///< The first 38 significant digits.
    std::int64_t droppedDigits = 0;  ///< How many follow them.
    bool exact = true;               ///< Those that follow are zeros.
    bool negative = false;
    bool cleared = false;  ///< All bytes are zero, which counts as the number 0 although it has no sign.
};

/// Reads two digits a byte, high nibble first. The last nibble is the sign: B and D are negative, A, C, E and F
/// positive. When two or more bytes have room for more than `precision` digits, the first nibble is a pad of any value.
/// Returns nothing without bytes, or when a nibble is not what its place asks for.
std::optional<UnpackedDecimal> unpackDecimal(std::span<const std::uint8_t> bytes, int precision) noexcept;

}  // namespace Corvane::Conversion
