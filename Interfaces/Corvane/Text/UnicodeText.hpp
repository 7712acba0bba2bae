// Converting, measuring and formatting text in the seven encodings. Nothing here keeps state or follows a locale.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <string_view>

#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "zemt/unicode.hpp"

namespace support::UC {

/// `source_corrupted` here also stands for encodings that don't convert into each other, and for bad arguments.
using zemtc::UC::conversion_result;
using enum zemtc::UC::conversion_result;

/// Converts as many whole characters as are sound and fit. The optional out lengths get the bytes written (with the
/// terminator) and consumed.
///
/// With `terminate` the output is terminated whatever the result. A target smaller than a terminator is a bad
/// argument. One that holds just the terminator gets it; for any but an empty text it then counts as exhausted, and the
/// out lengths are left alone.
conversion_result convertString(char_encoding targetEncoding, void* target, std::size_t targetSize,
                                std::size_t* targetLength, bool terminate, char_encoding sourceEncoding,
                                const void* source, std::size_t sourceLength, std::size_t* sourceConsumed) noexcept;

/// Writes one terminator at `buffer`.
void terminateString(char_encoding encoding, void* buffer) noexcept;

/// Scans `text` up to a zero character, a malformed one or `length`, which counts bytes or characters or is
/// `ZERO_TERMINATED`. A null text is empty. Throws `invalid_character_encoding` for a number that is no encoding.
StringInfo stringInfo(char_encoding encoding, const void* text, std::size_t length, bool lengthInBytes);

/// Bytes that the text takes in UTF-8 or CESU-8; a character that can't be decoded counts 1 and ends the count.
/// Throw `invalid_character_encoding` for UCS-4 and unknown encodings.
std::size_t utf8ByteLength(char_encoding encoding, const void* text, std::size_t byteLength);
std::size_t cesu8ByteLength(char_encoding encoding, const void* text, std::size_t byteLength);

/// Returns where the character begins to which the byte at `offset` belongs, in UTF-8 or CESU-8, where it may be a pair
/// of surrogates. Text that is cut there doesn't end in half a character. After the text it is the text's length.
std::size_t startOfCharacter(std::string_view text, std::size_t offset) noexcept;

/// Characters of a zero-terminated text in UTF-8 (N = 4) or CESU-8 (N = 5), as `char_iterator<N>` steps over them.
template <int N>
std::size_t string_charlen(const char* text) noexcept;

/// Formats into a buffer of `size` bytes in `encoding` (the directives are described in Legacy/Formatter.hpp). Returns
/// the bytes written without the terminator, or a negative number when the text is cut or a directive fails.
int snprintf_unicode(char_encoding encoding, void* buffer, std::size_t size, const char* format, ...) noexcept;
int vsnprintf_unicode(char_encoding encoding, void* buffer, std::size_t size, const char* format,
                      std::va_list arguments) noexcept;

}  // namespace support::UC
