// The choice among the clocks, their calibration values, and elapsed times.
#include <pthread.h>
#include <stdatomic.h>
#include <stdbool.h>
#include <stdlib.h>
#include <string.h>

#include "kernel/flat/environment.h"
#include "kernel/pf/pfclock_internal.h"

enum { NOT_CHOSEN = 0, LONGEST_INTERVAL = 4294, MICROSECONDS_PER_SECOND = 1000000 };

static atomic_int activeClock;
static atomic_int statisticClock;
static atomic_int runtimeClock;

/// Held while a thread calibrates or prepares the high-resolution clock.
static pthread_mutex_t calibrationMutex = PTHREAD_MUTEX_INITIALIZER;
static atomic_bool calibrated;
static _Atomic uint32_t tickRate10 = 10;
static _Atomic uint32_t readingCost10;
static _Atomic uint32_t largestClockValue = UINT32_MAX;
static _Atomic uint32_t highResolutionInterval;  // 0 until that clock's first use

static _Atomic uint32_t processStamp;

// Choosing

static bool isClock(int clock) {
    return clock == PF_CLOCK_TIME_OF_DAY || clock == PF_CLOCK_HIGH_RESOLUTION;
}

static int choose(atomic_int* choice, int clock) {
    if (isClock(clock)) {
        *choice = clock;
    }
    return 0;
}

static int chosenClock(atomic_int* choice, const char* variable) {
    if (*choice == NOT_CHOSEN) {
        const char* const value = environmentValue(variable);
        const bool timeOfDay = value != NULL && strcmp(value, "gettimeofday") == 0;
        int expected = NOT_CHOSEN;
        atomic_compare_exchange_strong(choice, &expected, timeOfDay ? PF_CLOCK_TIME_OF_DAY : PF_CLOCK_HIGH_RESOLUTION);
    }
    return *choice;
}

static uint32_t readClock(int clock) {
    return clock == PF_CLOCK_TIME_OF_DAY ? pfclock2() : pfclock1();
}

uint32_t pfclock(void) {
    return readClock(chosenClock(&activeClock, "PFCLOCK"));
}

int PfSetClock(int clock) {
    return choose(&activeClock, clock);
}

uint32_t PfStatisticClock(void) {
    return readClock(chosenClock(&statisticClock, "PFSTATCLOCK"));
}

int PfSetStatisticClock(int clock) {
    return choose(&statisticClock, clock);
}

int PfGetStatisticClock(void) {
    return statisticClock == PF_CLOCK_HIGH_RESOLUTION ? PF_CLOCK_HIGH_RESOLUTION : PF_CLOCK_TIME_OF_DAY;
}

uint32_t PfRuntimeClock(int type) {
    const int clock = type == PF_CLOCK_RUNTIME ? chosenClock(&runtimeClock, "PFCLOCK") : type;
    return isClock(clock) ? readClock(clock) : 0;
}

int PfSetRuntimeClock(int type) {
    return choose(&runtimeClock, type == PF_CLOCK_RUNTIME ? PF_CLOCK_HIGH_RESOLUTION : type);
}

int PfGetRuntimeClock(void) {
    return runtimeClock == PF_CLOCK_HIGH_RESOLUTION ? PF_CLOCK_HIGH_RESOLUTION : PF_CLOCK_TIME_OF_DAY;
}

// Calibrating

static uint32_t fromTenths(uint32_t tenths) {
    return (uint32_t)(((uint64_t)tenths + 5) / 10);
}

static uint32_t wholeTickRate(uint32_t tenths) {
    return fromTenths(tenths) > 0 ? fromTenths(tenths) : 1;
}

static uint32_t measureNullTime10(uint32_t (*read)(void)) {
    enum { TRIALS = 200, READINGS = 20, MOST_TICKS = 160 };
    uint32_t fewest = UINT32_MAX;
    for (int trial = 0; trial < TRIALS; ++trial) {
        const uint32_t first = read();
        uint32_t last = first;
        for (int i = 0; i < READINGS; ++i) {
            last = read();
        }
        fewest = last - first < fewest ? last - first : fewest;
    }
    return fewest <= MOST_TICKS ? fewest * 10 / READINGS : 0;
}

static void pfinit_clock(uint32_t* ticksPerMicrosecond10, uint32_t* nullTime10) {
    pfIChooseSource();
    const bool timeOfDay = chosenClock(&activeClock, "PFCLOCK") == PF_CLOCK_TIME_OF_DAY;
    uint32_t (*const read)(void) = timeOfDay ? pfclock2 : pfIReadHighResolution;
    *ticksPerMicrosecond10 = pfIMeasureTickRate10(read);
    *nullTime10 = measureNullTime10(read);
    largestClockValue = UINT32_MAX / wholeTickRate(*ticksPerMicrosecond10);
}

/// Calibrates, unless that is done.
static void init_globals(void) {
    if (calibrated) {
        return;
    }
    pthread_mutex_lock(&calibrationMutex);
    if (!calibrated) {
        uint32_t ticksPerMicrosecond10;
        uint32_t nullTime10;
        pfinit_clock(&ticksPerMicrosecond10, &nullTime10);
        pfset_adjust(ticksPerMicrosecond10, nullTime10);
    }
    pthread_mutex_unlock(&calibrationMutex);
}

void pfset_adjust(uint32_t ticksPerMicrosecond10, uint32_t nullTime10) {
    tickRate10 = ticksPerMicrosecond10;
    readingCost10 = nullTime10;
    calibrated = true;
}

uint32_t pfget1_clks_per_mu(void) {
    return wholeTickRate(pfget2_clks_per_mu10());
}

uint32_t pfget2_clks_per_mu10(void) {
    init_globals();
    return tickRate10;
}

uint32_t pfget3_clk_null_time(void) {
    return fromTenths(pfget4_clk_null_time10());
}

uint32_t pfget4_clk_null_time10(void) {
    init_globals();
    return readingCost10;
}

void pfget5_adjust(uint32_t* ticksPerMicrosecond, uint32_t* nullTime) {
    *ticksPerMicrosecond = pfget1_clks_per_mu();
    *nullTime = pfget3_clk_null_time();
}

void pfget6_adjust10(uint32_t* ticksPerMicrosecond10, uint32_t* nullTime10) {
    *ticksPerMicrosecond10 = pfget2_clks_per_mu10();
    *nullTime10 = pfget4_clk_null_time10();
}

// Reading

uint32_t pfclock1(void) {
    if (highResolutionInterval == 0) {
        const uint64_t seconds = UINT64_MAX / MICROSECONDS_PER_SECOND / pfget1_clks_per_mu();
        pfIChooseSource();  // `pfset_adjust` may have stood in for the calibration
        highResolutionInterval = seconds < LONGEST_INTERVAL ? (uint32_t)seconds : LONGEST_INTERVAL;
    }
    return pfIReadHighResolution();
}

uint32_t pfclock2(void) {
    int64_t seconds;
    uint32_t microseconds;
    pfclock3(&seconds, &microseconds);
    return (uint32_t)seconds * MICROSECONDS_PER_SECOND + microseconds;
}

uint64_t PfNanoClockInterval(void) {
    return UINT64_MAX / 1000000000;
}

uint32_t PfIntervalSize(int clock) {
    if (!isClock(clock)) {
        return 0;
    }
    return clock == PF_CLOCK_TIME_OF_DAY ? PfClock2Interval() : PfClock1Interval();
}

uint32_t PfClock1Interval(void) {
    return highResolutionInterval;
}

uint32_t PfClock2Interval(void) {
    return LONGEST_INTERVAL;
}

// Elapsed time

static uint32_t ticksBetween(uint32_t start, uint32_t end) {
    return end >= start ? end - start : largestClockValue + 1 + end - start;
}

void PfTime2(int type, uint32_t* lastStamp, uint32_t* elapsed) {
    const uint32_t now = PfRuntimeClock(type);
    uint32_t last;
    if (lastStamp != NULL) {
        last = *lastStamp;
        *lastStamp = now;
    } else {
        last = atomic_exchange(&processStamp, now);
    }
    if (elapsed != NULL) {
        *elapsed = last != 0 ? ticksBetween(last, now) : 0;
    }
}

void PfTime(int type, uint32_t* elapsed) {
    PfTime2(type, NULL, elapsed);
}

uint32_t pfclock_diff(uint32_t start, uint32_t end) {
    const uint32_t ticks = ticksBetween(start, end);
    return ticks > UINT32_MAX - MICROSECONDS_PER_SECOND ? 0 : ticks;
}

uint32_t timeval_diff(const struct timeval* start, const struct timeval* end) {
    return (uint32_t)(end->tv_sec - start->tv_sec) * MICROSECONDS_PER_SECOND +
           (uint32_t)(end->tv_usec - start->tv_usec);
}

uint32_t delay_usec(uint32_t microseconds) {
    int64_t startSeconds;
    uint32_t startFraction;
    pfclock3(&startSeconds, &startFraction);
    uint64_t passed;  // huge when the clock is set back, which ends the wait
    do {
        int64_t seconds;
        uint32_t fraction;
        pfclock3(&seconds, &fraction);
        passed = (uint64_t)(seconds - startSeconds) * MICROSECONDS_PER_SECOND + fraction - startFraction;
    } while (passed <= microseconds);
    return (uint32_t)passed;
}
