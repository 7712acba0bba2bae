#include "kernel/krn/ha/ha.h"

#include <string.h>

#include "kernel/krn/ha/haxxenc.h"

typedef struct Algorithm {
    unsigned id;
    const char* name;
    uint32_t blockLength;
    uint32_t digestLength;
    // Null for CRC-32, whose state is of another type.
    int (*reset)(haBlockState* state);
    int (*input)(haBlockState* state, const void* data, size_t length);
    int (*result)(haBlockState* state, uint8_t* digest);
} Algorithm;

static const Algorithm ALGORITHMS[] = {
    {HA_MD5, "MD5", 64, 16, haMD5Init, haMD5Update, haMD5Final},
    {HA_SHA1, "SHA1", 64, 20, haSHA1Reset, haSHA1Input, haSHA1Result},
    {HA_SHA256, "SHA256", 64, 32, haSHA256Reset, haSHA256Input, haSHA256Result},
    {HA_SHA512, "SHA512", 128, 64, haSHA512Reset, haSHA512Input, haSHA512Result},
    {HA_SHA384, "SHA384", 128, 48, haSHA384Reset, haSHA384Input, haSHA384Result},
    {HA_CRC32, "CRC32", 4, 4, NULL, NULL, NULL},
};

enum { ALGORITHM_COUNT = sizeof ALGORITHMS / sizeof *ALGORITHMS };

static const Algorithm* findAlgorithm(unsigned id) {
    for (size_t i = 0; i < ALGORITHM_COUNT; ++i) {
        if (ALGORITHMS[i].id == id) {
            return &ALGORITHMS[i];
        }
    }
    return NULL;
}

int haInit(haContext* context, unsigned algorithm) {
    if (context == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    memset(context, 0, sizeof *context);
    const Algorithm* const chosen = findAlgorithm(algorithm);
    if (chosen == NULL) {
        return HA_UNKNOWN_ALGORITHM;
    }
    context->blockLength = chosen->blockLength;
    context->digestLength = chosen->digestLength;
    context->algorithm = algorithm;
    return algorithm == HA_CRC32 ? haCRC32Init(&context->state.crc32) : chosen->reset(&context->state.blocks);
}

int haUpdate(haContext* context, const void* data, size_t length) {
    if (length == 0) {
        return HA_OK;
    }
    if (context == NULL || data == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    const Algorithm* const chosen = findAlgorithm(context->algorithm);
    if (chosen == NULL) {
        return HA_UNKNOWN_ALGORITHM;
    }
    return chosen->id == HA_CRC32 ? haCRC32Update(&context->state.crc32, data, length)
                                  : chosen->input(&context->state.blocks, data, length);
}

int haFinal(haContext* context) {
    if (context == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    const Algorithm* const chosen = findAlgorithm(context->algorithm);
    if (chosen == NULL) {
        return HA_UNKNOWN_ALGORITHM;
    }
    return chosen->id == HA_CRC32 ? haCRC32Final(&context->state.crc32, context->digest)
                                  : chosen->result(&context->state.blocks, context->digest);
}

int haHashAll(haContext* context, const void* data, size_t length, unsigned algorithm, int hex, int base64) {
    int rc = haInit(context, algorithm);
    if (rc == HA_OK) {
        rc = haUpdate(context, data, length);
    }
    if (rc == HA_OK) {
        rc = haFinal(context);
    }
    if (rc == HA_OK && hex == 1) {
        rc = haHexEncodeDigest(context);
    }
    if (rc == HA_OK && base64 == 1) {
        rc = haBase64EncodeDigest(context);
    }
    return rc;
}

size_t haHexEncodeBlob(const void* data, size_t length, char* output, size_t group) {
    static const char DIGITS[] = "0123456789ABCDEF";
    const uint8_t* const bytes = data;
    size_t written = 0;
    for (size_t i = 0; i < length; ++i) {
        output[written++] = DIGITS[bytes[i] >> 4];
        output[written++] = DIGITS[bytes[i] & 0x0F];
        if (group != 0 && (i + 1) % group == 0) {
            output[written++] = ' ';
        }
    }
    return written;
}

int haHexEncodeDigest(haContext* context) {
    if (context == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    context->hexDigestLength = (uint32_t)haHexEncodeBlob(context->digest, context->digestLength, context->hexDigest, 0);
    context->hexDigest[context->hexDigestLength] = '\0';
    return HA_OK;
}

int haBase64EncodeDigest(haContext* context) {
    if (context == NULL) {
        return HA_MISSING_ARGUMENT;
    }
    size_t written = 0;
    memset(context->base64Digest, 0, sizeof context->base64Digest);
    const int rc = haEncBase64UC(context->digest, context->digestLength, HA_BASE64_UC, 0, NULL, context->base64Digest,
                                 sizeof context->base64Digest - 1, &written);
    context->base64DigestLength = (uint32_t)written;
    return rc == HA_ENC_OK ? HA_OK : HA_BASE64_FAILED;
}

/// Whether `name` is `canonical` with its letters in any case and perhaps a hyphen before its digits.
static bool isSpellingOf(const char* canonical, const char* name, size_t length) {
    const size_t letters = strcspn(canonical, "0123456789");
    const size_t digits = strlen(canonical + letters);
    const bool hyphenated = length == letters + 1 + digits && name[letters] == '-';
    if (!hyphenated && length != letters + digits) {
        return false;
    }
    for (size_t i = 0; i < letters; ++i) {
        if (name[i] != canonical[i] && name[i] != canonical[i] - 'A' + 'a') {
            return false;
        }
    }
    return memcmp(name + length - digits, canonical + letters, digits) == 0;
}

unsigned haGetAlgorithm(const char* name, size_t length) {
    for (size_t i = 0; name != NULL && i < ALGORITHM_COUNT; ++i) {
        if (isSpellingOf(ALGORITHMS[i].name, name, length)) {
            return ALGORITHMS[i].id;
        }
    }
    return 0;
}

const char* haGetAlgorithmName(unsigned algorithm) {
    const Algorithm* const chosen = findAlgorithm(algorithm);
    return chosen != NULL ? chosen->name : NULL;
}
