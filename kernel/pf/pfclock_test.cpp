// Choices and calibration last for the life of a process, so the tests that make them run in a child.
#include "kernel/pf/pfclock.h"

#include <gtest/gtest.h>

#include <thread>

#include "testing/environment.hpp"
#include "testing/process_end.hpp"
#include "testing/skip.hpp"

namespace {

void inFreshProcess(void (*test)()) {
    const testing::ProcessEnd end = testing::runInChildProcess([test] {
        test();
        std::fflush(stdout);
        ::_exit(testing::Test::HasFailure());
    });
    EXPECT_TRUE(end.signal == 0 && end.exitCode == 0) << end.output;
}

uint32_t microsecondsOf(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return static_cast<uint32_t>(now.tv_sec * 1000000 + now.tv_nsec / 1000);
}

/// Whether a reading lies between two of the system's clock.
bool follows(uint32_t (*read)(), clockid_t clock) {
    // Windows tells the time of day in milliseconds.
    const uint32_t before = microsecondsOf(clock) - (testing::onWindows && clock == CLOCK_REALTIME ? 20000 : 0);
    const uint32_t reading = read();
    return reading - before <= microsecondsOf(clock) - before;
}

TEST(Clocks, ConcurrentFirstUsesCalibrateOnce) {
    inFreshProcess([] {
        if (!testing::onWindows) {  // which has this clock without a calibration
            EXPECT_EQ(pfnanoclock(), 0u);
            EXPECT_EQ(PfNanoClockResolution(), 0u);
        }
        EXPECT_EQ(PfIntervalSize(2), 0u);

        std::thread other([] { EXPECT_TRUE(follows(pfclock1, CLOCK_MONOTONIC)); });
        EXPECT_TRUE(follows(pfclock, CLOCK_MONOTONIC));
        other.join();

        EXPECT_EQ(pfget1_clks_per_mu(), 1u);
        EXPECT_LE(pfget4_clk_null_time10(), 80u);
        EXPECT_GT(PfNanoClockResolution(), 0u);
        EXPECT_EQ(PfIntervalSize(2), 4294u);
    });
}

TEST(Clocks, AreChosenByTheEnvironmentUntilTheyAreSet) {
    inFreshProcess([] {
        testing::setVariable("PFCLOCK", "gettimeofday");
        testing::setVariable("PFSTATCLOCK", "other");
        testing::setVariable("PFLOCK", "Orvik_Clock");
        pfset_adjust(4, 25);
        EXPECT_EQ(pfget1_clks_per_mu(), 1u);
        EXPECT_EQ(pfget3_clk_null_time(), 3u);

        EXPECT_TRUE(follows(pfclock, CLOCK_REALTIME));
        EXPECT_TRUE(follows([] { return PfRuntimeClock(0); }, CLOCK_REALTIME));
        constexpr clockid_t secondClock = testing::onWindows ? CLOCK_MONOTONIC : CLOCK_PROCESS_CPUTIME_ID;
        EXPECT_TRUE(follows(PfStatisticClock, secondClock));
        EXPECT_EQ(PfGetStatisticClock(), 2);

        EXPECT_EQ(PfSetClock(3), 0);
        EXPECT_TRUE(follows(pfclock, CLOCK_REALTIME));
        PfSetClock(2);
        EXPECT_TRUE(follows(pfclock, secondClock));
        PfSetRuntimeClock(0);
        EXPECT_EQ(PfGetRuntimeClock(), 2);
        EXPECT_EQ(PfRuntimeClock(3), 0u);
    });
}

TEST(ElapsedTime, SurvivesAWrapAround) {
    EXPECT_EQ(pfclock_diff(4294967000, 100), 396u);
    EXPECT_EQ(pfclock_diff(100, 99), 0u);
    EXPECT_EQ(pfclock_diff(0, 4293967295), 4293967295u);
    EXPECT_EQ(pfclock_diff(0, 4293967296), 0u);

    const timeval start{10, 999999};
    const timeval end{12, 1};
    EXPECT_EQ(timeval_diff(&start, &end), 1000002u);
}

TEST(ElapsedTime, StartsAtZeroAndCoversAWait) {
    uint32_t elapsed = 1;
    PfTime(PF_CLOCK_TIME_OF_DAY, &elapsed);
    EXPECT_EQ(elapsed, 0u);
    const uint32_t waited = delay_usec(200);
    PfTime(PF_CLOCK_TIME_OF_DAY, &elapsed);
    EXPECT_GT(waited, 200u);
    EXPECT_GE(elapsed, waited);
}

}  // namespace
