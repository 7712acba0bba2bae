#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include "kernel/thr/thr_system.h"

enum { NANOSECONDS_PER_SECOND = 1000000000 };

// Mutexes and conditions

int ThrPMutexInit(ThrPMutex* mutex) {
    return pthread_mutex_init(mutex, NULL);
}

int ThrPMutexLock(ThrPMutex* mutex) {
    return pthread_mutex_lock(mutex);
}

int ThrPMutexTryLock(ThrPMutex* mutex) {
    return pthread_mutex_trylock(mutex);
}

int ThrPMutexUnlock(ThrPMutex* mutex) {
    return pthread_mutex_unlock(mutex);
}

int ThrPMutexDelete(ThrPMutex* mutex) {
    return pthread_mutex_destroy(mutex);
}

int ThrPConditionInit(ThrPCondition* condition) {
    pthread_condattr_t attributes;
    int error = pthread_condattr_init(&attributes);
    if (error == 0) {
        error = pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
        error = error == 0 ? pthread_cond_init(condition, &attributes) : error;
        pthread_condattr_destroy(&attributes);
    }
    return error;
}

int ThrPConditionSignal(ThrPCondition* condition) {
    return pthread_cond_signal(condition);
}

static void unlock(void* mutex) {
    pthread_mutex_unlock(mutex);
}

int ThrPConditionWait(ThrPCondition* condition, ThrPMutex* mutex, ThrIDeadline deadline) {
    const struct timespec limit = {deadline / NANOSECONDS_PER_SECOND, deadline % NANOSECONDS_PER_SECOND};
    int error;
    pthread_cleanup_push(unlock, mutex);
    error = deadline == THR_I_NEVER ? pthread_cond_wait(condition, mutex)
                                    : pthread_cond_timedwait(condition, mutex, &limit);
    pthread_cleanup_pop(0);
    return error;
}

int ThrPConditionDelete(ThrPCondition* condition) {
    return pthread_cond_destroy(condition);
}

ThrIDeadline ThrPNow(void) {
    struct timespec now = {0, 0};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (int64_t)now.tv_sec * NANOSECONDS_PER_SECOND + now.tv_nsec;
}

// Thread-specific data

int ThrPKeyCreate(ThrKey* key, void (*destructor)(void* value)) {
    pthread_key_t native = 0;
    const int error = pthread_key_create(&native, destructor);
    *key = (ThrKey)native;
    return error;
}

int ThrPKeyDelete(ThrKey key) {
    return pthread_key_delete((pthread_key_t)key);
}

int ThrPKeySet(ThrKey key, void* value) {
    return pthread_setspecific((pthread_key_t)key, value);
}

void* ThrPKeyGet(ThrKey key) {
    return pthread_getspecific((pthread_key_t)key);
}

// Threads

typedef struct Launch {
    ThrStart start;
    void* argument;
    void (*atEnd)(void);
} Launch;

static void finish(void* launch) {
    ((Launch*)launch)->atEnd();
    free(launch);
}

static void* runThread(void* argument) {
    const Launch* const launch = argument;
    void* value;
    pthread_cleanup_push(finish, argument);
    value = launch->start(launch->argument);
    pthread_cleanup_pop(1);
    return value;
}

static int applyAttributes(pthread_attr_t* native, const ThrAttributes* attributes) {
    size_t stackSize = attributes->stackSize;
    const size_t least = stackSize == 0 ? THR_P_MIN_DEFAULT_STACK_SIZE : THR_P_MIN_STACK_SIZE;
    int error = stackSize == 0 ? pthread_attr_getstacksize(native, &stackSize) : 0;
    if (error == 0) {
        error = pthread_attr_setstacksize(native, stackSize > least ? stackSize : least);
    }
    if (error == 0 && attributes->detachState == THR_DETACHED) {
        error = pthread_attr_setdetachstate(native, PTHREAD_CREATE_DETACHED);
    }
    // The scope is a wish: Linux has only that of the system.
    if (attributes->scope == THR_SCOPE_SYSTEM || attributes->scope == THR_SCOPE_PROCESS) {
        pthread_attr_setscope(native,
                              attributes->scope == THR_SCOPE_SYSTEM ? PTHREAD_SCOPE_SYSTEM : PTHREAD_SCOPE_PROCESS);
    }
    return error;
}

static int startThread(const ThrAttributes* attributes, Launch* launch, ThrId* id) {
    pthread_attr_t native;
    int error = pthread_attr_init(&native);
    if (error != 0) {
        return error;
    }
    error = applyAttributes(&native, attributes);
    if (error == 0) {
        error = pthread_create(id, &native, runThread, launch);
    }
    pthread_attr_destroy(&native);
    return error;
}

int ThrPThreadCreate(const ThrAttributes* attributes, ThrStart start, void* argument, void (*atEnd)(void),
                     ThrPThread* thread, ThrId* id) {
    Launch* const launch = malloc(sizeof *launch);
    if (launch == NULL) {
        return ENOMEM;
    }
    *launch = (Launch){start, argument, atEnd};
    const int error = startThread(attributes, launch, id);
    if (error != 0) {
        free(launch);
        return error;
    }
    *thread = *id;
    return 0;
}

int ThrPThreadAdoptCaller(ThrPThread* thread) {
    *thread = pthread_self();
    return 0;
}

ThrPThread ThrPThreadRetain(ThrPThread thread) {
    return thread;
}

void ThrPThreadRelease(ThrPThread thread) {
    (void)thread;
}

int ThrPThreadJoin(ThrPThread thread, void** value) {
    return pthread_join(thread, value);
}

int ThrPThreadTryJoin(ThrPThread thread, void** value) {
    return pthread_tryjoin_np(thread, value);
}

int ThrPThreadDetach(ThrPThread thread) {
    return pthread_detach(thread);
}

int ThrPThreadCancel(ThrPThread thread) {
    return pthread_cancel(thread);
}

int ThrPThreadKill(ThrPThread thread, int signal) {
    return pthread_kill(thread, signal);
}

void ThrExit(void* value) {
    pthread_exit(value);
}

ThrId ThrGetCurrentId(void) {
    return pthread_self();
}

bool ThrIdEqual(ThrId a, ThrId b) {
    return pthread_equal(a, b) != 0;
}

void ThrPSleepOneSecond(void) {
    sleep(1);
}
