// The vocabulary of the character layer: the encodings, and what a scan of a text finds out.
#pragma once

#include <cstddef>

#include "include/Corvane.h"

namespace support::UC {

using char_encoding = Corvane_StringEncodingType::Encoding;

// Not `using enum`: Clang 14 refuses such names as template arguments.
inline constexpr char_encoding Ascii = char_encoding::Ascii;
inline constexpr char_encoding UCS2 = char_encoding::UCS2;
inline constexpr char_encoding UCS2Swapped = char_encoding::UCS2Swapped;
inline constexpr char_encoding UTF8 = char_encoding::UTF8;
inline constexpr char_encoding CESU8 = char_encoding::CESU8;
inline constexpr char_encoding UCS4 = char_encoding::UCS4;
inline constexpr char_encoding UCS4Swapped = char_encoding::UCS4Swapped;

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
inline constexpr std::size_t ZERO_TERMINATED = ~std::size_t{0};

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
