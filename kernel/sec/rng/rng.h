// The random generator of the secure store.
//
// Timer samples are collected in an entropy pool, whose digest is mixed into a random pool of 32 bytes. Each step mixes
// in bytes of the operating system too, gives out the pool's MD5 digest, and stirs the pool with SHA-256.
//
// A sample spins for up to 10 ms of processor time, so initialising takes over a second together with the clock's
// calibration: do it before taking locks that others wait for. Any thread may call the `Rng_` functions. They make the
// thread library threaded; call `ThrSharedLibraryAware` first when threads may still use them at exit.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
    RNG_OK = 0,
    RNG_NOT_INITIALIZED = 1,
    RNG_FAILED = 2,  ///< A digest or the operating system's random source.
};

/// A strength is the number of entropy values, two for each sample.
enum { RNG_MIN_STRENGTH = 40, RNG_DEFAULT_STRENGTH = 128, RNG_MAX_STRENGTH = 256 };

enum { RNG_STEP_SIZE = 16 };

/// Fills the pool, unless it has that strength and `force` is false. Returns the timer's ticks per second.
uint32_t Rng_PseudoRandomInit(unsigned strength, bool force);

/// Random bytes from the pool. The second form initialises it with the default strength when it has less.
int Rng_PseudoRandom(void* buffer, size_t length);
int Rng_PseudoRandomConvenience(void* buffer, size_t length);

/// Random bytes from timer samples alone, 64 of them for every 16 bytes.
int Rng_RealRandom(void* buffer, size_t length);

/// Remembers a stream; nothing is written to it.
void Rng_SetTracefile(FILE* file);

// The steps of the functions above. They take no lock.

bool iRng_GetPrngInitialized(void);
void iRng_SetPrngInitialized(bool initialized);
/// 0 and `RNG_NOT_INITIALIZED` when the pool is not initialised.
unsigned iRng_GetPrngStrength(void);
int iRng_SetPrngStrength(unsigned strength);

/// Appends a value to the entropy pool when `add` is true and there is room. Returns the number of values.
unsigned iRng_AddRandomness(uint32_t value, bool add);
/// Takes samples until the entropy pool has `strength` values; with `reset` from the start.
void iRng_FillEntropyPool(unsigned strength, bool reset);
/// Empties the entropy pool into the random pool.
int iRng_CompleteUpdate(void);
int iRng_RandomStep(uint8_t output[RNG_STEP_SIZE]);

/// Chooses the timer and returns its ticks per second.
uint32_t iRng_InitHighResTimer(void);
uint32_t iRng_HighResTimer(void);
/// A sample: how often the process clock could be read until it reached its next 10 ms, and the timer after that.
void iRng_GetRealRandom(uint32_t* count, uint32_t* timer);

#ifdef __cplusplus
}
#endif
