#include "kernel/sec/rng/rng.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <set>
#include <thread>

#include "kernel/pf/pfclock.h"
#include "testing/hex.hpp"
#include "testing/process_end.hpp"
#include "testing/skip.hpp"

#ifndef _WIN32
#include <sys/syscall.h>
#include <unistd.h>
#endif

namespace {

std::atomic<long> clockReadings;
[[maybe_unused]] bool systemSourceWorks = true;

}  // namespace

/// A process clock on which a sample costs next to nothing: two readings.
extern "C" clock_t clock() noexcept(!testing::onWindows) {
    return ++clockReadings * 10000;
}

#ifndef _WIN32
extern "C" int getentropy(void* buffer, size_t length) {
    return systemSourceWorks && syscall(SYS_getrandom, buffer, length, 0) == static_cast<long>(length) ? 0 : -1;
}
#endif

namespace {

std::string draw() {
    uint8_t bytes[16];
    EXPECT_EQ(Rng_PseudoRandomConvenience(bytes, sizeof bytes), 0);
    return testing::toHex(bytes, sizeof bytes);
}

class RandomPool : public testing::Test {
protected:
    RandomPool() {
        pfset_adjust(10, 0);
        iRng_SetPrngInitialized(false);
        clockReadings = 0;
        systemSourceWorks = true;
    }

    static long samplesTaken() { return clockReadings.exchange(0) / 2; }
};

#ifndef _WIN32
TEST_F(RandomPool, GivesNothingUntilInitialisedOrWithoutTheSystemsSource) {
    char bytes[] = "as it was";
    EXPECT_EQ(Rng_PseudoRandom(bytes, 9), 1);
    systemSourceWorks = false;
    EXPECT_EQ(Rng_PseudoRandomConvenience(bytes, 9), 2);
    EXPECT_STREQ(bytes, "as it was");
}
#endif

TEST_F(RandomPool, IsFilledOnlyWhenItIsTooWeakOrForced) {
    const struct {
        unsigned asked;
        bool force;
        unsigned strength;
        long samples;
    } steps[] = {
        {10, false, 40, 20}, {40, false, 40, 0}, {1000, false, 256, 128}, {50, false, 256, 0}, {41, true, 41, 21}};
    for (const auto& step : steps) {
        EXPECT_GT(Rng_PseudoRandomInit(step.asked, step.force), 0u);
        EXPECT_EQ(iRng_GetPrngStrength(), step.strength);
        EXPECT_EQ(samplesTaken(), step.samples);
    }
}

TEST_F(RandomPool, TheEntropyPoolIsToppedUpButNeverOverfilled) {
    iRng_FillEntropyPool(0, true);
    EXPECT_EQ(iRng_AddRandomness(7, true), 1u);
    iRng_FillEntropyPool(256, false);
    iRng_FillEntropyPool(10, false);
    EXPECT_EQ(iRng_AddRandomness(7, true), 256u);

    uint8_t output[16];
    EXPECT_EQ(iRng_RandomStep(output), 0);
    EXPECT_LE(iRng_AddRandomness(0, false), 1u);
}

TEST_F(RandomPool, FillsExactlyTheLengthAskedFor) {
    for (const auto generate : {Rng_PseudoRandomConvenience, Rng_RealRandom}) {
        std::array<uint32_t, 6> seen{};
        for (int i = 0; i < 3; ++i) {
            std::array<uint32_t, 6> words{};
            ASSERT_EQ(generate(words.data(), 20), 0);
            std::transform(words.begin(), words.end(), seen.begin(), seen.begin(), std::bit_or());
        }
        EXPECT_EQ(std::find(seen.begin(), seen.end(), 0u) - seen.begin(), 5);
    }
}

#ifndef _WIN32
TEST_F(RandomPool, AForkedProcessGoesItsOwnWay) {
    draw();
    const std::string child = testing::runInChildProcess([] { dprintf(STDOUT_FILENO, "%s", draw().c_str()); }).output;
    const std::string parent = draw();
    EXPECT_EQ(child.size(), parent.size());
    EXPECT_NE(child, parent);
}
#endif

TEST_F(RandomPool, ConcurrentFirstUsersFillItOnceAndNeverGetTheSameBytes) {
    std::array<std::set<std::string>, 4> drawn;
    {
        std::vector<std::jthread> threads;
        for (auto& own : drawn) {
            threads.emplace_back([&own] {
                for (int i = 0; i < 300; ++i) {
                    own.insert(draw());
                }
            });
        }
    }
    std::set<std::string> all;
    for (auto& own : drawn) {
        all.merge(own);
    }
    EXPECT_EQ(all.size(), 1200u);
    EXPECT_EQ(samplesTaken(), 64);
}

}  // namespace
