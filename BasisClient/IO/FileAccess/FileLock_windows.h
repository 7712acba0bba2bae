// The lock over a whole file, for C and C++. Both functions return 0 or the system's error.
//
// It belongs to the handle, and it is not advisory: while it is held, no other handle can read or write the file, not
// even one of the same process. Views of the file are not affected.
#pragma once

#include "zemt/impl/windows_api.h"

/// `flags` are `LOCKFILE_EXCLUSIVE_LOCK` and `LOCKFILE_FAIL_IMMEDIATELY`.
static inline DWORD lockWholeFile(HANDLE file, DWORD flags) {
    OVERLAPPED fromStart;
    ZeroMemory(&fromStart, sizeof fromStart);
    return LockFileEx(file, flags, 0, MAXDWORD, MAXDWORD, &fromStart) ? 0 : GetLastError();
}

static inline DWORD unlockWholeFile(HANDLE file) {
    OVERLAPPED fromStart;
    ZeroMemory(&fromStart, sizeof fromStart);
    return UnlockFileEx(file, 0, MAXDWORD, MAXDWORD, &fromStart) ? 0 : GetLastError();
}
