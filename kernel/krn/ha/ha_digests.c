#include "kernel/krn/ha/ha_digests.h"

#include <string.h>

#include "kernel/flat/big_endian.h"
#include "kernel/flat/secure_clear.h"
#include "zemt/impl/checksum/crc32_core.h"
#include "zemt/impl/checksum/md5_core.h"
#include "zemt/impl/checksum/sha1_core.h"
#include "zemt/impl/checksum/sha256_core.h"
#include "zemt/impl/checksum/sha512_core.h"

/// All that tells one digest from another. Its words have 32 bits (narrow) or 64 bits (wide).
typedef struct Digest {
    size_t blockSize;
    size_t digestSize;
    bool littleEndian;
    void (*initNarrow)(uint32_t* chain);
    void (*compressNarrow)(uint32_t* chain, const void* blocks, size_t count);
    void (*initWide)(uint64_t* chain);
    void (*compressWide)(uint64_t* chain, const void* blocks, size_t count);
} Digest;

static const Digest MD5 = {64, 16, true, zemt_md5_init, zemt_md5_compress, NULL, NULL};
static const Digest SHA1 = {64, 20, false, zemt_sha1_init, zemt_sha1_compress, NULL, NULL};
static const Digest SHA256 = {64, 32, false, zemt_sha256_init, zemt_sha256_compress, NULL, NULL};
static const Digest SHA384 = {128, 48, false, NULL, NULL, zemt_sha384_init, zemt_sha512_compress};
static const Digest SHA512 = {128, 64, false, NULL, NULL, zemt_sha512_init, zemt_sha512_compress};

static bool isWide(const Digest* digest) {
    return digest->compressWide != NULL;
}

static void compress(const Digest* digest, haBlockState* state, const void* blocks, size_t count) {
    if (isWide(digest)) {
        digest->compressWide(state->chain.wide, blocks, count);
    } else {
        digest->compressNarrow(state->chain.narrow, blocks, count);
    }
}

static void processBlock(const Digest* digest, haBlockState* state) {
    compress(digest, state, state->block, 1);
    state->blockIndex = 0;
}

static int reset(const Digest* digest, haBlockState* state) {
    if (state == NULL) {
        return HA_DIGEST_BAD_INPUT;
    }
    memset(state, 0, sizeof *state);
    if (isWide(digest)) {
        digest->initWide(state->chain.wide);
    } else {
        digest->initNarrow(state->chain.narrow);
    }
    return HA_DIGEST_OK;
}

/// False when the bit count overflows.
static bool countBytes(const Digest* digest, haBlockState* state, uint64_t length) {
    const uint64_t carry = __builtin_add_overflow(state->bitCountLow, length << 3, &state->bitCountLow);
    const bool overflow = __builtin_add_overflow(state->bitCountHigh, (length >> 61) + carry, &state->bitCountHigh);
    return isWide(digest) ? !overflow : state->bitCountHigh == 0;
}

static int input(const Digest* digest, haBlockState* state, const uint8_t* data, size_t length) {
    if (length == 0) {
        return HA_DIGEST_OK;
    }
    if (state == NULL || data == NULL) {
        return HA_DIGEST_BAD_INPUT;
    }
    if (state->computed) {
        state->corrupted = HA_DIGEST_STATE_ERROR;
    } else if (!countBytes(digest, state, length)) {
        state->corrupted = HA_DIGEST_BAD_INPUT;
    }
    if (state->corrupted != HA_DIGEST_OK) {
        return state->corrupted;
    }

    while (length > 0) {
        const size_t room = digest->blockSize - state->blockIndex;
        size_t taken = length < room ? length : room;
        if (taken == digest->blockSize) {
            taken = length - length % digest->blockSize;
            compress(digest, state, data, taken / digest->blockSize);
        } else {
            memcpy(state->block + state->blockIndex, data, taken);
            state->blockIndex += taken;
            if (taken == room) {
                processBlock(digest, state);
            }
        }
        data += taken;
        length -= taken;
    }
    return HA_DIGEST_OK;
}

/// Ends the message with a one bit, zeros, and its bit count in the last two words of a block.
static void pad(const Digest* digest, haBlockState* state) {
    uint8_t* const end = state->block + digest->blockSize;
    const size_t countSize = isWide(digest) ? 16 : 8;

    state->block[state->blockIndex++] = 0x80;
    memset(state->block + state->blockIndex, 0, digest->blockSize - state->blockIndex);
    if (state->blockIndex > digest->blockSize - countSize) {
        processBlock(digest, state);
        memset(state->block, 0, digest->blockSize);
    }
    if (isWide(digest)) {
        storeBigEndian64(end - 16, state->bitCountHigh);
    }
    storeBigEndian64(end - 8, digest->littleEndian ? __builtin_bswap64(state->bitCountLow) : state->bitCountLow);
    processBlock(digest, state);
    SecureClearMemory(state->block, sizeof state->block);
}

static int result(const Digest* digest, haBlockState* state, uint8_t* output) {
    if (state == NULL || output == NULL) {
        return HA_DIGEST_BAD_INPUT;
    }
    if (state->corrupted != HA_DIGEST_OK) {
        return state->corrupted;
    }
    if (!state->computed) {
        pad(digest, state);
        state->computed = true;
    }

    if (digest->littleEndian) {
        haEncode(output, state->chain.narrow, digest->digestSize);
    } else if (isWide(digest)) {
        for (size_t i = 0; i < digest->digestSize / 8; ++i) {
            storeBigEndian64(output + 8 * i, state->chain.wide[i]);
        }
    } else {
        for (size_t i = 0; i < digest->digestSize / 4; ++i) {
            storeBigEndian32(output + 4 * i, state->chain.narrow[i]);
        }
    }
    return HA_DIGEST_OK;
}

// clang-format off
int haMD5Init(haBlockState* state)     { return reset(&MD5, state); }
int haSHA1Reset(haBlockState* state)   { return reset(&SHA1, state); }
int haSHA256Reset(haBlockState* state) { return reset(&SHA256, state); }
int haSHA384Reset(haBlockState* state) { return reset(&SHA384, state); }
int haSHA512Reset(haBlockState* state) { return reset(&SHA512, state); }

int haMD5Update(haBlockState* state, const void* data, size_t length)   { return input(&MD5, state, data, length); }
int haSHA1Input(haBlockState* state, const void* data, size_t length)   { return input(&SHA1, state, data, length); }
int haSHA256Input(haBlockState* state, const void* data, size_t length) { return input(&SHA256, state, data, length); }
int haSHA384Input(haBlockState* state, const void* data, size_t length) { return input(&SHA384, state, data, length); }
int haSHA512Input(haBlockState* state, const void* data, size_t length) { return input(&SHA512, state, data, length); }

int haMD5Final(haBlockState* state, uint8_t digest[16])     { return result(&MD5, state, digest); }
int haSHA1Result(haBlockState* state, uint8_t digest[20])   { return result(&SHA1, state, digest); }
int haSHA256Result(haBlockState* state, uint8_t digest[32]) { return result(&SHA256, state, digest); }
int haSHA384Result(haBlockState* state, uint8_t digest[48]) { return result(&SHA384, state, digest); }
int haSHA512Result(haBlockState* state, uint8_t digest[64]) { return result(&SHA512, state, digest); }

void haSHA1ProcessMessageBlock(haBlockState* state)   { processBlock(&SHA1, state); }
void haSHA256ProcessMessageBlock(haBlockState* state) { processBlock(&SHA256, state); }
void haSHA384ProcessMessageBlock(haBlockState* state) { processBlock(&SHA384, state); }
void haSHA512ProcessMessageBlock(haBlockState* state) { processBlock(&SHA512, state); }
// clang-format on

void haMD5Transform(uint32_t chain[4], const uint8_t block[64]) {
    zemt_md5_compress(chain, block, 1);
}

void haEncode(uint8_t* output, const uint32_t* words, size_t length) {
    for (size_t i = 0; i < length; ++i) {
        output[i] = (uint8_t)(words[i / 4] >> 8 * (i % 4));
    }
}

int haCRC32Init(uint32_t* state) {
    if (state == NULL) {
        return HA_DIGEST_BAD_INPUT;
    }
    *state = UINT32_MAX;
    return HA_DIGEST_OK;
}

int haCRC32Update(uint32_t* state, const void* data, size_t length) {
    if (length == 0) {
        return HA_DIGEST_OK;
    }
    if (state == NULL || data == NULL) {
        return HA_DIGEST_BAD_INPUT;
    }
    *state = zemt_crc32_update(*state, data, length);
    return HA_DIGEST_OK;
}

int haCRC32Final(const uint32_t* state, uint8_t digest[4]) {
    if (state == NULL || digest == NULL) {
        return HA_DIGEST_BAD_INPUT;
    }
    storeBigEndian32(digest, ~*state);
    return HA_DIGEST_OK;
}
