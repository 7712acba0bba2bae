// What the random generator needs of the operating system. False means that it is not to be had.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <time.h>

/// At most 256 bytes.
bool iRng_SystemRandom(void* buffer, size_t length);

/// The clock of the process's processor time.
bool iRng_ProcessorClockResolution(struct timespec* resolution);
bool iRng_ReadProcessorClock(struct timespec* reading);
