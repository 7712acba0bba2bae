// The rounds that SHA-256 and SHA-512 have in common (FIPS 180-4). Only their cores include this.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>

#include "zemt/impl/byte_order.hpp"

namespace zemtc::impl {

/// `Variant` has the `Word` type, one of the `constants` for each round, and the distances of the four mixing
/// functions: three rotations for `sum0` and `sum1`, two rotations and a shift for `sigma0` and `sigma1`.
template <class Variant>
class Sha2Rounds {
public:
    using Word = typename Variant::Word;

    static void compress(Word state[8], const void* blocks, std::size_t count) noexcept {
        const auto* block = static_cast<const std::uint8_t*>(blocks);
        for (; count != 0; --count, block += 16 * sizeof(Word)) {
            compressBlock(state, block, std::make_index_sequence<std::size(Variant::constants)>{});
        }
    }

private:
    using Registers = std::array<Word, 8>;

    [[gnu::always_inline]] static Word sum(Word x, const int (&by)[3]) noexcept {
        return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]);
    }

    /// The rotations are nested, which spares a copy of x; unlike for `sum`, no round waits for the result.
    [[gnu::always_inline]] static Word sigma(Word x, const int (&by)[3]) noexcept {
        return std::rotr(std::rotr(x, by[1] - by[0]) ^ x, by[0]) ^ (x >> by[2]);
    }

    /// `words` holds the last 16 words of the schedule, as a ring.
    template <std::size_t Round>
    [[gnu::always_inline]] static void round(Registers& registers, Word (&words)[16],
                                             const std::uint8_t* block) noexcept {
        Word& word = words[Round % 16];
        if constexpr (Round < 16) {
            word = loadBigEndian<Word>(block + sizeof(Word) * Round);
        } else {
            word += sigma(words[(Round - 15) % 16], Variant::sigma0) + words[(Round - 7) % 16] +
                    sigma(words[(Round - 2) % 16], Variant::sigma1);
        }

        const auto [a, b, c, d, e, f, g, h] = registers;
        const Word first = h + word + Variant::constants[Round] + (g ^ (e & (f ^ g))) + sum(e, Variant::sum1);
        const Word second = sum(a, Variant::sum0) + (b ^ ((a ^ b) & (b ^ c)));
        registers = {first + second, a, b, c, d + first, e, f, g};
    }

    template <std::size_t... Rounds>
    static void compressBlock(Word state[8], const std::uint8_t* block,
                              std::index_sequence<Rounds...> /*rounds*/) noexcept {
        Registers registers = {state[0], state[1], state[2], state[3], state[4], state[5], state[6], state[7]};
        Word words[16];
        (round<Rounds>(registers, words, block), ...);
        for (std::size_t i = 0; i < registers.size(); ++i) {
            state[i] += registers[i];
        }
    }
};

}  // namespace zemtc::impl
