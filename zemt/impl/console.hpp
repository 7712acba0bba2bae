// The operating system's share of the console streams. Descriptors are 0 (input), 1 (output) and 2 (error).
#pragma once

#include "zemt/iosfwd.hpp"

namespace zemtc::impl {

/// Writes all of [first, last), waiting where the descriptor is full. Returns the number of bytes written, which is
/// smaller only after an error.
streamsize writeChars(int descriptor, const char* first, const char* last);

/// Reads what is there, at most `size` bytes; 0 at the end of the input and after an error.
streamsize readChars(int descriptor, char* buffer, streamsize size);

}  // namespace zemtc::impl
