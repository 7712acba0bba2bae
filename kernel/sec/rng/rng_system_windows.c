#include "kernel/sec/rng/rng_system.h"
#include "zemt/impl/windows_api.h"

bool iRng_SystemRandom(void* buffer, size_t length) {
    return length <= 256 && BCryptGenRandom(NULL, buffer, (ULONG)length, BCRYPT_USE_SYSTEM_PREFERRED_RNG) == 0;
}

// Windows counts processor time in steps of milliseconds, which is of no use as a timer.

bool iRng_ProcessorClockResolution(struct timespec* resolution) {
    (void)resolution;
    return false;
}

bool iRng_ReadProcessorClock(struct timespec* reading) {
    (void)reading;
    return false;
}
