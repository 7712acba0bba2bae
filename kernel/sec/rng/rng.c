#include "kernel/sec/rng/rng.h"

#include <stdatomic.h>
#include <stdlib.h>
#include <string.h>

#include "kernel/flat/secure_clear.h"
#include "kernel/krn/ha/ha.h"
#include "kernel/sec/rng/rng_system.h"
#include "kernel/thr/thr_sync.h"

enum {
    POOL_SIZE = 32,
    UPDATE_THRESHOLD = 128,  ///< So many entropy values make a step empty their pool.
};

// Under the section.
static ThrCS section;
static uint32_t entropy[RNG_MAX_STRENGTH];
static unsigned entropyCount;
static uint8_t randomPool[POOL_SIZE + sizeof(uint32_t)];  // with room to shift a timer value in
static bool shiftsTimerIn;

// Read without it. Both are set before the pool is filled: who then takes a step waits for the section.
static atomic_bool prngInitialized;
static atomic_uint prngStrength;

static atomic_bool timerInitialized;
static _Atomic uint32_t timerResolution;
static FILE* _Atomic traceFile;

static size_t smaller(size_t a, size_t b) {
    return a < b ? a : b;
}

/// Writes the first `length` bytes of a digest; nothing after a failure.
static bool digest(unsigned algorithm, const void* data, size_t dataLength, uint8_t* output, size_t length) {
    haContext context;
    const bool done = haHashAll(&context, data, dataLength, algorithm, 0, 0) == HA_OK;
    if (done) {
        memcpy(output, context.digest, length);
    }
    SecureClearMemory(&context, sizeof context);
    return done;
}

/// Wipes the bytes when it is done.
static void mixIntoPool(uint8_t bytes[POOL_SIZE]) {
    for (size_t i = 0; i < POOL_SIZE; ++i) {
        randomPool[i] ^= bytes[i];
    }
    SecureClearMemory(bytes, POOL_SIZE);
}

static void initTimerOnce(void) {
    if (!timerInitialized) {
        timerResolution = iRng_InitHighResTimer();
        timerInitialized = true;
    }
}

bool iRng_GetPrngInitialized(void) {
    return prngInitialized;
}

void iRng_SetPrngInitialized(bool initialized) {
    prngInitialized = initialized;
}

unsigned iRng_GetPrngStrength(void) {
    return prngInitialized ? prngStrength : 0;
}

int iRng_SetPrngStrength(unsigned strength) {
    if (!prngInitialized) {
        return RNG_NOT_INITIALIZED;
    }
    prngStrength = strength;
    return RNG_OK;
}

static void raiseStrength(unsigned strength) {
    if (strength > iRng_GetPrngStrength()) {
        iRng_SetPrngStrength(strength);
    }
}

unsigned iRng_AddRandomness(uint32_t value, bool add) {
    if (add && entropyCount < RNG_MAX_STRENGTH) {
        entropy[entropyCount++] = value;
    }
    return entropyCount;
}

void iRng_FillEntropyPool(unsigned strength, bool reset) {
    strength = smaller(strength, RNG_MAX_STRENGTH);
    if (reset) {
        entropyCount = 0;
        iRng_SetPrngStrength(strength);
    } else if (strength < entropyCount) {
        return;
    } else {
        raiseStrength(strength);
    }

    while (entropyCount < strength) {
        uint32_t count;
        uint32_t timer;
        iRng_GetRealRandom(&count, &timer);
        iRng_AddRandomness(count, true);
        iRng_AddRandomness(timer, entropyCount < strength);
    }
    for (unsigned i = entropyCount; i < RNG_MAX_STRENGTH; ++i) {
        entropy[i] = (uint32_t)rand();
    }
}

int iRng_CompleteUpdate(void) {
    uint8_t condensed[POOL_SIZE];
    if (!digest(HA_SHA256, entropy, entropyCount * sizeof *entropy, condensed, POOL_SIZE)) {
        return RNG_FAILED;
    }
    mixIntoPool(condensed);
    raiseStrength(entropyCount);
    SecureClearMemory(entropy, sizeof entropy);
    entropyCount = 0;
    return RNG_OK;
}

int iRng_RandomStep(uint8_t output[RNG_STEP_SIZE]) {
    // Without these, both processes would go on with the same bytes after a fork.
    uint8_t fresh[POOL_SIZE];
    if (!iRng_SystemRandom(fresh, sizeof fresh)) {
        return RNG_FAILED;
    }
    mixIntoPool(fresh);

    if (entropyCount >= UPDATE_THRESHOLD) {
        iRng_CompleteUpdate();
    }
    if (!digest(HA_MD5, randomPool, POOL_SIZE, output, RNG_STEP_SIZE)) {
        return RNG_FAILED;
    }

    const uint32_t timer = iRng_HighResTimer();
    if (shiftsTimerIn) {
        memmove(randomPool + sizeof timer, randomPool, POOL_SIZE);
        memcpy(randomPool, &timer, sizeof timer);
    } else {
        iRng_AddRandomness(timer, true);
    }
    shiftsTimerIn = !shiftsTimerIn;

    if (!digest(HA_SHA256, randomPool, sizeof randomPool, randomPool, POOL_SIZE)) {
        iRng_SetPrngInitialized(false);
        return RNG_FAILED;
    }
    return RNG_OK;
}

uint32_t Rng_PseudoRandomInit(unsigned strength, bool force) {
    strength = strength < RNG_MIN_STRENGTH ? RNG_MIN_STRENGTH : smaller(strength, RNG_MAX_STRENGTH);
    if (!force && iRng_GetPrngStrength() >= strength) {
        return timerResolution;
    }
    // The section does nothing until the library is threaded. A failure leaves the pool as it is, and a pool that is
    // not initialised gives no bytes.
    if (ThrProcInit() == THR_ERR_OK && ThrCSLock(&section) == THR_ERR_OK) {
        if (force || iRng_GetPrngStrength() < strength) {
            initTimerOnce();
            iRng_SetPrngInitialized(true);
            iRng_FillEntropyPool(strength, true);
            iRng_CompleteUpdate();
        }
        ThrCSUnlock(&section);
    }
    return timerResolution;
}

int Rng_PseudoRandom(void* buffer, size_t length) {
    int rc = prngInitialized ? RNG_OK : RNG_NOT_INITIALIZED;
    for (size_t done = 0; rc == RNG_OK && done < length; done += RNG_STEP_SIZE) {
        if (ThrCSLock(&section) != THR_ERR_OK) {
            return RNG_FAILED;
        }
        uint8_t step[RNG_STEP_SIZE];
        rc = iRng_RandomStep(step);
        ThrCSUnlock(&section);
        if (rc == RNG_OK) {
            memcpy((uint8_t*)buffer + done, step, smaller(length - done, RNG_STEP_SIZE));
        }
        SecureClearMemory(step, sizeof step);
    }
    return rc;
}

int Rng_PseudoRandomConvenience(void* buffer, size_t length) {
    Rng_PseudoRandomInit(RNG_DEFAULT_STRENGTH, false);
    return Rng_PseudoRandom(buffer, length);
}

int Rng_RealRandom(void* buffer, size_t length) {
    enum { SAMPLES_TAKEN = 64, SAMPLES_USED = 16 };
    initTimerOnce();
    bool succeeded = true;
    for (size_t done = 0; succeeded && done < length; done += RNG_STEP_SIZE) {
        uint32_t samples[SAMPLES_TAKEN][2];
        for (size_t i = 0; i < SAMPLES_TAKEN; ++i) {
            iRng_GetRealRandom(&samples[i][0], &samples[i][1]);
        }
        succeeded = digest(HA_MD5, samples, SAMPLES_USED * sizeof *samples, (uint8_t*)buffer + done,
                           smaller(length - done, RNG_STEP_SIZE));
        SecureClearMemory(samples, sizeof samples);
    }
    return succeeded ? RNG_OK : RNG_FAILED;
}

void Rng_SetTracefile(FILE* file) {
    traceFile = file;
}
