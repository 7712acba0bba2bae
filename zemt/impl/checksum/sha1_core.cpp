#include "zemt/impl/checksum/sha1_core.h"

#include <array>
#include <bit>
#include <utility>

#if defined(__x86_64__)
#include <immintrin.h>
#elif defined(__aarch64__)
#include <arm_neon.h>
#endif

#include "zemt/impl/byte_order.hpp"
#include "zemt/impl/processor_features.hpp"

namespace {

/// One for every 20 rounds.
constexpr uint32_t constants[4] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};

using Registers = std::array<uint32_t, 5>;

/// `words` holds the last 16 words of the schedule, as a ring.
template <size_t Round>
[[gnu::always_inline]] inline void round(Registers& registers, uint32_t (&words)[16], const uint8_t* block) {
    uint32_t& word = words[Round % 16];
    if constexpr (Round < 16) {
        word = zemtc::impl::loadBigEndian<uint32_t>(block + sizeof(word) * Round);
    } else {
        word = std::rotl(word ^ words[(Round - 14) % 16] ^ words[(Round - 8) % 16] ^ words[(Round - 3) % 16], 1);
    }

    const auto [a, b, c, d, e] = registers;
    uint32_t sum = e + word + constants[Round / 20];
    if constexpr (Round / 20 == 0) {
        sum += d ^ (b & (c ^ d));
    } else if constexpr (Round / 20 == 2) {
        sum += (c & d) + (b & (c ^ d));
    } else {
        sum += b ^ c ^ d;
    }
    registers = {sum + std::rotl(a, 5), a, std::rotl(b, 30), c, d};
}

template <size_t... Rounds>
void compress(uint32_t state[5], const uint8_t* block, std::index_sequence<Rounds...> /*rounds*/) {
    Registers registers = {state[0], state[1], state[2], state[3], state[4]};
    uint32_t words[16];
    (round<Rounds>(registers, words, block), ...);
    for (size_t i = 0; i < registers.size(); ++i) {
        state[i] += registers[i];
    }
}

// The instructions do four rounds in each of 20 steps.
#if defined(__x86_64__)

__m128i load(const void* bytes) {
    return _mm_loadu_si128(static_cast<const __m128i*>(bytes));
}

[[gnu::target("sha,sse4.1")]] void compressWithInstructions(uint32_t state[5], const uint8_t* block, size_t count) {
    // The first word of four lies in the highest lane.
    const __m128i reverseBytes = _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    __m128i abcd = _mm_shuffle_epi32(load(state), 0x1B);
    __m128i e = _mm_set_epi32(static_cast<int>(state[4]), 0, 0, 0);

    for (; count != 0; --count, block += ZEMT_SHA1_BLOCK_SIZE) {
        const __m128i abcdBefore = abcd;
        __m128i previous = abcd;  // one step ago; its A is the E of this step
        __m128i words[4];
#pragma GCC unroll 20
        for (size_t step = 0; step < 20; ++step) {
            __m128i& next = words[step % 4];
            if (step < 4) {
                next = _mm_shuffle_epi8(load(block + 16 * step), reverseBytes);
            } else {
                next = _mm_xor_si128(_mm_sha1msg1_epu32(next, words[(step + 1) % 4]), words[(step + 2) % 4]);
                next = _mm_sha1msg2_epu32(next, words[(step + 3) % 4]);
            }
            const __m128i input = step == 0 ? _mm_add_epi32(e, next) : _mm_sha1nexte_epu32(previous, next);
            previous = abcd;
            switch (step / 5) {
            case 0: abcd = _mm_sha1rnds4_epu32(abcd, input, 0); break;
            case 1: abcd = _mm_sha1rnds4_epu32(abcd, input, 1); break;
            case 2: abcd = _mm_sha1rnds4_epu32(abcd, input, 2); break;
            default: abcd = _mm_sha1rnds4_epu32(abcd, input, 3); break;
            }
        }
        e = _mm_sha1nexte_epu32(previous, e);
        abcd = _mm_add_epi32(abcd, abcdBefore);
    }

    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_shuffle_epi32(abcd, 0x1B));
    state[4] = static_cast<uint32_t>(_mm_extract_epi32(e, 3));
}

#elif defined(__aarch64__)

[[gnu::target("+crypto")]] void compressWithInstructions(uint32_t state[5], const uint8_t* block, size_t count) {
    for (; count != 0; --count, block += ZEMT_SHA1_BLOCK_SIZE) {
        uint32x4_t abcd = vld1q_u32(state);
        uint32_t e = state[4];
        uint32x4_t words[4];
#pragma GCC unroll 20
        for (size_t step = 0; step < 20; ++step) {
            uint32x4_t& next = words[step % 4];
            if (step < 4) {
                next = vreinterpretq_u32_u8(vrev32q_u8(vld1q_u8(block + 16 * step)));
            } else {
                next = vsha1su0q_u32(next, words[(step + 1) % 4], words[(step + 2) % 4]);
                next = vsha1su1q_u32(next, words[(step + 3) % 4]);
            }
            const uint32x4_t input = vaddq_u32(next, vdupq_n_u32(constants[step / 5]));
            const uint32_t nextE = vsha1h_u32(vgetq_lane_u32(abcd, 0));
            switch (step / 5) {
            case 0: abcd = vsha1cq_u32(abcd, e, input); break;
            case 2: abcd = vsha1mq_u32(abcd, e, input); break;
            default: abcd = vsha1pq_u32(abcd, e, input); break;
            }
            e = nextE;
        }
        vst1q_u32(state, vaddq_u32(abcd, vld1q_u32(state)));
        state[4] += e;
    }
}

#endif

}  // namespace

void zemt_sha1_init(uint32_t state[5]) {
    state[0] = 0x67452301;
    state[1] = 0xEFCDAB89;
    state[2] = 0x98BADCFE;
    state[3] = 0x10325476;
    state[4] = 0xC3D2E1F0;
}

void zemt_sha1_compress_portable(uint32_t state[5], const void* blocks, size_t count) {
    const auto* block = static_cast<const uint8_t*>(blocks);
    for (; count != 0; --count, block += ZEMT_SHA1_BLOCK_SIZE) {
        compress(state, block, std::make_index_sequence<80>{});
    }
}

void zemt_sha1_compress(uint32_t state[5], const void* blocks, size_t count) {
#if defined(__x86_64__) || defined(__aarch64__)
    if (zemtc::impl::processorFeatures().sha1) {
        compressWithInstructions(state, static_cast<const uint8_t*>(blocks), count);
        return;
    }
#endif
    zemt_sha1_compress_portable(state, blocks, count);
}
