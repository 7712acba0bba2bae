// Mutexes and events.
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "kernel/flat/str_ascii.h"
#include "kernel/thr/thr_internal.h"

enum { NANOSECONDS_PER_SECOND = 1000000000, NANOSECONDS_PER_MILLISECOND = 1000000 };

static int codeOf(int systemError) {
    return systemError == 0 ? THR_ERR_OK : THR_ERR_OS;
}

// Mutex

int ThrMtxInit(ThrMtx* mutex) {
    return codeOf(pthread_mutex_init(&mutex->native, NULL));
}

int ThrMtxLock(ThrMtx* mutex) {
    return ThrIsThreaded() ? codeOf(pthread_mutex_lock(&mutex->native)) : THR_ERR_OK;
}

int ThrMtxTryLock(ThrMtx* mutex) {
    const int error = ThrIsThreaded() ? pthread_mutex_trylock(&mutex->native) : 0;
    return error == EBUSY ? THR_ERR_OWNED_BY_OTHER : codeOf(error);
}

int ThrMtxUnlock(ThrMtx* mutex) {
    return ThrIsThreaded() ? codeOf(pthread_mutex_unlock(&mutex->native)) : THR_ERR_OK;
}

int ThrMtxDelete(ThrMtx* mutex) {
    return ThrIIsInitialized() ? codeOf(pthread_mutex_destroy(&mutex->native)) : THR_ERR_NOT_INITIALIZED;
}

// Recursive mutex. Its owner is also read by threads that don't hold it.

static void setOwner(ThrRecMtx* mutex, ThrId owner) {
    __atomic_store_n(&mutex->owner, owner, __ATOMIC_RELAXED);
}

static int initRecursive(pthread_mutex_t* native) {
    pthread_mutexattr_t attributes;
    int error = pthread_mutexattr_init(&attributes);
    if (error == 0) {
        error = pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
        error = error == 0 ? pthread_mutex_init(native, &attributes) : error;
        pthread_mutexattr_destroy(&attributes);
    }
    return codeOf(error);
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
    const int rc = initRecursive(&mutex->native);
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
    if (pthread_mutex_lock(&mutex->native) != 0) {
        return THR_ERR_INVALID_PARAMETER;
    }
    ++mutex->lockCount;
    setOwner(mutex, ThrGetCurrentId());
    return THR_ERR_OK;
}

int ThrIRecMtxUnlock(ThrRecMtx* mutex, const char* caller) {
    const ThrId owner = __atomic_load_n(&mutex->owner, __ATOMIC_RELAXED);
    if (ThrIdEqual(owner, THR_INVALID_ID)) {
        fprintf(stderr, "%s: PANIC: #unlock > #lock, tag: \"%s\"\n", caller,
                mutex->name != NULL ? mutex->name : "not set");
        abort();
    }
    if (!ThrIdEqual(owner, ThrGetCurrentId())) {
        return THR_ERR_OWNED_BY_OTHER;
    }
    if (--mutex->lockCount == 0) {
        setOwner(mutex, THR_INVALID_ID);
    }
    return codeOf(pthread_mutex_unlock(&mutex->native));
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
    return codeOf(pthread_mutex_destroy(&mutex->native));
}

// Event

static int initMonotonic(pthread_cond_t* condition) {
    pthread_condattr_t attributes;
    int error = pthread_condattr_init(&attributes);
    if (error == 0) {
        error = pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
        error = error == 0 ? pthread_cond_init(condition, &attributes) : error;
        pthread_condattr_destroy(&attributes);
    }
    return error;
}

int ThrEvtInit(ThrEvt* event) {
    event->isSet = false;
    if (initMonotonic(&event->condition) != 0) {
        return THR_ERR_OS;
    }
    if (pthread_mutex_init(&event->mutex, NULL) != 0) {
        pthread_cond_destroy(&event->condition);
        return THR_ERR_OS;
    }
    return THR_ERR_OK;
}

static int changeEvent(ThrEvt* event, bool isSet) {
    if (!ThrIsThreaded()) {
        return THR_ERR_OK;
    }
    if (pthread_mutex_lock(&event->mutex) != 0) {
        return THR_ERR_OS;
    }
    event->isSet = isSet;
    const int error = isSet ? pthread_cond_signal(&event->condition) : 0;
    pthread_mutex_unlock(&event->mutex);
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
    struct timespec now;
    if (timeout <= 0 || clock_gettime(CLOCK_MONOTONIC, &now) != 0) {
        return 0;
    }
    return (int64_t)now.tv_sec * NANOSECONDS_PER_SECOND + now.tv_nsec + (int64_t)timeout * NANOSECONDS_PER_MILLISECOND;
}

/// Needs the event's mutex.
static int awaitSet(ThrEvt* event, ThrIDeadline deadline, bool reset) {
    const struct timespec limit = {deadline / NANOSECONDS_PER_SECOND, deadline % NANOSECONDS_PER_SECOND};
    int error = 0;
    while (!event->isSet && error == 0) {
        error = deadline == THR_I_NEVER ? pthread_cond_wait(&event->condition, &event->mutex)
                                        : pthread_cond_timedwait(&event->condition, &event->mutex, &limit);
    }
    if (!event->isSet) {
        return error == ETIMEDOUT ? THR_ERR_TIMEOUT : THR_ERR_OS;
    }
    event->isSet = !reset;
    return THR_ERR_OK;
}

static void unlockEvent(void* event) {
    pthread_mutex_unlock(&((ThrEvt*)event)->mutex);
}

int ThrIEvtWaitUntil(ThrEvt* event, ThrIDeadline deadline, bool reset) {
    if (pthread_mutex_lock(&event->mutex) != 0) {
        return THR_ERR_OS;
    }
    int rc;
    pthread_cleanup_push(unlockEvent, event);  // the waiter may be cancelled
    rc = awaitSet(event, deadline, reset);
    pthread_cleanup_pop(1);
    return rc;
}

int ThrEvtWait(ThrEvt* event, int timeout) {
    return ThrIsThreaded() ? ThrIEvtWaitUntil(event, ThrIDeadlineAfter(timeout), false) : THR_ERR_OK;
}

int ThrEvtWaitReset(ThrEvt* event, int timeout) {
    return ThrIsThreaded() ? ThrIEvtWaitUntil(event, ThrIDeadlineAfter(timeout), true) : THR_ERR_OK;
}

int ThrEvtDelete(ThrEvt* event) {
    const int conditionError = pthread_cond_destroy(&event->condition);
    const int mutexError = pthread_mutex_destroy(&event->mutex);
    return codeOf(conditionError != 0 ? conditionError : mutexError);
}
