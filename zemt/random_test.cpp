#include "zemt/random.hpp"

#include <gtest/gtest.h>

#include <random>

namespace zemtc {
namespace {

/// Expects the numbers of the standard library's twister, started from the state that the seeding of 1998 gives.
void expectSequenceOf(std::uint32_t seed, rng_mt& generator) {
    struct Seeding {
        using result_type = std::uint32_t;
        std::uint32_t word;
        void generate(std::uint32_t* first, std::uint32_t* last) {
            for (; first != last; word *= 69069) {
                *first++ = word;
            }
        }
    } seeding{seed};
    std::mt19937 expected(seeding);
    for (int i = 0; i < 1500; ++i) {
        ASSERT_EQ(generator.uRand0(), expected()) << "number " << i << " of seed " << seed;
    }
}

TEST(Random, TheTwisterFoldsItsSeedAndMakesItOdd) {
    rng_mt generator;
    expectSequenceOf(4357, generator);
    const std::pair<std::int64_t, std::uint32_t> seeds[] = {
        {5489, 5489}, {5488, 5489}, {0x1234567812345678, 1}, {-1, 1}, {0x0000010000000010, 0x111}};
    for (const auto& [seed, folded] : seeds) {
        generator.sRand(seed);
        expectSequenceOf(folded, generator);
    }
}

TEST(Random, TheCongruentialGeneratorLeavesZero) {
    rng_48 generator;
    EXPECT_EQ(generator.dRand(), 0x0D5B2A01p-31);
    EXPECT_EQ(generator.dRand(), 0x3A2754BAp-31);
    generator.sRand(0);
    EXPECT_EQ(generator.dRand(), 0x5A2E7B17p-31);
    EXPECT_EQ(generator.dRand(), 0x62D414E0p-31);
}

TEST(Random, TheTinyTwisterMixesItsSeed) {
    using Status = std::array<std::uint64_t, 2>;
    rng_tmt generator;
    generator.seed(0);
    EXPECT_EQ(generator.status(), (Status{0xAA853ADFF6892154, 0xAC6136B1DD0630C2}));
    generator.seed(1);
    EXPECT_EQ(generator.status(), (Status{0xEF3749C1FFD2CCC4, 0x72814062C076E9B8}));
}

}  // namespace
}  // namespace zemtc
