// MD5, SHA-1, SHA-256, SHA-384, SHA-512 and CRC-32 with the interfaces of their standards' reference code. ha.h offers
// them after one context.
//
// A state is reset, takes input any number of times, and gives its result, again and again if asked. The functions
// return an `HA_DIGEST_` code and allocate nothing.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    HA_DIGEST_OK = 0,
    HA_DIGEST_BAD_INPUT = 1,    ///< An argument is missing, or the message is too long for its bit count.
    HA_DIGEST_STATE_ERROR = 3,  ///< Input after the result was taken.
};

enum { HA_MAX_BLOCK_SIZE = 128, HA_MAX_DIGEST_SIZE = 64 };

/// The state of a digest that works on blocks.
typedef struct haBlockState {
    union {
        uint32_t narrow[8];
        uint64_t wide[8];  ///< SHA-384 and SHA-512
    } chain;
    uint64_t bitCountLow;
    uint64_t bitCountHigh;  ///< Stays 0 but for SHA-384 and SHA-512.
    uint8_t block[HA_MAX_BLOCK_SIZE];
    size_t blockIndex;  ///< Bytes waiting in `block`.
    bool computed;
    int corrupted;  ///< The code of a failed input, which every later call repeats.
} haBlockState;

int haMD5Init(haBlockState* state);
int haMD5Update(haBlockState* state, const void* data, size_t length);
int haMD5Final(haBlockState* state, uint8_t digest[16]);
/// Mixes one block into the chaining values.
void haMD5Transform(uint32_t chain[4], const uint8_t block[64]);
/// Writes `length` bytes of the words, each with its least significant byte first.
void haEncode(uint8_t* output, const uint32_t* words, size_t length);

int haSHA1Reset(haBlockState* state);
int haSHA1Input(haBlockState* state, const void* data, size_t length);
int haSHA1Result(haBlockState* state, uint8_t digest[20]);

int haSHA256Reset(haBlockState* state);
int haSHA256Input(haBlockState* state, const void* data, size_t length);
int haSHA256Result(haBlockState* state, uint8_t digest[32]);

int haSHA384Reset(haBlockState* state);
int haSHA384Input(haBlockState* state, const void* data, size_t length);
int haSHA384Result(haBlockState* state, uint8_t digest[48]);

int haSHA512Reset(haBlockState* state);
int haSHA512Input(haBlockState* state, const void* data, size_t length);
int haSHA512Result(haBlockState* state, uint8_t digest[64]);

/// Mix the state's `block` into its chaining values and empty it.
void haSHA1ProcessMessageBlock(haBlockState* state);
void haSHA256ProcessMessageBlock(haBlockState* state);
void haSHA384ProcessMessageBlock(haBlockState* state);
void haSHA512ProcessMessageBlock(haBlockState* state);

/// The result is the checksum with its most significant byte first.
int haCRC32Init(uint32_t* state);
int haCRC32Update(uint32_t* state, const void* data, size_t length);
int haCRC32Final(const uint32_t* state, uint8_t digest[4]);

#ifdef __cplusplus
}
#endif
