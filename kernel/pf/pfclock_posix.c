// The system's clocks, and the measuring of a clock's rate against the time of day.
#include <stdatomic.h>
#include <stdbool.h>
#include <stdlib.h>
#include <strings.h>
#include <time.h>

#include "kernel/pf/pfclock_internal.h"

enum { NO_SOURCE = -1, READ_RETRIES = 50 };

static _Atomic clockid_t source = NO_SOURCE;

static bool wantsProcessorTime(void) {
    const char* const choice = getenv("PFLOCK");
    clockid_t id;
    return choice != NULL && strcasecmp(choice, "orvik_clock") == 0 && clock_getcpuclockid(0, &id) == 0;
}

void pfIChooseSource(void) {
    static const clockid_t CANDIDATES[] = {CLOCK_PROCESS_CPUTIME_ID, CLOCK_MONOTONIC, CLOCK_REALTIME};
    if (source != NO_SOURCE) {
        return;
    }
    for (size_t i = wantsProcessorTime() ? 0 : 1; i < sizeof CANDIDATES / sizeof *CANDIDATES; ++i) {
        struct timespec reading;
        if (clock_gettime(CANDIDATES[i], &reading) == 0) {
            source = CANDIDATES[i];
            return;
        }
    }
    exit(-1);
}

static uint64_t askSource(int (*ask)(clockid_t, struct timespec*)) {
    const clockid_t clock = source;
    for (int retries = 0; clock != NO_SOURCE && retries <= READ_RETRIES; ++retries) {
        struct timespec answer;
        if (ask(clock, &answer) == 0) {
            return (uint64_t)answer.tv_sec * 1000000000 + (uint64_t)answer.tv_nsec;
        }
    }
    return 0;
}

uint64_t pfnanoclock(void) {
    return askSource(clock_gettime);
}

uint32_t pfIReadHighResolution(void) {
    return (uint32_t)(pfnanoclock() / 1000);
}

uint64_t PfNanoClockResolution(void) {
    return askSource(clock_getres);
}

void pfclock3(int64_t* seconds, uint32_t* microseconds) {
    struct timeval now;
    gettimeofday(&now, NULL);
    *seconds = now.tv_sec;
    *microseconds = (uint32_t)now.tv_usec;
}

// The rate

enum { ATTEMPTS = 20, SPANS_PER_ATTEMPT = 3, SPAN_MICROSECONDS = 150000, TOLERANCE = 500 };

/// One wait, as two clocks saw it.
typedef struct Span {
    uint32_t ticks;
    uint64_t microseconds;
} Span;

/// In whole microseconds.
static uint32_t costOfTimeOfDay(void) {
    enum { READINGS = 1000 };
    const uint32_t start = pfclock2();
    uint32_t end = start;
    for (int i = 0; i < READINGS; ++i) {
        end = pfclock2();
    }
    return (end - start) / READINGS;
}

static Span measureSpan(uint32_t (*readClock)(void), uint32_t readingCost) {
    const uint32_t start = readClock();
    const uint64_t passed = delay_usec(SPAN_MICROSECONDS);
    return (Span){readClock() - start, passed + readingCost};
}

static uint32_t lowestRate10(uint32_t (*readClock)(void), uint32_t readingCost) {
    uint64_t lowest = UINT32_MAX;
    for (int i = 0; i < SPANS_PER_ATTEMPT; ++i) {
        const Span span = measureSpan(readClock, readingCost);
        const uint64_t rate = ((uint64_t)span.ticks * 100 / span.microseconds + 5) / 10;
        lowest = rate < lowest ? rate : lowest;
    }
    return (uint32_t)lowest;
}

uint32_t pfIMeasureTickRate10(uint32_t (*readClock)(void)) {
    const uint32_t readingCost = costOfTimeOfDay();
    uint32_t bestRate = 0;
    int64_t smallestDeviation = INT64_MAX;
    for (int attempt = 0; attempt < ATTEMPTS && smallestDeviation >= TOLERANCE; ++attempt) {
        const uint32_t rate = lowestRate10(readClock, readingCost);
        const Span check = measureSpan(readClock, readingCost);
        const int64_t deviation = llabs((int64_t)check.ticks - (int64_t)check.microseconds);
        if (deviation < smallestDeviation) {
            smallestDeviation = deviation;
            bestRate = rate;
        }
    }
    return bestRate;
}
