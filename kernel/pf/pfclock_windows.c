// The system's clocks: the performance counter, or the processor's time-stamp counter where the former runs on it.
#include <stdatomic.h>
#include <stdbool.h>
#include <sys/timeb.h>

#include "kernel/flat/environment.h"
#include "kernel/pf/pfclock_internal.h"
#include "zemt/impl/windows_api.h"

typedef uint64_t (*Counter)(void);

static _Atomic Counter chosenCounter;
static atomic_bool choicePending = true;

/// Ticks a second; 0 without a performance counter.
static uint64_t frequency(void) {
    LARGE_INTEGER ticks;
    return QueryPerformanceFrequency(&ticks) ? (uint64_t)ticks.QuadPart : 0;
}

static uint64_t readPerformanceCounter(void) {
    LARGE_INTEGER ticks;
    return QueryPerformanceCounter(&ticks) ? (uint64_t)ticks.QuadPart : 0;
}

static uint64_t readTimeStampCounter(void) {
    return __builtin_ia32_rdtsc();
}

/// Moves the thread to a processor; true when the counter there is not after the `last` reading.
static bool advancesOn(DWORD_PTR processor, uint64_t* last) {
    const uint64_t before = *last;
    const bool moved = SetThreadAffinityMask(GetCurrentThread(), processor) != 0;
    *last = readTimeStampCounter();
    return moved && *last >= before;
}

static bool advancesAcross(DWORD_PTR processors) {
    const DWORD_PTR first = processors & (~processors + 1);
    const DWORD_PTR formerMask = SetThreadAffinityMask(GetCurrentThread(), first);
    bool advances = formerMask != 0;
    uint64_t last = 0;
    for (DWORD_PTR processor = first; advances && processor != 0; processor <<= 1) {
        advances = (processors & processor) == 0 || advancesOn(processor, &last);
    }
    advances = advances && advancesOn(first, &last);
    return formerMask != 0 && SetThreadAffinityMask(GetCurrentThread(), formerMask) != 0 && advances;
}

static bool isTimeStampCounterUsable(void) {
    const double stamp = (double)readTimeStampCounter();
    const double counter = (double)readPerformanceCounter();
    DWORD_PTR processMask;
    DWORD_PTR systemMask;
    if (frequency() == 0 || counter == 0 || stamp / counter < 0.9 || stamp / counter > 1.1 ||
        !GetProcessAffinityMask(GetCurrentProcess(), &processMask, &systemMask)) {
        return false;
    }
    if (processMask == systemMask) {
        return advancesAcross(systemMask);
    }
    if (!SetProcessAffinityMask(GetCurrentProcess(), systemMask)) {
        return false;
    }
    const bool advances = advancesAcross(systemMask);
    return SetProcessAffinityMask(GetCurrentProcess(), processMask) && advances;
}

void pfIChooseSource(void) {
    if (atomic_exchange(&choicePending, false)) {
        const bool useTimeStamps = environmentValue("ORVIK_USE_WIN_TIMER") == NULL && isTimeStampCounterUsable();
        chosenCounter = useTimeStamps ? readTimeStampCounter : readPerformanceCounter;
    }
    while (chosenCounter == NULL) {
        Sleep(100);
    }
}

uint32_t pfIReadHighResolution(void) {
    const uint64_t ticksPerMillisecond = frequency() / 1000;
    const Counter read = chosenCounter;
    return ticksPerMillisecond != 0 ? (uint32_t)((__uint128_t)read() * 1000 / ticksPerMillisecond) : 0;
}

uint64_t pfnanoclock(void) {
    const uint64_t ticksPerSecond = frequency();
    const uint64_t ticks = readPerformanceCounter();
    if (ticksPerSecond == 0 || ticks == 0) {
        return (uint64_t)pfclock1() * 1000;
    }
    return (uint64_t)((double)ticks * (1e9 / (double)ticksPerSecond));
}

uint64_t PfNanoClockResolution(void) {
    return 1;
}

void pfclock3(int64_t* seconds, uint32_t* microseconds) {
    struct __timeb64 now;
    _ftime64(&now);
    *seconds = now.time;
    *microseconds = now.millitm * 1000U;
}

/// Both clocks count microseconds by their making.
uint32_t pfIMeasureTickRate10(uint32_t (*readClock)(void)) {
    (void)readClock;
    return 10;
}
