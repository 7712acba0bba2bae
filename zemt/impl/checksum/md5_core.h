// The compression function of MD5 (RFC 1321), callable from C. Buffering and padding are the caller's.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { ZEMT_MD5_BLOCK_SIZE = 64, ZEMT_MD5_DIGEST_SIZE = 16 };

/// Sets the chaining values A, B, C, D for a new message.
void zemt_md5_init(uint32_t state[4]);

/// Mixes `count` blocks of 64 bytes, at any alignment, into the chaining values.
void zemt_md5_compress(uint32_t state[4], const void* blocks, size_t count);

#ifdef __cplusplus
}
#endif
