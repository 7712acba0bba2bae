// The compression function of SHA-512 and SHA-384 (FIPS 180-4), callable from C. Buffering and padding are the
// caller's; the digest is the chaining values, each with its most significant byte first.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { ZEMT_SHA512_BLOCK_SIZE = 128, ZEMT_SHA512_DIGEST_SIZE = 64, ZEMT_SHA384_DIGEST_SIZE = 48 };

/// Set the chaining values for a new message. The digest of SHA-384 is the first six of them.
void zemt_sha512_init(uint64_t state[8]);
void zemt_sha384_init(uint64_t state[8]);

/// Mixes `count` blocks of 128 bytes, at any alignment, into the chaining values.
void zemt_sha512_compress(uint64_t state[8], const void* blocks, size_t count);

#ifdef __cplusplus
}
#endif
