#include "zemt/impl/checksum/sha256_core.h"

#include <algorithm>

#if defined(__x86_64__)
#include <immintrin.h>
#elif defined(__aarch64__)
#include <arm_neon.h>
#endif

#include "zemt/impl/checksum/sha2_rounds.hpp"
#include "zemt/impl/processor_features.hpp"

namespace {

struct Sha256 {
    using Word = uint32_t;

    /// The fractions of the cube roots of the first 64 primes.
    static constexpr Word constants[64] = {
        0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
        0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
        0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
        0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
        0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
        0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
        0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
        0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2,
    };
    static constexpr int sum0[3] = {2, 13, 22};
    static constexpr int sum1[3] = {6, 11, 25};
    static constexpr int sigma0[3] = {7, 18, 3};
    static constexpr int sigma1[3] = {17, 19, 10};
};

/// The fractions of the square roots of the first eight primes.
constexpr uint32_t start[8] = {
    0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19,
};

// The instructions do four rounds in each of 16 steps. `words` holds the last 16 words of the schedule, as a ring.
#if defined(__x86_64__)

__m128i load(const void* bytes) {
    return _mm_loadu_si128(static_cast<const __m128i*>(bytes));
}

[[gnu::target("sha,sse4.1")]] void compressWithInstructions(uint32_t state[8], const uint8_t* block, size_t count) {
    const __m128i swapBytes = _mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3);

    // The names list the lanes from the highest to the lowest.
    const __m128i cdab = _mm_shuffle_epi32(load(state), 0xB1);
    const __m128i efgh = _mm_shuffle_epi32(load(state + 4), 0x1B);
    __m128i abef = _mm_alignr_epi8(cdab, efgh, 8);
    __m128i cdgh = _mm_blend_epi16(efgh, cdab, 0xF0);

    for (; count != 0; --count, block += ZEMT_SHA256_BLOCK_SIZE) {
        const __m128i abefBefore = abef;
        const __m128i cdghBefore = cdgh;
        __m128i words[4];
#pragma GCC unroll 16
        for (size_t step = 0; step < 16; ++step) {
            __m128i& next = words[step % 4];
            if (step < 4) {
                next = _mm_shuffle_epi8(load(block + 16 * step), swapBytes);
            } else {
                const __m128i last = words[(step + 3) % 4];
                next = _mm_sha256msg1_epu32(next, words[(step + 1) % 4]);
                next = _mm_add_epi32(next, _mm_alignr_epi8(last, words[(step + 2) % 4], 4));
                next = _mm_sha256msg2_epu32(next, last);
            }
            const __m128i input = _mm_add_epi32(next, load(Sha256::constants + 4 * step));
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, input);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(input, 0x0E));
        }
        abef = _mm_add_epi32(abef, abefBefore);
        cdgh = _mm_add_epi32(cdgh, cdghBefore);
    }

    const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_blend_epi16(feba, dchg, 0xF0));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state + 4), _mm_alignr_epi8(dchg, feba, 8));
}

#elif defined(__aarch64__)

[[gnu::target("+crypto")]] void compressWithInstructions(uint32_t state[8], const uint8_t* block, size_t count) {
    uint32x4_t abcd = vld1q_u32(state);
    uint32x4_t efgh = vld1q_u32(state + 4);

    for (; count != 0; --count, block += ZEMT_SHA256_BLOCK_SIZE) {
        const uint32x4_t abcdBefore = abcd;
        const uint32x4_t efghBefore = efgh;
        uint32x4_t words[4];
#pragma GCC unroll 16
        for (size_t step = 0; step < 16; ++step) {
            uint32x4_t& next = words[step % 4];
            if (step < 4) {
                next = vreinterpretq_u32_u8(vrev32q_u8(vld1q_u8(block + 16 * step)));
            } else {
                next = vsha256su0q_u32(next, words[(step + 1) % 4]);
                next = vsha256su1q_u32(next, words[(step + 2) % 4], words[(step + 3) % 4]);
            }
            const uint32x4_t input = vaddq_u32(next, vld1q_u32(Sha256::constants + 4 * step));
            const uint32x4_t previous = abcd;
            abcd = vsha256hq_u32(abcd, efgh, input);
            efgh = vsha256h2q_u32(efgh, previous, input);
        }
        abcd = vaddq_u32(abcd, abcdBefore);
        efgh = vaddq_u32(efgh, efghBefore);
    }

    vst1q_u32(state, abcd);
    vst1q_u32(state + 4, efgh);
}

#endif

}  // namespace

void zemt_sha256_init(uint32_t state[8]) {
    std::copy_n(start, 8, state);
}

void zemt_sha256_compress_portable(uint32_t state[8], const void* blocks, size_t count) {
    zemtc::impl::Sha2Rounds<Sha256>::compress(state, blocks, count);
}

void zemt_sha256_compress(uint32_t state[8], const void* blocks, size_t count) {
#if defined(__x86_64__) || defined(__aarch64__)
    if (zemtc::impl::processorFeatures().sha256) {
        compressWithInstructions(state, static_cast<const uint8_t*>(blocks), count);
        return;
    }
#endif
    zemt_sha256_compress_portable(state, blocks, count);
}
