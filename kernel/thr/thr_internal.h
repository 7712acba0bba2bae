// What the files of the thread layer share. Nobody else includes this.
#pragma once

#include "kernel/thr/thr_sync.h"

/// A point in time, in nanoseconds of the monotonic clock.
typedef int64_t ThrIDeadline;

#define THR_I_NEVER INT64_MAX

ThrIDeadline ThrIDeadlineAfter(int timeout);

/// `ThrEvtWait` or `ThrEvtWaitReset` of a threaded library, with a deadline.
int ThrIEvtWaitUntil(ThrEvt* event, ThrIDeadline deadline, bool reset);

/// `ThrRecMtxUnlock` of a threaded library; a panic names `caller`.
int ThrIRecMtxUnlock(ThrRecMtx* mutex, const char* caller);
