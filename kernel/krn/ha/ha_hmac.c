// HMAC and PBKDF2 of ha.h.
#include <string.h>

#include "kernel/flat/big_endian.h"
#include "kernel/flat/secure_clear.h"
#include "kernel/krn/ha/ha.h"

enum { INNER_PAD = 0x36, OUTER_PAD = 0x5C, MAX_PBKDF2_BLOCKS = 65535 };

/// Brings the key to the block's length in `hmacKey` of a context that was just started.
static int haIHMAC_DetermineKey0(haContext* context, const void* key, size_t keyLength) {
    if (context->digestLength > context->blockLength) {
        return HA_DIGEST_LONGER_THAN_BLOCK;
    }
    if (keyLength <= context->blockLength) {
        memcpy(context->hmacKey, key, keyLength);
        return HA_OK;
    }
    haContext hashed;
    const int rc = haHashAll(&hashed, key, keyLength, context->algorithm, 0, 0);
    memcpy(context->hmacKey, hashed.digest, hashed.digestLength);
    SecureClearMemory(&hashed, sizeof hashed);
    return rc;
}

static void xorInto(uint8_t* target, const uint8_t* source, size_t length) {
    for (size_t i = 0; i < length; ++i) {
        target[i] ^= source[i];
    }
}

static void padKey(const haContext* context, uint8_t pad, uint8_t* block) {
    memset(block, pad, context->blockLength);
    xorInto(block, context->hmacKey, context->blockLength);
}

int haHMACInit(unsigned algorithm, const void* key, size_t keyLength, haContext* context) {
    if (key == NULL || keyLength == 0) {
        return HA_MISSING_ARGUMENT;
    }
    int rc = haInit(context, algorithm);
    if (rc == HA_OK) {
        rc = haIHMAC_DetermineKey0(context, key, keyLength);
    }
    if (rc == HA_OK) {
        uint8_t block[HA_MAX_BLOCK_SIZE];
        padKey(context, INNER_PAD, block);
        rc = haUpdate(context, block, context->blockLength);
        SecureClearMemory(block, sizeof block);
    }
    return rc;
}

int haHMACUpdate(const void* data, size_t length, haContext* context) {
    return haUpdate(context, data, length);
}

int haHMACFinal(int hex, int base64, haContext* context) {
    if (context == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    int rc = haFinal(context);
    if (rc == HA_OK) {
        uint8_t outer[HA_MAX_BLOCK_SIZE + HA_MAX_DIGEST_SIZE];
        padKey(context, OUTER_PAD, outer);
        memcpy(outer + context->blockLength, context->digest, context->digestLength);
        rc = haHashAll(context, outer, context->blockLength + context->digestLength, context->algorithm, hex, base64);
        SecureClearMemory(outer, sizeof outer);
    }
    SecureClearMemory(context->hmacKey, sizeof context->hmacKey);
    return rc;
}

int haHMACAll(unsigned algorithm, const void* data, size_t length, const void* key, size_t keyLength, int hex,
              int base64, haContext* context) {
    if (data == NULL || length == 0) {
        return HA_MISSING_ARGUMENT;
    }
    int rc = haHMACInit(algorithm, key, keyLength, context);
    if (rc == HA_OK) {
        rc = haHMACUpdate(data, length, context);
    }
    return rc == HA_OK ? haHMACFinal(hex, base64, context) : rc;
}

static int hmacInto(unsigned algorithm, const void* data, size_t length, const void* key, size_t keyLength,
                    uint8_t* output) {
    if (output == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    haContext context;
    const int rc = haHMACAll(algorithm, data, length, key, keyLength, 0, 0, &context);
    if (rc == HA_OK) {
        memcpy(output, context.digest, context.digestLength);
    }
    SecureClearMemory(&context, sizeof context);
    return rc;
}

int haHMACAll_MD5(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[16]) {
    return hmacInto(HA_MD5, data, length, key, keyLength, output);
}

int haHMACAll_SHA1(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[20]) {
    return hmacInto(HA_SHA1, data, length, key, keyLength, output);
}

int haHMACAll_SHA256(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[32]) {
    return hmacInto(HA_SHA256, data, length, key, keyLength, output);
}

int haHMACAll_SHA384(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[48]) {
    return hmacInto(HA_SHA384, data, length, key, keyLength, output);
}

int haHMACAll_SHA512(const void* data, size_t length, const void* key, size_t keyLength, uint8_t output[64]) {
    return hmacInto(HA_SHA512, data, length, key, keyLength, output);
}

/// The first `length` bytes of block `number` of PBKDF2. `keyed` is an HMAC that was just started with the password.
static int deriveBlock(const haContext* keyed, const void* salt, size_t saltLength, uint32_t number,
                       uint32_t iterations, uint8_t* output, size_t length) {
    uint8_t previous[HA_MAX_DIGEST_SIZE];  // what the next HMAC ends with: first the number, then the last HMAC
    size_t previousLength = sizeof number;
    storeBigEndian32(previous, number);
    memset(output, 0, length);

    haContext context = *keyed;
    int rc = haHMACUpdate(salt, saltLength, &context);
    for (uint32_t done = 0; rc == HA_OK && (done == 0 || done < iterations); ++done) {
        rc = haHMACUpdate(previous, previousLength, &context);
        if (rc == HA_OK) {
            rc = haHMACFinal(0, 0, &context);
        }
        xorInto(output, context.digest, length);
        previousLength = context.digestLength;
        memcpy(previous, context.digest, previousLength);
        context = *keyed;
    }
    SecureClearMemory(previous, sizeof previous);
    SecureClearMemory(&context, sizeof context);
    return rc;
}

int haPBKDF2(unsigned algorithm, const void* password, size_t passwordLength, const void* salt, size_t saltLength,
             uint32_t iterations, size_t outputLength, uint8_t* output) {
    if (outputLength == 0) {
        return HA_BAD_OUTPUT_LENGTH;
    }
    if (salt == NULL || saltLength == 0 || output == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    haContext keyed;
    int rc = haHMACInit(algorithm, password, passwordLength, &keyed);
    if (rc == HA_OK && outputLength > (size_t)MAX_PBKDF2_BLOCKS * keyed.digestLength) {
        rc = HA_BAD_OUTPUT_LENGTH;
    }
    for (uint32_t number = 1; rc == HA_OK && outputLength > 0; ++number) {
        const size_t length = outputLength < keyed.digestLength ? outputLength : keyed.digestLength;
        rc = deriveBlock(&keyed, salt, saltLength, number, iterations, output, length);
        output += length;
        outputLength -= length;
    }
    SecureClearMemory(&keyed, sizeof keyed);
    return rc;
}
