// Critical sections. The tag is written under the initialisation mutex, and read before any lock is held.
#include "kernel/thr/thr_system.h"

enum { TAG_DONE = 'D' << 24 | 'O' << 16 | 'N' << 8 | 'E' };

static ThrPMutex initializationMutex = THR_P_FREE_MUTEX;

static bool isInitialized(const ThrCS* section) {
    return __atomic_load_n(&section->tag, __ATOMIC_ACQUIRE) == TAG_DONE;
}

static void setTag(ThrCS* section, uint32_t tag) {
    __atomic_store_n(&section->tag, tag, __ATOMIC_RELEASE);
}

int ThrCSInit2(ThrCS* section, const char* name) {
    int rc = ThrIProcInit();
    if (rc != THR_ERR_OK) {
        return rc;
    }
    ThrPMutexLock(&initializationMutex);
    rc = isInitialized(section) ? THR_ERR_ALREADY_EXISTS : ThrRecMtxInit(&section->mutex, name);
    if (rc == THR_ERR_OK) {
        setTag(section, TAG_DONE);
    }
    ThrPMutexUnlock(&initializationMutex);
    return rc;
}

int ThrCSLock(ThrCS* section) {
    if (!ThrIsThreaded()) {
        return THR_ERR_OK;
    }
    if (!isInitialized(section)) {
        const int rc = ThrCSInit2(section, NULL);
        if (rc != THR_ERR_OK && rc != THR_ERR_ALREADY_EXISTS) {
            return THR_ERR_INTERNAL;
        }
    }
    return ThrRecMtxLock(&section->mutex);
}

int ThrCSUnlock(ThrCS* section) {
    if (!ThrIsThreaded()) {
        return THR_ERR_OK;
    }
    return isInitialized(section) ? ThrIRecMtxUnlock(&section->mutex, "ThrCSUnlock") : THR_ERR_NOT_INITIALIZED;
}

int ThrCSDelete(ThrCS* section) {
    int rc = THR_ERR_NOT_INITIALIZED;
    ThrPMutexLock(&initializationMutex);
    if (ThrIIsInitialized() && isInitialized(section)) {
        setTag(section, 0);
        rc = ThrRecMtxDelete(&section->mutex);
    }
    ThrPMutexUnlock(&initializationMutex);
    return rc;
}
