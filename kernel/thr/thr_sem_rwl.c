// Semaphores and read-write locks, made of a mutex and events.
//
// Setting an event wakes one waiter, and setting it twice may count once. So whoever is admitted passes the wake-up on
// when there is room for more.
#include "kernel/thr/thr_internal.h"

enum { HELD_BY_WRITER = -1 };

static int firstFailure(int first, int second) {
    return first != THR_ERR_OK ? first : second;
}

/// Sleeps, with `mutex` released, until the event is set, and clears it. Holds the mutex again whatever the result.
static int sleepOn(ThrEvt* event, ThrMtx* mutex, ThrIDeadline deadline) {
    if (!ThrIsThreaded()) {
        return THR_ERR_TIMEOUT;  // nobody could set it
    }
    ThrMtxUnlock(mutex);
    const int rc = ThrIEvtWaitUntil(event, deadline, true);
    return firstFailure(ThrMtxLock(mutex), rc);
}

// Semaphore

int ThrSemInit(ThrSem* semaphore, int count) {
    semaphore->count = count;
    int rc = ThrMtxInit(&semaphore->mutex);
    if (rc == THR_ERR_OK && (rc = ThrEvtInit(&semaphore->raised)) != THR_ERR_OK) {
        ThrMtxDelete(&semaphore->mutex);
    }
    return rc;
}

int ThrSemUp(ThrSem* semaphore, int units) {
    int rc = ThrMtxLock(&semaphore->mutex);
    if (rc != THR_ERR_OK) {
        return rc;
    }
    semaphore->count += units;
    rc = ThrEvtSet(&semaphore->raised);
    return firstFailure(rc, ThrMtxUnlock(&semaphore->mutex));
}

int ThrSemDown(ThrSem* semaphore, int units) {
    int rc = units == 1 ? ThrMtxLock(&semaphore->mutex) : THR_ERR_NOT_SUPPORTED;
    if (rc != THR_ERR_OK) {
        return rc;
    }
    while (semaphore->count <= 0 && rc == THR_ERR_OK) {
        rc = sleepOn(&semaphore->raised, &semaphore->mutex, THR_I_NEVER);
    }
    if (rc == THR_ERR_OK && --semaphore->count > 0) {
        rc = ThrEvtSet(&semaphore->raised);
    }
    return firstFailure(rc, ThrMtxUnlock(&semaphore->mutex));
}

int ThrSemDelete(ThrSem* semaphore) {
    const int rc = ThrEvtDelete(&semaphore->raised);
    return firstFailure(rc, ThrMtxDelete(&semaphore->mutex));
}

// Read-write lock

int ThrRwlInit(ThrRwl* lock) {
    lock->state = 0;
    lock->waitingWriters = 0;
    int rc = ThrMtxInit(&lock->mutex);
    if (rc != THR_ERR_OK) {
        return rc;
    }
    rc = ThrEvtInit(&lock->readersEvent);
    if (rc == THR_ERR_OK && (rc = ThrEvtInit(&lock->writerEvent)) != THR_ERR_OK) {
        ThrEvtDelete(&lock->readersEvent);
    }
    if (rc != THR_ERR_OK) {
        ThrMtxDelete(&lock->mutex);
    }
    return rc;
}

static bool admitsReaders(const ThrRwl* lock) {
    return lock->state != HELD_BY_WRITER && lock->waitingWriters == 0;
}

/// Wakes whoever can have the lock now.
static int wakeNext(ThrRwl* lock) {
    if (admitsReaders(lock)) {
        return ThrEvtSet(&lock->readersEvent);
    }
    return lock->state == 0 ? ThrEvtSet(&lock->writerEvent) : THR_ERR_OK;
}

int ThrRwlSharedLock(ThrRwl* lock, int timeout) {
    const ThrIDeadline deadline = ThrIDeadlineAfter(timeout);
    int rc = ThrMtxLock(&lock->mutex);
    if (rc != THR_ERR_OK) {
        return rc;
    }
    const bool mustWait = !admitsReaders(lock);
    while (!admitsReaders(lock) && rc == THR_ERR_OK) {
        rc = sleepOn(&lock->readersEvent, &lock->mutex, deadline);
    }
    if (admitsReaders(lock)) {
        ++lock->state;
        rc = mustWait ? wakeNext(lock) : THR_ERR_OK;
    }
    return firstFailure(rc, ThrMtxUnlock(&lock->mutex));
}

int ThrRwlExclusiveLock(ThrRwl* lock, int timeout) {
    const ThrIDeadline deadline = ThrIDeadlineAfter(timeout);
    int rc = ThrMtxLock(&lock->mutex);
    if (rc != THR_ERR_OK) {
        return rc;
    }
    ++lock->waitingWriters;
    while (lock->state != 0 && rc == THR_ERR_OK) {
        rc = sleepOn(&lock->writerEvent, &lock->mutex, deadline);
    }
    --lock->waitingWriters;
    if (lock->state == 0) {
        lock->state = HELD_BY_WRITER;
        rc = THR_ERR_OK;
    } else {
        wakeNext(lock);  // readers may have waited for this writer alone
    }
    return firstFailure(rc, ThrMtxUnlock(&lock->mutex));
}

int ThrRwlUnlock(ThrRwl* lock) {
    int rc = ThrMtxLock(&lock->mutex);
    if (rc != THR_ERR_OK) {
        return rc;
    }
    if (lock->state == 0) {
        rc = THR_ERR_NOT_LOCKED;
    } else {
        lock->state = lock->state == HELD_BY_WRITER ? 0 : lock->state - 1;
        rc = wakeNext(lock);
    }
    return firstFailure(rc, ThrMtxUnlock(&lock->mutex));
}

int ThrRwlDelete(ThrRwl* lock) {
    int rc = ThrEvtDelete(&lock->readersEvent);
    rc = firstFailure(rc, ThrEvtDelete(&lock->writerEvent));
    return firstFailure(rc, ThrMtxDelete(&lock->mutex));
}
