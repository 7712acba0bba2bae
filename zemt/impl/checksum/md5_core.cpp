#include "zemt/impl/checksum/md5_core.h"

#include <array>
#include <bit>
#include <cstring>
#include <utility>

namespace {

static_assert(std::endian::native == std::endian::little, "message words are read as they lie in memory");

/// floor(2^32 * |sin(step + 1)|)
constexpr uint32_t sines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
};

/// A round has 16 steps; step i of it reads message word (firstWord + i * wordStride) mod 16.
struct Round {
    size_t firstWord;
    size_t wordStride;
    int rotations[4];
};

constexpr Round rounds[4] = {
    {0, 1, {7, 12, 17, 22}},
    {1, 5, {5, 9, 14, 20}},
    {5, 3, {4, 11, 16, 23}},
    {0, 7, {6, 10, 15, 21}},
};

using Registers = std::array<uint32_t, 4>;

template <size_t Step>
[[gnu::always_inline]] inline void step(Registers& registers, const uint8_t* block) {
    constexpr Round round = rounds[Step / 16];
    const auto [a, b, c, d] = registers;

    uint32_t sum = 0;
    std::memcpy(&sum, block + sizeof(sum) * ((round.firstWord + Step * round.wordStride) % 16), sizeof(sum));
    sum += a + sines[Step];
    // Each function is arranged so that b, the result of the previous step, is needed as late as possible.
    if constexpr (Step < 16) {
        sum += d ^ (b & (c ^ d));
    } else if constexpr (Step < 32) {
        sum += (c & ~d) + (b & d);
    } else if constexpr (Step < 48) {
        sum += b ^ (c ^ d);
    } else {
        sum += c ^ (b | ~d);
    }
    registers = {d, b + std::rotl(sum, round.rotations[Step % 4]), b, c};
}

template <size_t... Steps>
void compress(uint32_t state[4], const uint8_t* block, std::index_sequence<Steps...> /*steps*/) {
    Registers registers = {state[0], state[1], state[2], state[3]};
    (step<Steps>(registers, block), ...);
    for (size_t i = 0; i < registers.size(); ++i) {
        state[i] += registers[i];
    }
}

}  // namespace

void zemt_md5_init(uint32_t state[4]) {
    state[0] = 0x67452301;
    state[1] = 0xEFCDAB89;
    state[2] = 0x98BADCFE;
    state[3] = 0x10325476;
}

void zemt_md5_compress(uint32_t state[4], const void* blocks, size_t count) {
    const auto* block = static_cast<const uint8_t*>(blocks);
    for (; count != 0; --count, block += ZEMT_MD5_BLOCK_SIZE) {
        compress(state, block, std::make_index_sequence<64>{});
    }
}
