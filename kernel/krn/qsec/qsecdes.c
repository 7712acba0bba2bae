#include "kernel/krn/qsec/qsecdes.h"

#include <pthread.h>
#include <stdbool.h>
#include <stddef.h>

#include "kernel/flat/big_endian.h"

// The standard's tables. A selection lists, for each output bit, the input bit that it takes; bit 1 is the highest.

// clang-format off
static const uint8_t IP[64] = {
    58, 50, 42, 34, 26, 18, 10, 2,   60, 52, 44, 36, 28, 20, 12, 4,
    62, 54, 46, 38, 30, 22, 14, 6,   64, 56, 48, 40, 32, 24, 16, 8,
    57, 49, 41, 33, 25, 17,  9, 1,   59, 51, 43, 35, 27, 19, 11, 3,
    61, 53, 45, 37, 29, 21, 13, 5,   63, 55, 47, 39, 31, 23, 15, 7,
};

static const uint8_t IP_INVERSE[64] = {
    40, 8, 48, 16, 56, 24, 64, 32,   39, 7, 47, 15, 55, 23, 63, 31,
    38, 6, 46, 14, 54, 22, 62, 30,   37, 5, 45, 13, 53, 21, 61, 29,
    36, 4, 44, 12, 52, 20, 60, 28,   35, 3, 43, 11, 51, 19, 59, 27,
    34, 2, 42, 10, 50, 18, 58, 26,   33, 1, 41,  9, 49, 17, 57, 25,
};

static const uint8_t P[32] = {
    16, 7, 20, 21,   29, 12, 28, 17,    1, 15, 23, 26,    5, 18, 31, 10,
     2, 8, 24, 14,   32, 27,  3,  9,   19, 13, 30,  6,   22, 11,  4, 25,
};

static const uint8_t PC1[56] = {
    57, 49, 41, 33, 25, 17,  9,    1, 58, 50, 42, 34, 26, 18,
    10,  2, 59, 51, 43, 35, 27,   19, 11,  3, 60, 52, 44, 36,
    63, 55, 47, 39, 31, 23, 15,    7, 62, 54, 46, 38, 30, 22,
    14,  6, 61, 53, 45, 37, 29,   21, 13,  5, 28, 20, 12,  4,
};

static const uint8_t PC2[48] = {
    14, 17, 11, 24,  1,  5,    3, 28, 15,  6, 21, 10,
    23, 19, 12,  4, 26,  8,   16,  7, 27, 20, 13,  2,
    41, 52, 31, 37, 47, 55,   30, 40, 51, 45, 33, 48,
    44, 49, 39, 56, 34, 53,   46, 42, 50, 36, 29, 32,
};

static const uint8_t ROTATIONS[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};

static const uint8_t S_BOXES[8][4][16] = {
    {{14,  4, 13,  1,  2, 15, 11,  8,  3, 10,  6, 12,  5,  9,  0,  7},
     { 0, 15,  7,  4, 14,  2, 13,  1, 10,  6, 12, 11,  9,  5,  3,  8},
     { 4,  1, 14,  8, 13,  6,  2, 11, 15, 12,  9,  7,  3, 10,  5,  0},
     {15, 12,  8,  2,  4,  9,  1,  7,  5, 11,  3, 14, 10,  0,  6, 13}},
    {{15,  1,  8, 14,  6, 11,  3,  4,  9,  7,  2, 13, 12,  0,  5, 10},
     { 3, 13,  4,  7, 15,  2,  8, 14, 12,  0,  1, 10,  6,  9, 11,  5},
     { 0, 14,  7, 11, 10,  4, 13,  1,  5,  8, 12,  6,  9,  3,  2, 15},
     {13,  8, 10,  1,  3, 15,  4,  2, 11,  6,  7, 12,  0,  5, 14,  9}},
    {{10,  0,  9, 14,  6,  3, 15,  5,  1, 13, 12,  7, 11,  4,  2,  8},
     {13,  7,  0,  9,  3,  4,  6, 10,  2,  8,  5, 14, 12, 11, 15,  1},
     {13,  6,  4,  9,  8, 15,  3,  0, 11,  1,  2, 12,  5, 10, 14,  7},
     { 1, 10, 13,  0,  6,  9,  8,  7,  4, 15, 14,  3, 11,  5,  2, 12}},
    {{ 7, 13, 14,  3,  0,  6,  9, 10,  1,  2,  8,  5, 11, 12,  4, 15},
     {13,  8, 11,  5,  6, 15,  0,  3,  4,  7,  2, 12,  1, 10, 14,  9},
     {10,  6,  9,  0, 12, 11,  7, 13, 15,  1,  3, 14,  5,  2,  8,  4},
     { 3, 15,  0,  6, 10,  1, 13,  8,  9,  4,  5, 11, 12,  7,  2, 14}},
    {{ 2, 12,  4,  1,  7, 10, 11,  6,  8,  5,  3, 15, 13,  0, 14,  9},
     {14, 11,  2, 12,  4,  7, 13,  1,  5,  0, 15, 10,  3,  9,  8,  6},
     { 4,  2,  1, 11, 10, 13,  7,  8, 15,  9, 12,  5,  6,  3,  0, 14},
     {11,  8, 12,  7,  1, 14,  2, 13,  6, 15,  0,  9, 10,  4,  5,  3}},
    {{12,  1, 10, 15,  9,  2,  6,  8,  0, 13,  3,  4, 14,  7,  5, 11},
     {10, 15,  4,  2,  7, 12,  9,  5,  6,  1, 13, 14,  0, 11,  3,  8},
     { 9, 14, 15,  5,  2,  8, 12,  3,  7,  0,  4, 10,  1, 13, 11,  6},
     { 4,  3,  2, 12,  9,  5, 15, 10, 11, 14,  1,  7,  6,  0,  8, 13}},
    {{ 4, 11,  2, 14, 15,  0,  8, 13,  3, 12,  9,  7,  5, 10,  6,  1},
     {13,  0, 11,  7,  4,  9,  1, 10, 14,  3,  5, 12,  2, 15,  8,  6},
     { 1,  4, 11, 13, 12,  3,  7, 14, 10, 15,  6,  8,  0,  5,  9,  2},
     { 6, 11, 13,  8,  1,  4, 10,  7,  9,  5,  0, 15, 14,  2,  3, 12}},
    {{13,  2,  8,  4,  6, 15, 11,  1, 10,  9,  3, 14,  5,  0, 12,  7},
     { 1, 15, 13,  8, 10,  3,  7,  4, 12,  5,  6, 11,  0, 14,  9,  2},
     { 7, 11,  4,  1,  9, 12, 14,  2,  0,  6, 10, 13, 15,  3,  5,  8},
     { 2,  1, 14,  7,  4, 10,  8, 13, 15, 12,  9,  0,  3,  5,  6, 11}},
};
// clang-format on

/// A permutation of 64 bits, as what each value of each nibble (0 is the lowest) adds to the result.
typedef struct Permutation {
    uint64_t byNibble[16][16];
} Permutation;

// Built once, by `encode_init`.
static Permutation initialPermutation;
static Permutation finalPermutation;
static uint32_t substitutedAndPermuted[8][64];

static uint64_t selectBits(uint64_t input, unsigned inputWidth, const uint8_t* selection, size_t outputWidth) {
    uint64_t output = 0;
    for (size_t i = 0; i < outputWidth; ++i) {
        output = output << 1 | (input >> (inputWidth - selection[i]) & 1);
    }
    return output;
}

static void perminit(Permutation* permutation, const uint8_t selection[64]) {
    for (unsigned nibble = 0; nibble < 16; ++nibble) {
        for (uint64_t value = 0; value < 16; ++value) {
            permutation->byNibble[nibble][value] = selectBits(value << 4 * nibble, 64, selection, 64);
        }
    }
}

static uint64_t permute(const Permutation* permutation, uint64_t input) {
    uint64_t output = 0;
    for (unsigned nibble = 0; nibble < 16; ++nibble) {
        output |= permutation->byNibble[nibble][input >> 4 * nibble & 0x0F];
    }
    return output;
}

static void encode_init(void) {
    perminit(&initialPermutation, IP);
    perminit(&finalPermutation, IP_INVERSE);
    for (unsigned box = 0; box < 8; ++box) {
        for (unsigned input = 0; input < 64; ++input) {
            const uint64_t output = S_BOXES[box][(input >> 4 & 2) | (input & 1)][input >> 1 & 0x0F];
            substitutedAndPermuted[box][input] = (uint32_t)selectBits(output << (28 - 4 * box), 32, P, 32);
        }
    }
}

void qsec_setkey(qsecdes* schedule, const uint8_t key[QSEC_DES_KEY_SIZE]) {
    static pthread_once_t tablesBuilt = PTHREAD_ONCE_INIT;
    pthread_once(&tablesBuilt, encode_init);

    const uint64_t halfMask = 0x0FFFFFFF;
    const uint64_t chosen = selectBits(loadBigEndian64(key), 64, PC1, 56);
    uint64_t c = chosen >> 28;
    uint64_t d = chosen & halfMask;
    for (size_t round = 0; round < 16; ++round) {
        c = (c << ROTATIONS[round] | c >> (28 - ROTATIONS[round])) & halfMask;
        d = (d << ROTATIONS[round] | d >> (28 - ROTATIONS[round])) & halfMask;
        for (size_t box = 0; box < 8; ++box) {
            schedule->subkeys[round][box] = (uint8_t)selectBits(c << 28 | d, 56, PC2 + 6 * box, 6);
        }
    }
}

/// The round function. The expansion gives each box a nibble and the bit on either side of it, around the ends.
static uint32_t f(uint32_t half, const uint8_t subkey[8]) {
    const uint64_t wrapped = (uint64_t)(half & 1) << 33 | (uint64_t)half << 1 | half >> 31;
    uint32_t output = 0;
    for (unsigned box = 0; box < 8; ++box) {
        output |= substitutedAndPermuted[box][(wrapped >> (28 - 4 * box) & 0x3F) ^ subkey[box]];
    }
    return output;
}

static uint64_t runRounds(const qsecdes* schedule, uint64_t block, bool backwards) {
    const uint64_t permuted = permute(&initialPermutation, block);
    uint32_t left = (uint32_t)(permuted >> 32);
    uint32_t right = (uint32_t)permuted;
    for (size_t round = 0; round < 16; ++round) {
        const uint32_t mixed = left ^ f(right, schedule->subkeys[backwards ? 15 - round : round]);
        left = right;
        right = mixed;
    }
    return permute(&finalPermutation, (uint64_t)right << 32 | left);
}

void do_encode_v1(const qsecdes* schedule, uint8_t block[QSEC_DES_BLOCK_SIZE], uint8_t* chain) {
    const uint64_t previous = chain != NULL ? loadBigEndian64(chain) : 0;
    const uint64_t ciphertext = runRounds(schedule, loadBigEndian64(block) ^ previous, false);
    storeBigEndian64(block, ciphertext);
    if (chain != NULL) {
        storeBigEndian64(chain, ciphertext);
    }
}

void do_decode_v1(const qsecdes* schedule, uint8_t block[QSEC_DES_BLOCK_SIZE], uint8_t* chain) {
    const uint64_t previous = chain != NULL ? loadBigEndian64(chain) : 0;
    const uint64_t ciphertext = loadBigEndian64(block);
    storeBigEndian64(block, runRounds(schedule, ciphertext, true) ^ previous);
    if (chain != NULL) {
        storeBigEndian64(chain, ciphertext);
    }
}
