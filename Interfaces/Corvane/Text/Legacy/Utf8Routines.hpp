// Scanning UTF-8 and CESU-8, and converting them to and from the other encodings.
//
// The decoders are lenient, and stored data relies on it: unless a routine says otherwise, continuation bytes are not
// checked, and overlong forms, lone surrogates and sequences of five and six bytes pass.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "Interfaces/Corvane/Text/Legacy/Conversion.hpp"

namespace support::legacy {

/// Bytes before the first zero byte, at most `limit`, which may be `UC::ZERO_TERMINATED`.
std::size_t bytesBeforeZero(const void* text, std::size_t limit) noexcept;

/// The operations of the descriptors (see `tsp77encoding`). The scans check continuation bytes; in CESU-8 a high
/// surrogate needs a low one, and the two are one character.
bool sp83UTF8StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept;
bool sp83CESU8StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept;
bool sp83UTF8StringComplete(const void* text, std::size_t length, std::size_t& completeLength) noexcept;
bool sp83UTF8fromASCII(std::uint8_t*& position, std::size_t& room, const char* text, std::size_t length) noexcept;

/// From ISO 8859-1; the result is CESU-8 as well.
Conversion sp83UTF8ConvertFromASCII(Target target, Source source) noexcept;

/// To single bytes. Characters that have none become `replacement` and are counted in `replaced`. A sequence cut by
/// the end of the source is corrupted.
Conversion sp83UTF8toASCII(Target target, Source source, char replacement, std::size_t& replaced,
                           const tsp81_CodePage* codePage) noexcept;
Conversion sp83CESU8toASCII(Target target, Source source, char replacement, std::size_t& replaced,
                            const tsp81_CodePage* codePage) noexcept;

/// Joins surrogate pairs; a high surrogate before anything but a low one is corrupted.
Conversion sp83UTF8ConvertFromUCS2(Target target, Source source, std::endian order) noexcept;
/// Each unit by itself.
Conversion sp83CESU8ConvertFromUCS2(Target target, Source source, std::endian order) noexcept;

/// Values above U+10FFFF become U+FFFD. Others above U+FFFF become a pair from UTF-8, their low 16 bits from CESU-8.
Conversion sp83UTF8ConvertToUCS2(Target target, Source source, std::endian order) noexcept;
Conversion sp83CESU8ConvertToUCS2(Target target, Source source, std::endian order) noexcept;

/// Units from 0x7FFFFFFF on are corrupted.
Conversion sp83UTF8ConvertFromUCS4(Target target, Source source, std::endian order) noexcept;
/// Values above U+10FFFF wrap.
Conversion sp83CESU8ConvertFromUCS4(Target target, Source source, std::endian order) noexcept;

/// A low surrogate is corrupted, except as the second half of a pair in CESU-8, where a high one needs it.
Conversion sp83UTF8ConvertToUCS4(Target target, Source source, std::endian order) noexcept;
Conversion sp83CESU8ConvertToUCS4(Target target, Source source, std::endian order) noexcept;

/// Four bytes become a surrogate pair. Longer sequences, and following bytes with bit 6 set, are corrupted.
Conversion sp83UTF8ConvertToCESU8(Target target, Source source) noexcept;
/// A surrogate pair becomes four bytes. A high surrogate without a low one and sequences above three bytes are
/// corrupted.
Conversion sp83CESU8ConvertToUTF8(Target target, Source source) noexcept;

}  // namespace support::legacy
