// The store lock: a write lock on the whole lock file.
//
// A POSIX system drops it as soon as the process closes any descriptor of that file, so nothing but this file opens it,
// and only while the lock is not held.
#include "Interfaces/SecureStore/impl/qsecplimsec_system.h"

static FILE* lockHandle;
static unsigned lockCount;
static int lockOwner;  // a forked child inherits these three, but not the lock

static void closeLockFile(void) {
    qsecplimsec_closeFile(lockHandle);
    lockHandle = NULL;
    lockCount = 0;
}

static bool isHeld(void) {
    if (lockCount > 0 && lockOwner != qsecplimsec_processId()) {
        closeLockFile();
    }
    return lockCount > 0;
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
    if (!qsecplimsec_lockFile(lockHandle)) {
        closeLockFile();
        return QSEC_PLIMSEC_RC_NO_WRITE_PERMISSION;
    }
    lockCount = 1;
    lockOwner = qsecplimsec_processId();
    return QSEC_PLIMSEC_RC_OK;
}

static bool unlock(void) {
    if (!isHeld() || --lockCount > 0) {
        return true;
    }
    const bool unlocked = qsecplimsec_unlockFile(lockHandle);
    closeLockFile();
    return unlocked;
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
