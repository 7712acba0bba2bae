// What the thread layer needs of the operating system. Nobody else includes this. Functions that return `int` give 0 or
// an error number of errno.h.
#pragma once

#include <errno.h>

#include "kernel/thr/thr_internal.h"

// Mutexes, which are not recursive, and conditions

int ThrPMutexInit(ThrPMutex* mutex);
int ThrPMutexLock(ThrPMutex* mutex);
/// EBUSY when it is held.
int ThrPMutexTryLock(ThrPMutex* mutex);
int ThrPMutexUnlock(ThrPMutex* mutex);
int ThrPMutexDelete(ThrPMutex* mutex);

int ThrPConditionInit(ThrPCondition* condition);
int ThrPConditionSignal(ThrPCondition* condition);
/// ETIMEDOUT once the deadline has passed. A waiter that is cancelled gives the mutex up.
int ThrPConditionWait(ThrPCondition* condition, ThrPMutex* mutex, ThrIDeadline deadline);
int ThrPConditionDelete(ThrPCondition* condition);

ThrIDeadline ThrPNow(void);

// Thread-specific data. Deleting a key runs no destructor.

int ThrPKeyCreate(ThrKey* key, void (*destructor)(void* value));
int ThrPKeyDelete(ThrKey key);
int ThrPKeySet(ThrKey key, void* value);
void* ThrPKeyGet(ThrKey key);

// Threads. Creating, adopting and retaining each give one reference, for `ThrPThreadRelease`.

enum { THR_P_MIN_STACK_SIZE = 128 * 1024, THR_P_MIN_DEFAULT_STACK_SIZE = 512 * 1024 };

/// The new thread calls `atEnd`, however its start function ends.
int ThrPThreadCreate(const ThrAttributes* attributes, ThrStart start, void* argument, void (*atEnd)(void),
                     ThrPThread* thread, ThrId* id);
int ThrPThreadAdoptCaller(ThrPThread* thread);
ThrPThread ThrPThreadRetain(ThrPThread thread);
void ThrPThreadRelease(ThrPThread thread);

int ThrPThreadJoin(ThrPThread thread, void** value);
/// EBUSY when it has not ended.
int ThrPThreadTryJoin(ThrPThread thread, void** value);
int ThrPThreadDetach(ThrPThread thread);
/// Both give ENOTSUP where the system can't.
int ThrPThreadCancel(ThrPThread thread);
int ThrPThreadKill(ThrPThread thread, int signal);

void ThrPSleepOneSecond(void);
