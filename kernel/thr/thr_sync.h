// The locks of the thread library. The caller provides their memory; all functions return a `THR_ERR_` code.
//
// Until the library is threaded (`ThrProcInit`), mutexes, critical sections and events do nothing and succeed, while
// semaphores and read-write locks keep their counts and give `THR_ERR_TIMEOUT` where they would have to wait. So make
// it threaded before the first lock is taken, not while one is held.
//
// Deleting anything but an event gives `THR_ERR_NOT_INITIALIZED` while the library is not initialised.
//
// Timeouts are milliseconds of the monotonic clock: 0 tries once, `THR_INFINITE` waits for ever.
#pragma once

#include <stdbool.h>
#include <stdint.h>

#include "kernel/thr/thr.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { THR_INFINITE = -1 };

typedef struct ThrMtx {
    ThrPMutex native;
} ThrMtx;

int ThrMtxInit(ThrMtx* mutex);
int ThrMtxLock(ThrMtx* mutex);
/// `THR_ERR_OWNED_BY_OTHER` when the mutex is held.
int ThrMtxTryLock(ThrMtx* mutex);
int ThrMtxUnlock(ThrMtx* mutex);
int ThrMtxDelete(ThrMtx* mutex);

/// A mutex that its owner may lock again. Unlocking it more often than it was locked ends the process.
typedef struct ThrRecMtx {
    int lockCount;
    ThrId owner;  ///< `THR_INVALID_ID` when it is free.
    ThrPMutex native;
    char* name;  ///< For the last message of the process; may be null.
} ThrRecMtx;

int ThrRecMtxInit(ThrRecMtx* mutex, const char* name);
int ThrRecMtxLock(ThrRecMtx* mutex);
int ThrRecMtxUnlock(ThrRecMtx* mutex);
int ThrRecMtxDelete(ThrRecMtx* mutex);

/// A critical section: a recursive mutex that may start as zero bytes, and then initialises itself when it is locked.
typedef struct ThrCS {
    uint32_t tag;  ///< "DONE" once it is initialised.
    ThrRecMtx mutex;
} ThrCS;

/// `THR_ERR_ALREADY_EXISTS` for a section that is initialised.
int ThrCSInit2(ThrCS* section, const char* name);
int ThrCSLock(ThrCS* section);
int ThrCSUnlock(ThrCS* section);
int ThrCSDelete(ThrCS* section);

/// A flag to wait for; it starts cleared.
typedef struct ThrEvt {
    ThrPCondition condition;
    ThrPMutex mutex;
    bool isSet;
} ThrEvt;

int ThrEvtInit(ThrEvt* event);
/// Wakes one waiter.
int ThrEvtSet(ThrEvt* event);
int ThrEvtReset(ThrEvt* event);
/// Wait until the event is set; the second form clears it.
int ThrEvtWait(ThrEvt* event, int timeout);
int ThrEvtWaitReset(ThrEvt* event, int timeout);
int ThrEvtDelete(ThrEvt* event);

typedef struct ThrSem {
    ThrMtx mutex;
    ThrEvt raised;
    int count;
} ThrSem;

int ThrSemInit(ThrSem* semaphore, int count);
int ThrSemUp(ThrSem* semaphore, int units);
/// Waits for a unit and takes it. `THR_ERR_NOT_SUPPORTED` unless `units` is 1.
int ThrSemDown(ThrSem* semaphore, int units);
int ThrSemDelete(ThrSem* semaphore);

/// A read-write lock that admits no reader while a writer waits.
typedef struct ThrRwl {
    ThrMtx mutex;
    ThrEvt readersEvent;
    ThrEvt writerEvent;
    int state;  ///< The number of readers, or -1 for a writer.
    int waitingWriters;
} ThrRwl;

int ThrRwlInit(ThrRwl* lock);
int ThrRwlSharedLock(ThrRwl* lock, int timeout);
int ThrRwlExclusiveLock(ThrRwl* lock, int timeout);
/// Gives back either kind. `THR_ERR_NOT_LOCKED` when nobody holds the lock.
int ThrRwlUnlock(ThrRwl* lock);
int ThrRwlDelete(ThrRwl* lock);

#ifdef __cplusplus
}
#endif
