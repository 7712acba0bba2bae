// Buffers enciphered in place with DES and triple DES.
//
// A buffer has at least 8 bytes and keeps its length: CBC with a zero vector covers its whole blocks, and the 1 to 7
// bytes after them are XORed with the encryption of the last ciphertext block. Key bytes that are missing count as
// zeros, surplus ones are ignored. Any thread may call these functions, but see `qsecPSetDefaultKey`.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { QSEC_P_KEY_SIZE = 24, QSEC_P_MODIFIER_SIZE = 5 };

/// Single DES.
void qsecebv1__encode_block_v1(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length);
void qsecdbv1__decode_block_v1(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length);

/// Two-key triple DES with inner CBC: three passes of single DES over the whole buffer, each with a chain of its own.
void qsecte__t_encryptiC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length);
void qsectd__t_decryptiC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length);

/// Two-key triple DES with outer CBC, the usual form: one chain around the three steps of each block.
void qsecte__t_encryptoC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length);
void qsectd__t_decryptoC(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length);

/// Three-key triple DES with inner CBC, the cipher of the secure store. The null key (24 zero bytes) stands for the
/// default key. A `modifier` (optional) has `QSEC_P_MODIFIER_SIZE` bytes, which are mixed into the key.
void qsecPEncrypt(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length, const uint8_t* modifier);
void qsecPDecrypt(const uint8_t* key, size_t keyLength, uint8_t* buffer, size_t length, const uint8_t* modifier);

/// Makes a copy of `key` the default key; null brings back the built-in one. For the store's configuration, and not
/// while another thread uses the null key.
void qsecPSetDefaultKey(const uint8_t* key);

/// Single DES under a key that every copy of the library has: it obscures, and protects nothing. Return 0, or 1 for a
/// length below 8.
int qsecedv1_encode_default_v1(uint8_t* buffer, size_t length);
int qsecddv1_decode_default_v1(uint8_t* buffer, size_t length);

#ifdef __cplusplus
}
#endif
