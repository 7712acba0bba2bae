// The store lock: a write lock on the whole lock file.
//
// The system drops it as soon as the process closes any descriptor of that file, so nothing but this file opens it, and
// only while the lock is not held.
#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include "Interfaces/SecureStore/impl/qsecplimsec_internal.h"

static FILE* lockHandle;
static unsigned lockCount;
static pid_t lockOwner;  // a forked child inherits these three, but not the lock

static void closeLockFile(void) {
    qsecplimsec_closeFile(lockHandle);
    lockHandle = NULL;
    lockCount = 0;
}

static bool isHeld(void) {
    if (lockCount > 0 && lockOwner != getpid()) {
        closeLockFile();
    }
    return lockCount > 0;
}

/// Returns 0 or the system's error number.
static int requestLock(int command, short type) {
    struct flock wholeFile = {.l_type = type, .l_whence = SEEK_SET};
    while (fcntl(fileno(lockHandle), command, &wholeFile) != 0) {
        if (errno != EINTR) {
            return errno;
        }
    }
    return 0;
}

static int lock(qsecplimsecConfiguration* configuration, void* unused) {
    (void)unused;
    if (isHeld()) {
        ++lockCount;
        return QSEC_PLIMSEC_RC_OK;
    }
    lockHandle = qsecplimsec_openFile(configuration->lockFile, true);
    if (lockHandle == NULL) {
        const int rc = createLimitedAccessFile(configuration->lockFile, &lockHandle, false);
        if (rc != QSEC_PLIMSEC_RC_OK) {
            return rc;
        }
    }
    const int error = requestLock(F_SETLKW, F_WRLCK);
    if (error != 0) {
        closeLockFile();
        return qsecplimsec_fail(QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION,
                                "System call 'fcntl' for locking failed with errno %d", error);
    }
    lockCount = 1;
    lockOwner = getpid();
    return QSEC_PLIMSEC_RC_OK;
}

static bool unlock(void) {
    if (!isHeld() || --lockCount > 0) {
        return true;
    }
    const int error = requestLock(F_SETLK, F_UNLCK);
    if (error != 0) {
        qsecplimsec_trace(1, "System call 'fcntl' for unlocking failed with errno %d", error);
    }
    closeLockFile();
    return error == 0;
}

bool qsecplimsec_lock(char* buffer, size_t size) {
    const bool locked = qsecplimsec_runConfigured(lock, NULL) == QSEC_PLIMSEC_RC_OK;
    qsecplimsec_reportTo(buffer, size, !locked);
    return locked;
}

bool qsecplimsec_unlock(char* buffer, size_t size) {
    const bool unlocked = unlock();
    qsecplimsec_reportTo(buffer, size, !unlocked);
    return unlocked;
}

int qsecplimsec_runLocked(qsecplimsecConfiguration* configuration, qsecplimsecOperation operation, void* argument) {
    int rc = lock(configuration, NULL);
    if (rc != QSEC_PLIMSEC_RC_OK) {
        return rc;
    }
    rc = operation(configuration, argument);
    return !unlock() && rc == QSEC_PLIMSEC_RC_OK ? QSEC_PLIMSEC_RC_ENVIRONMENT : rc;
}
