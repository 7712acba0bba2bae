// DES (FIPS 46-3) on single blocks. Any thread may call these functions.
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { QSEC_DES_BLOCK_SIZE = 8, QSEC_DES_KEY_SIZE = 8 };

/// A key schedule: for each round the subkey, six bits to a byte. As secret as the key.
typedef struct qsecdes {
    uint8_t subkeys[16][8];
} qsecdes;

/// Parity bits are ignored.
void qsec_setkey(qsecdes* schedule, const uint8_t key[QSEC_DES_KEY_SIZE]);

/// Encrypt or decrypt a block in place. With a `chain` they take one step of CBC and leave the ciphertext in it.
void do_encode_v1(const qsecdes* schedule, uint8_t block[QSEC_DES_BLOCK_SIZE], uint8_t* chain);
void do_decode_v1(const qsecdes* schedule, uint8_t block[QSEC_DES_BLOCK_SIZE], uint8_t* chain);

#ifdef __cplusplus
}
#endif
