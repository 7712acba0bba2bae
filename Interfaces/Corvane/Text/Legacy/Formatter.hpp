// A printf that writes any of the seven encodings and takes string arguments in any of them. It follows no locale.
//
// The format is ISO 8859-1, and a constant: text from outside is only ever an argument. A directive is
// %[flags][width][.precision][h|l|q|L]conversion, with '*' for a width or precision from an `int` argument.
//
//   flags        - + space # 0   as in C, but '0' pads every conversion, also on the right
//                '               width and precision of a string count bytes, not characters
//                =               an `int` argument before the others names the string's `UC::char_encoding`
//   d i o u x X  32 bits; 64 bits with l, q or L
//   p P          a pointer in hexadecimal digits
//   c            one byte
//   s S          a string, without '=' in UTF-8 (s) or little-endian UCS-2 (S); a malformed one prints nothing
//   f F          a `double`; half rounds up; "NaNQ", "+Inf" and "+Den" (subnormal); nothing beyond 249 characters
//   n            stores the bytes written so far; into 64 bits with l or q
//
// Every other conversion (also e and g) is an error.
#pragma once

#include <cstdarg>
#include <cstddef>

#include "Interfaces/Corvane/Text/Legacy/Encoding.hpp"

namespace support::legacy {

/// Returns the bytes written without the terminator, or -1 for an invalid descriptor, a faulty directive, a string
/// that can't be converted, or output that is cut. (A cut in the format's last plain run counts only in UTF-8 and
/// CESU-8, a cut in trailing padding not at all.) The output is always terminated after its last whole character,
/// unless the buffer can't hold a terminator; a `size` of 0 returns 0.
int sp77vsprintfUnicode(const tsp77encoding* encoding, void* buffer, std::size_t size, const char* format,
                        std::va_list arguments) noexcept;
int sp77sprintfUnicode(const tsp77encoding* encoding, void* buffer, std::size_t size, const char* format, ...) noexcept;

/// The same in ASCII.
int sp77vsprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) noexcept;
int sp77sprintf(char* buffer, std::size_t size, const char* format, ...) noexcept;

inline const tsp77encoding* sp77nativeUnicodeEncoding() noexcept {
    return sp77encodingUCS2Native;
}

}  // namespace support::legacy
