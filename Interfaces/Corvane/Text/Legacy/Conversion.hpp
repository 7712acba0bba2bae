// What the converters take and return.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace support::legacy {

enum class ConversionResult : int {
    Ok = 0,
    SourceExhausted = 1,  ///< The source ends inside a character; the rest was converted.
    SourceCorrupted = 2,
    TargetExhausted = 3,  ///< The output ends after a whole character.
    NoRoomForTerminator = 4,
    SourceNotConvertible = 5,
    TargetNotUsable = 6,  ///< Not with this source.
    BadParameter = 7,
};

/// A converter stops at the first character that it can't handle, and tells how far it got.
struct Conversion {
    ConversionResult result = ConversionResult::Ok;
    std::size_t consumed = 0;  ///< Bytes of the source.
    std::size_t written = 0;   ///< Bytes of the target.
};

/// Bytes at any alignment. Source and target don't overlap.
using Source = std::span<const std::uint8_t>;
using Target = std::span<std::uint8_t>;

/// The characters of a single-byte encoding. Where a routine gets none, it takes ISO 8859-1.
struct tsp81_CodePage {
    std::uint8_t unused[66];
    std::uint16_t map[256];
};

}  // namespace support::legacy
