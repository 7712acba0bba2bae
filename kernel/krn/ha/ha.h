// Digests chosen by a number, with HMAC (RFC 2104) and PBKDF2 (RFC 8018) over each of them.
//
// The functions return an `HA_` code, or that of the algorithm (ha_digests.h). They work on the caller's memory and
// allocate nothing. A `hex` or `base64` flag of 1 asks for that text of the digest in the context.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "kernel/krn/ha/ha_digests.h"

#ifdef __cplusplus
extern "C" {
#endif

/// Algorithm ids.
enum {
    HA_MD5 = 42241,
    HA_SHA1 = 42242,
    HA_SHA256 = 42243,
    HA_SHA512 = 42244,
    HA_SHA384 = 42245,
    HA_CRC32 = 49952,
};

enum {
    HA_OK = 0,
    HA_MISSING_ARGUMENT = 1,
    HA_BAD_OUTPUT_LENGTH = 2,
    HA_UNKNOWN_ALGORITHM = 4,
    HA_DIGEST_LONGER_THAN_BLOCK = 5,
    HA_BASE64_FAILED = 6,
};

typedef struct haContext {
    uint32_t blockLength;
    uint32_t digestLength;
    uint32_t algorithm;
    union {
        haBlockState blocks;
        uint32_t crc32;
    } state;
    uint8_t digest[HA_MAX_DIGEST_SIZE];
    char hexDigest[2 * HA_MAX_DIGEST_SIZE + 1];
    uint32_t hexDigestLength;
    uint8_t hmacKey[HA_MAX_BLOCK_SIZE];  ///< The key at the block's length, until the HMAC is finished.
    char base64Digest[89];
    uint32_t base64DigestLength;
} haContext;

/// Clears the context and starts a message.
int haInit(haContext* context, unsigned algorithm);
int haUpdate(haContext* context, const void* data, size_t length);
/// Writes `digest`.
int haFinal(haContext* context);
/// The three steps in one.
int haHashAll(haContext* context, const void* data, size_t length, unsigned algorithm, int hex, int base64);

/// Writes two upper-case digits for each byte, and a blank after every `group` bytes unless that is 0. Returns the
/// number of characters; there is no terminator.
size_t haHexEncodeBlob(const void* data, size_t length, char* output, size_t group);
/// Write `hexDigest` or `base64Digest` of a finished context.
int haHexEncodeDigest(haContext* context);
int haBase64EncodeDigest(haContext* context);

/// The id for a name such as "SHA256" or "sha-256"; 0 when there is none.
unsigned haGetAlgorithm(const char* name, size_t length);
/// Null for an unknown id.
const char* haGetAlgorithmName(unsigned algorithm);

/// The key must not be empty.
int haHMACInit(unsigned algorithm, const void* key, size_t keyLength, haContext* context);
int haHMACUpdate(const void* data, size_t length, haContext* context);
/// Writes `digest` and leaves no trace of the key.
int haHMACFinal(int hex, int base64, haContext* context);
/// The three steps in one. Neither data nor key may be empty.
int haHMACAll(unsigned algorithm, const void* data, size_t length, const void* key, size_t keyLength, int hex,
              int base64, haContext* context);

int haHMACAll_MD5(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[16]);
int haHMACAll_SHA1(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[20]);
int haHMACAll_SHA256(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[32]);
int haHMACAll_SHA384(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[48]);
int haHMACAll_SHA512(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[64]);

/// Neither password nor salt may be empty, and the output is 1 byte to 65535 digests long. 0 iterations count as 1.
int haPBKDF2(unsigned algorithm, const void* password, size_t passwordLength, const void* salt, size_t saltLength,
             uint32_t iterations, size_t outputLength, uint8_t* output);

#ifdef __cplusplus
}
#endif
