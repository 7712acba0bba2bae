// The library's state and its threads.
//
// An id whose thread is gone must never reach the system, so every operation finds it in the registry first and keeps
// the table mutex while it uses it. That works because a joinable thread's id stays valid until it is joined here,
// whereas a detached thread, and one that somebody else has created, leaves the registry before it ends.
#include <stdatomic.h>
#include <stdlib.h>

#include "kernel/thr/thr_system.h"

typedef struct Entry {
    struct Entry* next;
    ThrId id;
    ThrPThread thread;
    bool created;  ///< By `ThrCreate2`; else it is the thread that initialised the library.
    bool detached;
    bool beingJoined;  ///< Somebody waits for it, without the table mutex.
    bool ended;        ///< Its start function is over.
} Entry;

// The mutexes are never destroyed: threads may outlive `ThrProcExit`. The first is taken before the second.
static ThrPMutex libraryMutex = THR_P_FREE_MUTEX;
static ThrPMutex tableMutex = THR_P_FREE_MUTEX;

static atomic_bool initialized;
static atomic_bool threaded;
static atomic_bool inSharedLibrary;
static atomic_bool waitingForSeveral;
static bool exitHandlerRegistered;  // under the library mutex

// The registry, oldest first. These functions need the table mutex.

static Entry* registry;

/// The link that points to a thread's entry; without one, the null link at the end.
static Entry** linkTo(ThrId id) {
    Entry** link = &registry;
    while (*link != NULL && !ThrIdEqual((*link)->id, id)) {
        link = &(*link)->next;
    }
    return link;
}

static void unregister(ThrId id) {
    Entry** const link = linkTo(id);
    Entry* const entry = *link;
    if (entry != NULL) {
        *link = entry->next;
        ThrPThreadRelease(entry->thread);
        free(entry);
    }
}

static void append(Entry* entry) {
    unregister(entry->id);  // a former thread's, whose id the system has given out again
    *linkTo(entry->id) = entry;
}

static bool canBeJoined(const Entry* entry) {
    return entry != NULL && !entry->detached && !entry->beingJoined;
}

/// Forgets a thread that is still there. Nobody can join it afterwards, so the system must free it.
static void abandon(const Entry* entry) {
    if (entry->created && canBeJoined(entry)) {
        ThrPThreadDetach(entry->thread);
    }
    unregister(entry->id);
}

/// The next thread from `entry` on that the caller can join, or null.
static Entry* nextToJoin(Entry* entry) {
    while (entry != NULL && (!canBeJoined(entry) || ThrIdEqual(entry->id, ThrGetCurrentId()))) {
        entry = entry->next;
    }
    return entry;
}

static int joinIfEnded(const Entry* entry, void** value) {
    switch (ThrPThreadTryJoin(entry->thread, value)) {
    case 0: unregister(entry->id); return THR_ERR_OK;
    case EBUSY: return THR_ERR_ALIVE;
    case ESRCH:
    case EINVAL: return THR_ERR_INVALID_ID;
    default: return THR_ERR_OS;
    }
}

// The process

static void exitHandler(void) {
    ThrProcExit();
}

static void noteEndOfInitializer(void* unused) {
    (void)unused;
    ThrPMutexLock(&tableMutex);
    const Entry* const self = *linkTo(ThrGetCurrentId());
    if (self != NULL && !self->beingJoined) {
        unregister(self->id);
    }
    ThrPMutexUnlock(&tableMutex);
}

/// Any thread of the process may be the first to call `getpwuid`, say, and its creator may join it unseen.
static bool watchForOwnEnd(void) {
    static ThrKey key = THR_INVALID_KEY;
    const int rc = ThrKeyGet(&key, noteEndOfInitializer);
    return (rc == THR_ERR_OK || rc == THR_ERR_ALREADY_EXISTS) && ThrKeyVarSet(&key, &key) == THR_ERR_OK;
}

static int initialize(void) {
    Entry* const self = watchForOwnEnd() ? calloc(1, sizeof *self) : NULL;
    if (self == NULL) {
        return THR_ERR_NO_MEMORY;
    }
    const int error = ThrPThreadAdoptCaller(&self->thread);
    if (error != 0) {
        free(self);
        return error == ENOMEM ? THR_ERR_NO_MEMORY : THR_ERR_OS;
    }
    self->id = ThrGetCurrentId();
    ThrPMutexLock(&tableMutex);
    append(self);
    ThrPMutexUnlock(&tableMutex);

    initialized = true;
    if (!inSharedLibrary && !exitHandlerRegistered) {
        exitHandlerRegistered = atexit(exitHandler) == 0;
    }
    return THR_ERR_OK;
}

int ThrIProcInit(void) {
    if (initialized) {
        return THR_ERR_OK;
    }
    ThrPMutexLock(&libraryMutex);
    const int rc = initialized ? THR_ERR_OK : initialize();
    ThrPMutexUnlock(&libraryMutex);
    return rc;
}

int ThrProcInit(void) {
    const int rc = ThrIProcInit();
    if (rc == THR_ERR_OK) {
        threaded = true;
    }
    return rc;
}

int ThrProcExit(void) {
    ThrPMutexLock(&libraryMutex);
    ThrPMutexLock(&tableMutex);
    while (registry != NULL) {
        abandon(registry);
    }
    threaded = false;
    initialized = false;
    ThrPMutexUnlock(&tableMutex);
    ThrPMutexUnlock(&libraryMutex);
    return THR_ERR_OK;
}

void ThrSharedLibraryAware(void) {
    inSharedLibrary = true;
}

bool ThrIsThreaded(void) {
    return threaded;
}

bool ThrIIsInitialized(void) {
    return initialized;
}

// clang-format off
int ThrPModInit(void) { return THR_ERR_OK; }
int ThrPModExit(void) { return THR_ERR_OK; }
int ThrIInit(void)    { return THR_ERR_OK; }
int ThrIExit(void)    { return THR_ERR_OK; }
// clang-format on

// Creating

static void noteEnd(void) {
    ThrPMutexLock(&tableMutex);
    Entry* const self = *linkTo(ThrGetCurrentId());
    if (self != NULL) {
        self->ended = true;
        if (self->detached) {
            unregister(self->id);
        }
    }
    ThrPMutexUnlock(&tableMutex);
}

int ThrCreate2(const ThrAttributes* attributes, ThrStart start, void* argument, ThrId* id) {
    static const ThrAttributes DEFAULTS = {0};
    attributes = attributes != NULL ? attributes : &DEFAULTS;
    if (id != NULL) {
        *id = THR_INVALID_ID;
    }
    if (!threaded) {
        return THR_ERR_NOT_INITIALIZED;
    }
    Entry* const entry = malloc(sizeof *entry);
    int error = ENOMEM;
    if (entry != NULL) {
        *entry = (Entry){.created = true, .detached = attributes->detachState == THR_DETACHED};
        ThrPMutexLock(&tableMutex);  // so that the thread finds itself registered
        error = ThrPThreadCreate(attributes, start, argument, noteEnd, &entry->thread, &entry->id);
        if (error == 0) {
            append(entry);
            if (id != NULL) {
                *id = entry->id;
            }
        }
        ThrPMutexUnlock(&tableMutex);
    }
    if (error == 0) {
        return THR_ERR_OK;
    }
    free(entry);
    return error == EAGAIN || error == ENOMEM ? THR_ERR_NO_RESOURCES : THR_ERR_OS;
}

// Operations on one thread

/// Runs `operation` on a thread's entry, under the table mutex.
static int withEntry(ThrId id, int (*operation)(Entry* entry, void* argument), void* argument) {
    if (!threaded) {
        return THR_ERR_NOT_INITIALIZED;
    }
    ThrPMutexLock(&tableMutex);
    Entry* const entry = *linkTo(id);
    const int rc = entry != NULL ? operation(entry, argument) : THR_ERR_INVALID_ID;
    ThrPMutexUnlock(&tableMutex);
    return rc;
}

static int detach(Entry* entry, void* unused) {
    (void)unused;
    if (!canBeJoined(entry) || ThrPThreadDetach(entry->thread) != 0) {
        return THR_ERR_INVALID_ID;
    }
    entry->detached = true;
    if (entry->ended) {
        unregister(entry->id);
    }
    return THR_ERR_OK;
}

static int cancel(Entry* entry, void* unused) {
    (void)unused;
    const int error = entry->ended ? 0 : ThrPThreadCancel(entry->thread);
    if (error != 0) {
        return error == ENOTSUP ? THR_ERR_NOT_SUPPORTED : THR_ERR_INVALID_ID;
    }
    abandon(entry);
    return THR_ERR_OK;
}

static int sendSignal(Entry* entry, void* signal) {
    switch (entry->ended ? ESRCH : ThrPThreadKill(entry->thread, *(int*)signal)) {
    case 0: return THR_ERR_OK;
    case ESRCH: return THR_ERR_INVALID_ID;
    case EINVAL: return THR_ERR_INVALID_PARAMETER;
    case ENOTSUP: return THR_ERR_NOT_SUPPORTED;
    default: return THR_ERR_OS;
    }
}

static int probe(Entry* entry, void* value) {
    if (canBeJoined(entry)) {
        return joinIfEnded(entry, value);
    }
    return entry->ended ? THR_ERR_INVALID_ID : THR_ERR_ALIVE;
}

static int beginJoin(Entry* entry, void* thread) {
    if (!canBeJoined(entry)) {
        return THR_ERR_INVALID_ID;
    }
    entry->beingJoined = true;
    *(ThrPThread*)thread = ThrPThreadRetain(entry->thread);
    return THR_ERR_OK;
}

static int endJoin(Entry* entry, void* rc) {
    if (*(int*)rc == THR_ERR_DEADLOCK) {
        entry->beingJoined = false;
    } else if (entry->beingJoined) {  // else a new thread has the id already
        unregister(entry->id);
    }
    return THR_ERR_OK;
}

static int forget(Entry* entry, void* unused) {
    (void)unused;
    abandon(entry);
    return THR_ERR_OK;
}

int ThrDetach(ThrId id) {
    return withEntry(id, detach, NULL);
}

int ThrCancel(ThrId id) {
    return withEntry(id, cancel, NULL);
}

int ThrKill(ThrId id, int signal) {
    return withEntry(id, sendSignal, &signal);
}

int ThrCleanup(void) {
    return withEntry(ThrGetCurrentId(), forget, NULL);
}

int ThrExitCode(ThrId id, void** value) {
    return threaded && ThrIdEqual(id, ThrGetCurrentId()) ? THR_ERR_ALIVE : withEntry(id, probe, value);
}

// Waiting

static int join(ThrId id, void** value) {
    ThrPThread thread = 0;
    int rc = ThrIdEqual(id, ThrGetCurrentId()) ? THR_ERR_DEADLOCK : withEntry(id, beginJoin, &thread);
    if (rc == THR_ERR_OK) {
        const int error = ThrPThreadJoin(thread, value);
        rc = error == 0 ? THR_ERR_OK : error == EDEADLK ? THR_ERR_DEADLOCK : THR_ERR_INVALID_ID;
        withEntry(id, endJoin, &rc);
        ThrPThreadRelease(thread);
    }
    return rc;
}

static ThrId firstToJoin(void) {
    ThrPMutexLock(&tableMutex);
    const Entry* const entry = nextToJoin(registry);
    const ThrId id = entry != NULL ? entry->id : THR_INVALID_ID;
    ThrPMutexUnlock(&tableMutex);
    return id;
}

static int joinEverybody(void** lastValue) {
    *lastValue = NULL;
    for (ThrId id = firstToJoin(); !ThrIdEqual(id, THR_INVALID_ID); id = firstToJoin()) {
        void* value = NULL;
        const int rc = join(id, &value);
        if (rc != THR_ERR_OK) {
            return rc;
        }
        *lastValue = value != NULL ? value : *lastValue;
    }
    return THR_ERR_OK;
}

int ThrWait(ThrId id, void** value) {
    if (!threaded) {
        return THR_ERR_NOT_INITIALIZED;
    }
    if (!ThrIdEqual(id, THR_INVALID_ID)) {
        return join(id, value);
    }
    if (atomic_exchange(&waitingForSeveral, true)) {
        return THR_ERR_DEADLOCK;
    }
    void* unwanted;
    const int rc = joinEverybody(value != NULL ? value : &unwanted);
    waitingForSeveral = false;
    return rc;
}

/// `THR_ERR_ALIVE` when no thread has ended, `THR_ERR_DEADLOCK` when there is none to wait for.
static int joinAnybody(ThrId* joined, void** value) {
    int rc = THR_ERR_DEADLOCK;
    ThrPMutexLock(&tableMutex);
    for (Entry* entry = nextToJoin(registry); entry != NULL; entry = nextToJoin(entry->next)) {
        const ThrId id = entry->id;
        if (joinIfEnded(entry, value) == THR_ERR_OK) {
            *joined = id;
            rc = THR_ERR_OK;
            break;
        }
        rc = THR_ERR_ALIVE;
    }
    ThrPMutexUnlock(&tableMutex);
    return rc;
}

int ThrWaitAll(ThrId* id, void** value) {
    ThrId unwanted;
    id = id != NULL ? id : &unwanted;
    *id = THR_INVALID_ID;
    if (!threaded) {
        return THR_ERR_NOT_INITIALIZED;
    }
    if (atomic_exchange(&waitingForSeveral, true)) {
        return THR_ERR_DEADLOCK;
    }
    int rc;
    while ((rc = joinAnybody(id, value)) == THR_ERR_ALIVE) {
        ThrPSleepOneSecond();
    }
    waitingForSeveral = false;
    return rc;
}
