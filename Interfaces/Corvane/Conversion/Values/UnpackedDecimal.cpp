#include "Interfaces/Corvane/Conversion/Values/UnpackedDecimal.hpp"

#include <algorithm>
#include <utility>

namespace Corvane::Conversion {

std::optional<UnpackedDecimal> unpackDecimal(std::span<const std::uint8_t> bytes, int precision) noexcept {
    if (bytes.empty()) {
        return std::nullopt;
    }
    UnpackedDecimal number;
    const unsigned sign = bytes.back() & 0xFU;
    if (sign <= 9) {
        number.cleared = std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0; });
        return number.cleared ? std::optional(number) : std::nullopt;
    }
    number.negative = sign == 0xB || sign == 0xD;

    const std::size_t nibbles = 2 * bytes.size() - 1;
    const bool padded = bytes.size() > 1 && std::cmp_less(precision, nibbles);
    for (std::size_t place = padded ? 1 : 0; place < nibbles; ++place) {
        const unsigned digit = place % 2 == 0 ? bytes[place / 2] >> 4U : bytes[place / 2] & 0xFU;
        if (digit > 9) {
            return std::nullopt;
        }
        if (number.leadingDigits < PRECISION_LIMIT / 10) {
            number.leadingDigits = number.leadingDigits * 10 + digit;
        } else {
            ++number.droppedDigits;
            number.exact = number.exact && digit == 0;
        }
    }
    return number;
}

}  // namespace Corvane::Conversion
