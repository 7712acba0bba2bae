// The timer of the random generator, and its samples.
#include <stdatomic.h>

#include "kernel/pf/pfclock.h"
#include "kernel/sec/rng/rng.h"
#include "kernel/sec/rng/rng_system.h"

// The timer is the best clock that has been found so far; with neither of these it is the active clock.
static atomic_bool usesProcessorClock;
static atomic_bool usesNanoClock;

static uint32_t chooseActiveClock(void) {
    enum { MOST_TICKS = 1000000 };
    PfSetClock(PF_CLOCK_HIGH_RESOLUTION);
    uint32_t interval = PfIntervalSize(PF_CLOCK_HIGH_RESOLUTION);
    if (interval != 0) {
        return UINT32_MAX / interval < MOST_TICKS ? UINT32_MAX / interval : MOST_TICKS;
    }
    PfSetClock(PF_CLOCK_TIME_OF_DAY);
    interval = PfIntervalSize(PF_CLOCK_TIME_OF_DAY);
    return interval != 0 ? UINT32_MAX / interval : 0;
}

uint32_t iRng_InitHighResTimer(void) {
    struct timespec resolution;
    if (iRng_ProcessorClockResolution(&resolution) && resolution.tv_sec == 0 && resolution.tv_nsec <= 1000) {
        usesProcessorClock = true;
    }
    pfclock1();  // its first use starts the nanosecond clock
    const uint64_t nanoseconds = PfNanoClockResolution();
    usesNanoClock = true;

    if (!usesProcessorClock) {
        return chooseActiveClock();
    }
    return nanoseconds != 0 ? (uint32_t)(1000000000 / nanoseconds) : 0;
}

uint32_t iRng_HighResTimer(void) {
    uint32_t folded = 0;
    struct timespec reading;
    if (usesNanoClock) {
        const uint64_t nanoseconds = pfnanoclock();
        folded = (uint32_t)(nanoseconds % UINT32_MAX) ^ (uint32_t)(nanoseconds / UINT32_MAX);
    } else if (usesProcessorClock && iRng_ReadProcessorClock(&reading)) {
        folded = (uint32_t)reading.tv_nsec ^ (uint32_t)reading.tv_sec;
    }
    return folded != 0 ? folded : pfclock();
}

void iRng_GetRealRandom(uint32_t* count, uint32_t* timer) {
    const clock_t slice = CLOCKS_PER_SEC / 100;
    const clock_t start = clock();
    uint32_t readings = 1;
    while (start != (clock_t)-1 && clock() / slice == start / slice) {
        ++readings;
    }
    *count = readings;
    *timer = iRng_HighResTimer();
}
