// Base64 in place, with the standard alphabet and padding. The functions return 0, or the number given with them.
#pragma once

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/// The length of the text for `length` bytes. 1: no bytes; 2: no `result`.
int qseceb64l_encbase64_length(size_t length, size_t* result);

/// Replaces the `length` bytes at the start of the buffer by their text, without a terminator.
/// 1: no buffer, or a capacity below 4; 2: no bytes, or more than the capacity; 3: the text does not fit.
int qseceb64_encode_base64(char* buffer, size_t length, size_t capacity, size_t* result);

/// The number of bytes for a text. 1: fewer than 4 characters; 2: no text; 3: no `result`.
int qsecdb64l_decbase64_length(size_t length, const char* text, size_t* result);

/// Replaces the start of a text by its bytes, up to a NUL or the padding. `result` is always the number for the whole
/// text. 1: no text, or fewer than 4 characters; 2: no `result`; 3: a character outside the alphabet.
int qsecdb64_decode_base64(char* text, size_t length, size_t* result);

#ifdef __cplusplus
}
#endif
