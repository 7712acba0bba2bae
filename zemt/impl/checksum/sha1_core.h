// The compression function of SHA-1 (FIPS 180-4), callable from C. Buffering and padding are the caller's; the
// digest is the chaining values, each with its most significant byte first.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { ZEMT_SHA1_BLOCK_SIZE = 64, ZEMT_SHA1_DIGEST_SIZE = 20 };

/// Sets the chaining values for a new message.
void zemt_sha1_init(uint32_t state[5]);

/// Mixes `count` blocks of 64 bytes, at any alignment, into the chaining values. Uses the processor's instructions
/// where it has them.
void zemt_sha1_compress(uint32_t state[5], const void* blocks, size_t count);

/// The same without those instructions.
void zemt_sha1_compress_portable(uint32_t state[5], const void* blocks, size_t count);

#ifdef __cplusplus
}
#endif
