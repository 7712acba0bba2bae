// The vocabulary of the character layer: the encodings, and what a scan of a text finds out.
#pragma once

#include <cstddef>

#include "interfaces-common/CorvaneTypes.hpp"

namespace support::UC {

using char_encoding = Corvane_StringEncodingType::Encoding;
using enum Corvane_StringEncodingType::Encoding;

/// Zero bytes that end a text, which is also the size of the encoding's unit. 1 for a number that is no encoding.
constexpr std::size_t terminatorSize(char_encoding encoding) noexcept {
    switch (encoding) {
    case UCS2:
    case UCS2Swapped: return 2;
    case UCS4:
    case UCS4Swapped: return 4;
    default: return 1;
    }
}

/// In place of a length: the text ends at its terminator.
inline constexpr std::size_t zeroTerminated = ~std::size_t{0};

/// The result of scanning a text. The counts cover the whole, well-formed characters before the scan stopped.
struct StringInfo {
    std::size_t characters = 0;
    std::size_t bytes = 0;
    bool terminated = false;  ///< A zero character ended the scan.
    bool corrupted = false;   ///< Malformed UTF-8 or CESU-8 ended the scan.
    bool exhausted = false;   ///< The given byte length ends inside a character.

    bool operator==(const StringInfo&) const = default;
};

}  // namespace support::UC
