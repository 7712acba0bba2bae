#include "kernel/krn/qsec/qsec.h"

#include <assert.h>
#include <stdbool.h>
#include <string.h>

#include "kernel/flat/secure_clear.h"
#include "kernel/krn/qsec/qsecdes.h"

enum { BLOCK = QSEC_DES_BLOCK_SIZE, KEY = QSEC_DES_KEY_SIZE };

typedef enum Direction { ENCRYPT, DECRYPT } Direction;

// The built-in keys, each enciphered under the key below it. Stored files depend on them.
// clang-format off
static const uint8_t WRAPPED_V1_KEY[KEY]  = {0x18, 0x2A, 0x00, 0xA0, 0xB8, 0xBD, 0xB9, 0x63};
static const uint8_t V1_WRAPPING_KEY[KEY] = {0xAD, 0x7A, 0xCD, 0xB5, 0x98, 0x06, 0xCE, 0x67};

static const uint8_t WRAPPED_DEFAULT_KEY[QSEC_P_KEY_SIZE] = {
    0x8D, 0x25, 0xAD, 0x82, 0xCD, 0xD4, 0x1C, 0x88,
    0x7A, 0xAC, 0xAE, 0x68, 0x37, 0x7D, 0x9D, 0xC7,
    0xC0, 0x42, 0x20, 0x46, 0x0C, 0x2E, 0x0A, 0x70,
};
static const uint8_t DEFAULT_WRAPPING_KEY[2 * KEY] = {
    0xF0, 0x88, 0x1F, 0x33, 0x85, 0xA4, 0xB0, 0xF6,
    0x9B, 0x9B, 0x48, 0x47, 0xB0, 0x0B, 0x34, 0xAB,
};
// clang-format on

static bool hasOwnDefaultKey;
static uint8_t ownDefaultKey[QSEC_P_KEY_SIZE];

/// Cuts a key to `size` bytes, or fills it up with zeros.
static void fitKey(uint8_t* fitted, size_t size, const uint8_t* key, size_t keyLength) {
    memset(fitted, 0, size);
    if (keyLength > 0) {
        memcpy(fitted, key, keyLength < size ? keyLength : size);
    }
}

static void xorInto(uint8_t* target, const uint8_t* source, size_t length) {
    for (size_t i = 0; i < length; ++i) {
        target[i] ^= source[i];
    }
}

// CBC around a block cipher

/// DES under the first key; or, when `triple`, under the first, backwards under the second, and under the first again.
typedef struct BlockCipher {
    bool triple;
    qsecdes first;
    qsecdes second;
} BlockCipher;

static void encryptBlock(const BlockCipher* cipher, uint8_t* block) {
    do_encode_v1(&cipher->first, block, NULL);
    if (cipher->triple) {
        do_decode_v1(&cipher->second, block, NULL);
        do_encode_v1(&cipher->first, block, NULL);
    }
}

static void decryptBlock(const BlockCipher* cipher, uint8_t* block) {
    do_decode_v1(&cipher->first, block, NULL);
    if (cipher->triple) {
        do_encode_v1(&cipher->second, block, NULL);
        do_decode_v1(&cipher->first, block, NULL);
    }
}

static void chainBlocks(const BlockCipher* cipher, Direction direction, uint8_t* buffer, size_t length) {
    uint8_t chain[BLOCK] = {0};
    for (; length >= BLOCK; buffer += BLOCK, length -= BLOCK) {
        if (direction == ENCRYPT) {
            xorInto(buffer, chain, BLOCK);
            encryptBlock(cipher, buffer);
            memcpy(chain, buffer, BLOCK);
        } else {
            uint8_t ciphertext[BLOCK];
            memcpy(ciphertext, buffer, BLOCK);
            decryptBlock(cipher, buffer);
            xorInto(buffer, chain, BLOCK);
            memcpy(chain, ciphertext, BLOCK);
        }
    }
    if (length > 0) {
        encryptBlock(cipher, chain);
        xorInto(buffer, chain, length);
    }
    SecureClearMemory(chain, sizeof chain);
}

static void runPass(bool triple, Direction direction, const uint8_t* key, size_t keyLength, uint8_t* buffer,
                    size_t length) {
    assert(buffer != NULL && length >= BLOCK);
    uint8_t keys[2 * KEY];
    fitKey(keys, sizeof keys, key, keyLength);
    BlockCipher cipher = {.triple = triple};
    qsec_setkey(&cipher.first, keys);
    if (triple) {
        qsec_setkey(&cipher.second, keys + KEY);
    }
    chainBlocks(&cipher, direction, buffer, length);
    SecureClearMemory(keys, sizeof keys);
    SecureClearMemory(&cipher, sizeof cipher);
}

void qsecebv1__encode_block_v1(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    runPass(false, ENCRYPT, key, keyLength, buffer, length);
}

void qsecdbv1__decode_block_v1(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    runPass(false, DECRYPT, key, keyLength, buffer, length);
}

void qsecte__t_encryptoC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    runPass(true, ENCRYPT, key, keyLength, buffer, length);
}

void qsectd__t_decryptoC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    runPass(true, DECRYPT, key, keyLength, buffer, length);
}

// Inner CBC

/// Wipes the keys when it is done.
static void runThreePasses(Direction direction, uint8_t keys[3 * KEY], uint8_t* buffer, size_t length) {
    if (direction == ENCRYPT) {
        qsecebv1__encode_block_v1(keys, KEY, buffer, length);
        qsecdbv1__decode_block_v1(keys + KEY, KEY, buffer, length);
        qsecebv1__encode_block_v1(keys + 2 * KEY, KEY, buffer, length);
    } else {
        qsecdbv1__decode_block_v1(keys + 2 * KEY, KEY, buffer, length);
        qsecebv1__encode_block_v1(keys + KEY, KEY, buffer, length);
        qsecdbv1__decode_block_v1(keys, KEY, buffer, length);
    }
    SecureClearMemory(keys, 3 * KEY);
}

static void runWithTwoKeys(Direction direction, const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    uint8_t keys[3 * KEY];
    fitKey(keys, 2 * KEY, key, keyLength);
    memcpy(keys + 2 * KEY, keys, KEY);
    runThreePasses(direction, keys, buffer, length);
}

void qsecte__t_encryptiC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    runWithTwoKeys(ENCRYPT, key, keyLength, buffer, length);
}

void qsectd__t_decryptiC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length) {
    runWithTwoKeys(DECRYPT, key, keyLength, buffer, length);
}

static void getDefaultKey(uint8_t keys[QSEC_P_KEY_SIZE]) {
    if (hasOwnDefaultKey) {
        memcpy(keys, ownDefaultKey, QSEC_P_KEY_SIZE);
    } else {
        memcpy(keys, WRAPPED_DEFAULT_KEY, QSEC_P_KEY_SIZE);
        qsectd__t_decryptoC(DEFAULT_WRAPPING_KEY, sizeof DEFAULT_WRAPPING_KEY, keys, QSEC_P_KEY_SIZE);
    }
}

static void modifyKeys(uint8_t keys[QSEC_P_KEY_SIZE], const uint8_t* modifier) {
    uint8_t* const k1 = keys;
    uint8_t* const k2 = keys + KEY;
    uint8_t* const k3 = keys + 2 * KEY;
    k1[1] ^= modifier[0] & 0xF0;
    k1[6] ^= modifier[0] & 0x0F;
    k1[7] ^= modifier[3] & 0xF0;
    k2[2] ^= modifier[1] & 0xF0;
    k2[5] ^= modifier[1] & 0x0F;
    k3[0] ^= modifier[4] & 0x0F;
    k3[3] ^= modifier[2] & 0xF0;
    k3[4] ^= modifier[2] & 0x0F;
}

static void runWithThreeKeys(Direction direction, const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length,
                             const uint8_t* modifier) {
    static const uint8_t NULL_KEY[QSEC_P_KEY_SIZE] = {0};
    uint8_t keys[QSEC_P_KEY_SIZE];
    fitKey(keys, sizeof keys, key, keyLength);
    if (memcmp(keys, NULL_KEY, sizeof keys) == 0) {
        getDefaultKey(keys);
    }
    if (modifier != NULL) {
        modifyKeys(keys, modifier);
    }
    runThreePasses(direction, keys, buffer, length);
}

void qsecPEncrypt(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length, const uint8_t* modifier) {
    runWithThreeKeys(ENCRYPT, key, keyLength, buffer, length, modifier);
}

void qsecPDecrypt(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length, const uint8_t* modifier) {
    runWithThreeKeys(DECRYPT, key, keyLength, buffer, length, modifier);
}

void qsecPSetDefaultKey(const uint8_t* key) {
    hasOwnDefaultKey = key != NULL;
    fitKey(ownDefaultKey, sizeof ownDefaultKey, key, hasOwnDefaultKey ? QSEC_P_KEY_SIZE : 0);
}

// The default-v1 encoding

static int runWithV1Key(Direction direction, uint8_t* buffer, size_t length) {
    if (length < BLOCK) {
        return 1;
    }
    uint8_t key[KEY];
    memcpy(key, WRAPPED_V1_KEY, KEY);
    qsecdbv1__decode_block_v1(V1_WRAPPING_KEY, KEY, key, KEY);
    runPass(false, direction, key, KEY, buffer, length);
    SecureClearMemory(key, sizeof key);
    return 0;
}

int qsecedv1_encode_default_v1(uint8_t* buffer, size_t length) {
    return runWithV1Key(ENCRYPT, buffer, length);
}

int qsecddv1_decode_default_v1(uint8_t* buffer, size_t length) {
    return runWithV1Key(DECRYPT, buffer, length);
}
