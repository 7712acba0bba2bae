// Clocks that count microseconds in 32 bits, and one that counts nanoseconds. Any thread may call these functions.
//
// The first use of the high-resolution clock, or of a calibration value, calibrates by busy waiting: 0.6 seconds at
// best, 12 at worst. Mind the numbers: clock 1 is read by `pfclock2`, and clock 2 by `pfclock1`.
#pragma once

#include <stdint.h>
#include <sys/time.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    PF_CLOCK_RUNTIME = 0,  ///< Only as a type of `PfRuntimeClock`.
    PF_CLOCK_TIME_OF_DAY = 1,
    PF_CLOCK_HIGH_RESOLUTION = 2,
};

/// The high-resolution clock: `pfnanoclock` in microseconds.
uint32_t pfclock1(void);
/// The time of day in microseconds.
uint32_t pfclock2(void);
void pfclock3(int64_t* seconds, uint32_t* microseconds);

/// Nanoseconds of the monotonic clock, or of the process's processor time when `PFLOCK` is "orvik_clock", and the
/// resolution of that clock. Both are 0 until the high-resolution clock has been used.
uint64_t pfnanoclock(void);
uint64_t PfNanoClockResolution(void);
/// The seconds after which the nanoseconds wrap around.
uint64_t PfNanoClockInterval(void);

// Three clocks can be chosen. One that was not is the time of day when its environment variable says "gettimeofday",
// else the high-resolution clock. The setters ignore unknown numbers and return 0; the getters answer
// `PF_CLOCK_TIME_OF_DAY` until a choice is made.

/// The active clock (`PFCLOCK`).
uint32_t pfclock(void);
int PfSetClock(int clock);

/// The statistics clock (`PFSTATCLOCK`).
uint32_t PfStatisticClock(void);
int PfSetStatisticClock(int clock);
int PfGetStatisticClock(void);

/// Reads the runtime clock (`PFCLOCK`) or one of the two clocks; 0 for an unknown type.
uint32_t PfRuntimeClock(int type);
/// `PF_CLOCK_RUNTIME` stands for the high-resolution clock.
int PfSetRuntimeClock(int type);
int PfGetRuntimeClock(void);

/// The longest time, in seconds, that a clock can measure; 0 for the high-resolution clock before its first use.
uint32_t PfIntervalSize(int clock);
uint32_t PfClock1Interval(void);
uint32_t PfClock2Interval(void);

/// The ticks of `PfRuntimeClock(type)` since `lastStamp`, or 0 when that is 0; the reading becomes the new stamp.
/// `PfTime`, and a null `lastStamp`, use one stamp for the whole process.
void PfTime2(int type, uint32_t* lastStamp, uint32_t* elapsed);
void PfTime(int type, uint32_t* elapsed);

/// The ticks between two readings, across a wrap-around. An end up to a second before the start gives 0.
uint32_t pfclock_diff(uint32_t start, uint32_t end);
/// In microseconds.
uint32_t timeval_diff(const struct timeval* start, const struct timeval* end);

/// Busy-waits until more than `microseconds` have passed, and returns how many have.
uint32_t delay_usec(uint32_t microseconds);

// The calibration: ticks per microsecond, and the null time, which is the ticks that one reading costs. A "10" in a
// name means tenths.

/// Sets the values, in place of a calibration.
void pfset_adjust(uint32_t ticksPerMicrosecond10, uint32_t nullTime10);
uint32_t pfget1_clks_per_mu(void);
uint32_t pfget2_clks_per_mu10(void);
uint32_t pfget3_clk_null_time(void);
uint32_t pfget4_clk_null_time10(void);
void pfget5_adjust(uint32_t* ticksPerMicrosecond, uint32_t* nullTime);
void pfget6_adjust10(uint32_t* ticksPerMicrosecond10, uint32_t* nullTime10);

#ifdef __cplusplus
}
#endif
