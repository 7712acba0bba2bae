#include <unistd.h>

#include "kernel/sec/rng/rng_system.h"

bool iRng_SystemRandom(void* buffer, size_t length) {
    return getentropy(buffer, length) == 0;
}

bool iRng_ProcessorClockResolution(struct timespec* resolution) {
    return clock_getres(CLOCK_PROCESS_CPUTIME_ID, resolution) == 0;
}

bool iRng_ReadProcessorClock(struct timespec* reading) {
    return clock_gettime(CLOCK_PROCESS_CPUTIME_ID, reading) == 0;
}
