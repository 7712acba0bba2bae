// Thread-specific data. Key variables are written under the mutex and read without it.
#include <stdlib.h>

#include "kernel/thr/thr_system.h"

typedef struct KeyEntry {
    struct KeyEntry* next;
    void (*destructor)(void* value);
    ThrKey key;
} KeyEntry;

static ThrPMutex keysMutex = THR_P_FREE_MUTEX;
static KeyEntry* keys;

static ThrKey loadKey(const ThrKey* key) {
    return __atomic_load_n(key, __ATOMIC_ACQUIRE);
}

static void storeKey(ThrKey* key, ThrKey value) {
    __atomic_store_n(key, value, __ATOMIC_RELEASE);
}

/// The link that points to a key's entry; without one, the null link at the end.
static KeyEntry** linkToKey(ThrKey key) {
    KeyEntry** link = &keys;
    while (*link != NULL && (*link)->key != key) {
        link = &(*link)->next;
    }
    return link;
}

static int createKey(ThrKey* key, void (*destructor)(void* value)) {
    KeyEntry** const link = linkToKey(loadKey(key));
    if (*link != NULL) {
        return THR_ERR_ALREADY_EXISTS;
    }
    KeyEntry* const entry = malloc(sizeof *entry);
    ThrKey native;
    if (entry == NULL || ThrPKeyCreate(&native, destructor) != 0) {
        const int rc = entry == NULL ? THR_ERR_NO_MEMORY : THR_ERR_NO_RESOURCES;
        free(entry);
        storeKey(key, THR_INVALID_KEY);
        return rc;
    }
    *entry = (KeyEntry){NULL, destructor, native};
    *link = entry;
    storeKey(key, entry->key);
    return THR_ERR_OK;
}

static int deleteKey(ThrKey* key) {
    if (loadKey(key) == THR_INVALID_KEY) {
        return THR_ERR_INVALID_PARAMETER;
    }
    KeyEntry** const link = linkToKey(loadKey(key));
    KeyEntry* const entry = *link;
    if (entry == NULL || ThrPKeyDelete(entry->key) != 0) {
        return THR_ERR_INVALID_KEY;
    }
    *link = entry->next;
    free(entry);
    storeKey(key, THR_INVALID_KEY);
    return THR_ERR_OK;
}

int ThrKeyGet(ThrKey* key, void (*destructor)(void* value)) {
    ThrPMutexLock(&keysMutex);
    const int rc = createKey(key, destructor);
    ThrPMutexUnlock(&keysMutex);
    return rc;
}

int ThrKeyDel(ThrKey* key) {
    ThrPMutexLock(&keysMutex);
    const int rc = deleteKey(key);
    ThrPMutexUnlock(&keysMutex);
    return rc;
}

static int createOnDemand(ThrKey* key) {
    const int rc = loadKey(key) == THR_INVALID_KEY ? ThrKeyGet(key, NULL) : THR_ERR_OK;
    return rc == THR_ERR_ALREADY_EXISTS ? THR_ERR_OK : rc;
}

int ThrKeyVarSet(ThrKey* key, void* value) {
    const int rc = createOnDemand(key);
    if (rc != THR_ERR_OK) {
        return rc;
    }
    switch (ThrPKeySet(loadKey(key), value)) {
    case 0: return THR_ERR_OK;
    case ENOMEM: return THR_ERR_NO_MEMORY;
    case EINVAL: return THR_ERR_INVALID_KEY;
    default: return THR_ERR_OS;
    }
}

void* ThrKeyVarGet(ThrKey* key) {
    return createOnDemand(key) == THR_ERR_OK ? ThrPKeyGet(loadKey(key)) : NULL;
}
