#include <process.h>
#include <stdatomic.h>
#include <stdlib.h>

#include "kernel/thr/thr_system.h"
#include "zemt/impl/windows_api.h"

enum { NANOSECONDS_PER_MILLISECOND = 1000000 };

// Mutexes and conditions

int ThrPMutexInit(ThrPMutex* mutex) {
    InitializeSRWLock((SRWLOCK*)mutex);
    return 0;
}

int ThrPMutexLock(ThrPMutex* mutex) {
    AcquireSRWLockExclusive((SRWLOCK*)mutex);
    return 0;
}

int ThrPMutexTryLock(ThrPMutex* mutex) {
    return TryAcquireSRWLockExclusive((SRWLOCK*)mutex) ? 0 : EBUSY;
}

int ThrPMutexUnlock(ThrPMutex* mutex) {
    if (ThrPMutexTryLock(mutex) == 0) {  // Windows ends the process that releases a free lock
        ReleaseSRWLockExclusive((SRWLOCK*)mutex);
        return EPERM;
    }
    ReleaseSRWLockExclusive((SRWLOCK*)mutex);
    return 0;
}

int ThrPMutexDelete(ThrPMutex* mutex) {
    const int error = ThrPMutexTryLock(mutex);
    if (error == 0) {
        ReleaseSRWLockExclusive((SRWLOCK*)mutex);
    }
    return error;
}

int ThrPConditionInit(ThrPCondition* condition) {
    InitializeConditionVariable((CONDITION_VARIABLE*)condition);
    return 0;
}

int ThrPConditionSignal(ThrPCondition* condition) {
    WakeConditionVariable((CONDITION_VARIABLE*)condition);
    return 0;
}

int ThrPConditionWait(ThrPCondition* condition, ThrPMutex* mutex, ThrIDeadline deadline) {
    DWORD milliseconds = INFINITE;
    if (deadline != THR_I_NEVER) {
        const int64_t left = deadline - ThrPNow();  // at most the milliseconds of an `int`
        if (left <= 0) {
            return ETIMEDOUT;
        }
        milliseconds = (DWORD)(left / NANOSECONDS_PER_MILLISECOND + 1);
    }
    const bool woken = SleepConditionVariableSRW((CONDITION_VARIABLE*)condition, (SRWLOCK*)mutex, milliseconds, 0);
    return woken || GetLastError() == ERROR_TIMEOUT ? 0 : EINVAL;  // the next call looks at the clock
}

int ThrPConditionDelete(ThrPCondition* condition) {
    (void)condition;
    return 0;
}

ThrIDeadline ThrPNow(void) {
    LARGE_INTEGER frequency;
    LARGE_INTEGER counter;
    QueryPerformanceFrequency(&frequency);
    QueryPerformanceCounter(&counter);
    return (ThrIDeadline)((__int128_t)counter.QuadPart * 1000000000 / frequency.QuadPart);
}

// Thread-specific data. Freeing an index of Windows runs its destructor for every thread, so the values of a key with a
// destructor are boxed, and the box asks whether the key is still there.

enum { KEY_LIMIT = 4096 };

typedef void (*Destructor)(void* value);
static _Atomic Destructor destructors[KEY_LIMIT];

typedef struct Box {
    ThrKey key;
    void* value;
} Box;

static void WINAPI destroyBox(void* pointer) {
    Box* const box = pointer;
    const Destructor destructor = box != NULL && box->value != NULL ? destructors[box->key] : NULL;
    if (destructor != NULL) {
        void* const value = box->value;
        box->value = NULL;
        destructor(value);
    }
    free(box);
}

int ThrPKeyCreate(ThrKey* key, void (*destructor)(void* value)) {
    const DWORD index = FlsAlloc(destructor != NULL ? destroyBox : NULL);
    if (index >= KEY_LIMIT) {
        FlsFree(index);
        return EAGAIN;
    }
    destructors[index] = destructor;
    *key = (ThrKey)index;
    return 0;
}

static bool isBoxed(ThrKey key) {
    return key >= 0 && key < KEY_LIMIT && destructors[key] != NULL;
}

int ThrPKeyDelete(ThrKey key) {
    if (isBoxed(key)) {
        destructors[key] = NULL;
    }
    return FlsFree((DWORD)key) ? 0 : EINVAL;
}

int ThrPKeySet(ThrKey key, void* value) {
    if (!isBoxed(key)) {
        return FlsSetValue((DWORD)key, value) ? 0 : EINVAL;
    }
    Box* box = FlsGetValue((DWORD)key);
    if (box == NULL) {
        box = malloc(sizeof *box);
        if (box == NULL || !FlsSetValue((DWORD)key, box)) {
            free(box);
            return ENOMEM;
        }
    }
    *box = (Box){key, value};
    return 0;
}

void* ThrPKeyGet(ThrKey key) {
    void* const stored = FlsGetValue((DWORD)key);
    return stored != NULL && isBoxed(key) ? ((Box*)stored)->value : stored;
}

// Threads

/// An exit code of Windows has no room for a pointer.
struct ThrPRunning {
    atomic_int references;
    HANDLE handle;
    ThrStart start;
    void* argument;
    void (*atEnd)(void);
    void* value;
};

static _Thread_local ThrPThread current;  // null unless it was created here

static void finish(void* value) {
    const ThrPThread self = current;
    if (self != NULL) {
        current = NULL;
        self->value = value;
        self->atEnd();
        ThrPThreadRelease(self);
    }
}

static unsigned WINAPI runThread(void* self) {
    current = self;
    finish(current->start(current->argument));
    return 0;
}

void ThrExit(void* value) {
    finish(value);
    _endthreadex(0);
    abort();
}

int ThrPThreadCreate(const ThrAttributes* attributes, ThrStart start, void* argument, void (*atEnd)(void),
                     ThrPThread* thread, ThrId* id) {
    size_t stackSize = attributes->stackSize;  // 0 asks for that of the program, a megabyte or more
    if (stackSize != 0 && stackSize < THR_P_MIN_STACK_SIZE) {
        stackSize = THR_P_MIN_STACK_SIZE;
    }
    const ThrPThread made = stackSize <= UINT_MAX ? malloc(sizeof *made) : NULL;
    if (made == NULL) {
        return ENOMEM;
    }
    *made = (struct ThrPRunning){2, NULL, start, argument, atEnd, NULL};
    const uintptr_t handle =
        _beginthreadex(NULL, (unsigned)stackSize, runThread, made, STACK_SIZE_PARAM_IS_A_RESERVATION, id);
    if (handle == 0) {
        free(made);
        return EAGAIN;
    }
    made->handle = (HANDLE)handle;
    *thread = made;
    return 0;
}

int ThrPThreadAdoptCaller(ThrPThread* thread) {
    const ThrPThread made = calloc(1, sizeof *made);
    if (made == NULL) {
        return ENOMEM;
    }
    if (!DuplicateHandle(GetCurrentProcess(), GetCurrentThread(), GetCurrentProcess(), &made->handle, 0, FALSE,
                         DUPLICATE_SAME_ACCESS)) {
        free(made);
        return EINVAL;
    }
    *thread = ThrPThreadRetain(made);
    return 0;
}

ThrPThread ThrPThreadRetain(ThrPThread thread) {
    ++thread->references;
    return thread;
}

void ThrPThreadRelease(ThrPThread thread) {
    if (--thread->references == 0) {
        CloseHandle(thread->handle);
        free(thread);
    }
}

static int awaitEnd(ThrPThread thread, DWORD milliseconds, void** value) {
    const DWORD outcome = WaitForSingleObject(thread->handle, milliseconds);
    if (outcome == WAIT_OBJECT_0 && value != NULL) {
        *value = thread->value;
    }
    return outcome == WAIT_OBJECT_0 ? 0 : outcome == WAIT_TIMEOUT ? EBUSY : EINVAL;
}

int ThrPThreadJoin(ThrPThread thread, void** value) {
    return awaitEnd(thread, INFINITE, value);
}

int ThrPThreadTryJoin(ThrPThread thread, void** value) {
    return awaitEnd(thread, 0, value);
}

int ThrPThreadDetach(ThrPThread thread) {
    (void)thread;  // the last reference frees it
    return 0;
}

int ThrPThreadCancel(ThrPThread thread) {
    (void)thread;
    return ENOTSUP;
}

int ThrPThreadKill(ThrPThread thread, int signal) {
    (void)thread;
    return signal == 0 ? 0 : ENOTSUP;
}

ThrId ThrGetCurrentId(void) {
    return GetCurrentThreadId();
}

bool ThrIdEqual(ThrId a, ThrId b) {
    return a == b;
}

void ThrPSleepOneSecond(void) {
    Sleep(1000);
}
