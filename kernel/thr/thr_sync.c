// Mutexes and events.
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "kernel/flat/str_ascii.h"
#include "kernel/thr/thr_system.h"

enum { NANOSECONDS_PER_MILLISECOND = 1000000 };

static int codeOf(int systemError) {
    return systemError == 0 ? THR_ERR_OK : THR_ERR_OS;
}

// Mutex

int ThrMtxInit(ThrMtx* mutex) {
    return codeOf(ThrPMutexInit(&mutex->native));
}

int ThrMtxLock(ThrMtx* mutex) {
    return ThrIsThreaded() ? codeOf(ThrPMutexLock(&mutex->native)) : THR_ERR_OK;
}

int ThrMtxTryLock(ThrMtx* mutex) {
    const int error = ThrIsThreaded() ? ThrPMutexTryLock(&mutex->native) : 0;
    return error == EBUSY ? THR_ERR_OWNED_BY_OTHER : codeOf(error);
}

int ThrMtxUnlock(ThrMtx* mutex) {
    return ThrIsThreaded() ? codeOf(ThrPMutexUnlock(&mutex->native)) : THR_ERR_OK;
}

int ThrMtxDelete(ThrMtx* mutex) {
    return ThrIIsInitialized() ? codeOf(ThrPMutexDelete(&mutex->native)) : THR_ERR_NOT_INITIALIZED;
}

// Recursive mutex. Its owner is also read by threads that don't hold it.

static ThrId ownerOf(const ThrRecMtx* mutex) {
    return __atomic_load_n(&mutex->owner, __ATOMIC_RELAXED);
}

static void setOwner(ThrRecMtx* mutex, ThrId owner) {
    __atomic_store_n(&mutex->owner, owner, __ATOMIC_RELAXED);
}

int ThrRecMtxInit(ThrRecMtx* mutex, const char* name) {
    char* copy = NULL;
    if (name != NULL) {
        copy = malloc(strlen(name) + 1);
        if (copy == NULL) {
            return THR_ERR_NO_MEMORY;
        }
        A7sToUcs(copy, name);
    }
    const int rc = codeOf(ThrPMutexInit(&mutex->native));
    if (rc != THR_ERR_OK) {
        free(copy);
        return rc;
    }
    mutex->lockCount = 0;
    mutex->name = copy;
    setOwner(mutex, THR_INVALID_ID);
    return THR_ERR_OK;
}

int ThrRecMtxLock(ThrRecMtx* mutex) {
    if (!ThrIsThreaded()) {
        return THR_ERR_OK;
    }
    if (!ThrIdEqual(ownerOf(mutex), ThrGetCurrentId()) && ThrPMutexLock(&mutex->native) != 0) {
        return THR_ERR_INVALID_PARAMETER;
    }
    ++mutex->lockCount;
    setOwner(mutex, ThrGetCurrentId());
    return THR_ERR_OK;
}

int ThrIRecMtxUnlock(ThrRecMtx* mutex, const char* caller) {
    const ThrId owner = ownerOf(mutex);
    if (ThrIdEqual(owner, THR_INVALID_ID)) {
        fprintf(stderr, "%s: PANIC: #unlock > #lock, tag: \"%s\"\n", caller,
                mutex->name != NULL ? mutex->name : "not set");
        abort();
    }
    if (!ThrIdEqual(owner, ThrGetCurrentId())) {
        return THR_ERR_OWNED_BY_OTHER;
    }
    if (--mutex->lockCount != 0) {
        return THR_ERR_OK;
    }
    setOwner(mutex, THR_INVALID_ID);
    return codeOf(ThrPMutexUnlock(&mutex->native));
}

int ThrRecMtxUnlock(ThrRecMtx* mutex) {
    return ThrIsThreaded() ? ThrIRecMtxUnlock(mutex, "ThrRecMtxUnlock") : THR_ERR_OK;
}

int ThrRecMtxDelete(ThrRecMtx* mutex) {
    if (!ThrIIsInitialized()) {
        return THR_ERR_NOT_INITIALIZED;
    }
    free(mutex->name);
    mutex->name = NULL;
    return codeOf(ThrPMutexDelete(&mutex->native));
}

// Event

int ThrEvtInit(ThrEvt* event) {
    event->isSet = false;
    if (ThrPConditionInit(&event->condition) != 0) {
        return THR_ERR_OS;
    }
    if (ThrPMutexInit(&event->mutex) != 0) {
        ThrPConditionDelete(&event->condition);
        return THR_ERR_OS;
    }
    return THR_ERR_OK;
}

static int changeEvent(ThrEvt* event, bool isSet) {
    if (!ThrIsThreaded()) {
        return THR_ERR_OK;
    }
    if (ThrPMutexLock(&event->mutex) != 0) {
        return THR_ERR_OS;
    }
    event->isSet = isSet;
    const int error = isSet ? ThrPConditionSignal(&event->condition) : 0;
    ThrPMutexUnlock(&event->mutex);
    return codeOf(error);
}

int ThrEvtSet(ThrEvt* event) {
    return changeEvent(event, true);
}

int ThrEvtReset(ThrEvt* event) {
    return changeEvent(event, false);
}

ThrIDeadline ThrIDeadlineAfter(int timeout) {
    if (timeout == THR_INFINITE) {
        return THR_I_NEVER;
    }
    return timeout > 0 ? ThrPNow() + (int64_t)timeout * NANOSECONDS_PER_MILLISECOND : 0;
}

/// Needs the event's mutex.
static int awaitSet(ThrEvt* event, ThrIDeadline deadline, bool reset) {
    int error = 0;
    while (!event->isSet && error == 0) {
        error = ThrPConditionWait(&event->condition, &event->mutex, deadline);
    }
    if (!event->isSet) {
        return error == ETIMEDOUT ? THR_ERR_TIMEOUT : THR_ERR_OS;
    }
    event->isSet = !reset;
    return THR_ERR_OK;
}

int ThrIEvtWaitUntil(ThrEvt* event, ThrIDeadline deadline, bool reset) {
    if (ThrPMutexLock(&event->mutex) != 0) {
        return THR_ERR_OS;
    }
    const int rc = awaitSet(event, deadline, reset);
    ThrPMutexUnlock(&event->mutex);
    return rc;
}

int ThrEvtWait(ThrEvt* event, int timeout) {
    return ThrIsThreaded() ? ThrIEvtWaitUntil(event, ThrIDeadlineAfter(timeout), false) : THR_ERR_OK;
}

int ThrEvtWaitReset(ThrEvt* event, int timeout) {
    return ThrIsThreaded() ? ThrIEvtWaitUntil(event, ThrIDeadlineAfter(timeout), true) : THR_ERR_OK;
}

int ThrEvtDelete(ThrEvt* event) {
    const int conditionError = ThrPConditionDelete(&event->condition);
    const int mutexError = ThrPMutexDelete(&event->mutex);
    return codeOf(conditionError != 0 ? conditionError : mutexError);
}
