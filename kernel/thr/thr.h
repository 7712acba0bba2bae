// A thin thread library: threads, thread-specific data, counters, and reentrant calls. The locks are in thr_sync.h.
//
// The library is not initialised, initialised, or threaded (after `ThrProcInit`). Operations on threads return
// `THR_ERR_NOT_INITIALIZED` unless it is threaded. Functions that return `int` return a `THR_ERR_` code unless they say
// otherwise. Any thread may call any of them.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <time.h>

#include "kernel/thr/thr_native.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
    THR_ERR_OK = 0,
    THR_ERR_ALIVE = 1,
    THR_ERR_INVALID_PARAMETER = 2,
    THR_ERR_ALREADY_EXISTS = 3,
    THR_ERR_INTERNAL = 4,
    THR_ERR_INVALID_ID = 5,
    THR_ERR_INVALID_KEY = 6,
    THR_ERR_NO_MEMORY = 7,
    THR_ERR_NOT_INITIALIZED = 8,
    THR_ERR_NOT_LOCKED = 9,
    THR_ERR_OWNED_BY_OTHER = 10,
    THR_ERR_NOT_SUPPORTED = 11,
    THR_ERR_OS = 12,
    THR_ERR_DEADLOCK = 13,
    THR_ERR_NO_RESOURCES = 14,
    THR_ERR_TIMEOUT = 15,
};

const char* ThrErrToStr(int code);

// The process

/// Initialises the library, which registers the calling thread, and makes it threaded. May be repeated.
int ThrProcInit(void);
/// Only initialises.
int ThrIProcInit(void);
/// Empties the registry and returns to "not initialised". Initialising makes it run when the process exits.
int ThrProcExit(void);
/// Keeps `ThrProcExit` from running at exit, where it would switch off locks that other threads still use. To be called
/// before anything initialises the library, as `getpwuid` and its kin do.
void ThrSharedLibraryAware(void);

bool ThrIsThreaded(void);
bool ThrIIsInitialized(void);

/// The platform's share of starting and ending; there is none here.
int ThrPModInit(void);
int ThrPModExit(void);
int ThrIInit(void);
int ThrIExit(void);

// Threads. Only those in the registry are known: any other id gives `THR_ERR_INVALID_ID`. A place for a result may be
// null.

#define THR_INVALID_ID ((ThrId)-1)

enum { THR_SCOPE_SYSTEM = 1, THR_SCOPE_PROCESS = 2 };
enum { THR_JOINABLE = 1, THR_DETACHED = 2 };

/// Zeros ask for the defaults.
typedef struct ThrAttributes {
    int scope;
    int detachState;
    size_t stackSize;  ///< At least 128 KiB are given; by default at least 512 KiB.
} ThrAttributes;

typedef void* (*ThrStart)(void* argument);

/// `id` is `THR_INVALID_ID` after a failure.
int ThrCreate(ThrStart start, void* argument, ThrId* id);
int ThrCreate2(const ThrAttributes* attributes, ThrStart start, void* argument, ThrId* id);

int ThrDetach(ThrId id);
/// Asks a thread to end and forgets it. Windows has neither cancellation nor signals: `THR_ERR_NOT_SUPPORTED`.
int ThrCancel(ThrId id);
int ThrKill(ThrId id, int signal);
__attribute__((noreturn)) void ThrExit(void* value);

/// Joins a thread that has ended; `THR_ERR_ALIVE` for one that has not.
int ThrExitCode(ThrId id, void** value);
/// Joins a thread. With `THR_INVALID_ID` joins all others that are not detached and gives their last value that is not
/// null; only one thread at a time may wait for several, a second one gets `THR_ERR_DEADLOCK`.
int ThrWait(ThrId id, void** value);
/// Joins whichever other thread ends first, looking once a second. `THR_ERR_DEADLOCK` when there is none to join, or
/// somebody already waits for several.
int ThrWaitAll(ThrId* id, void** value);

/// Takes the calling thread out of the registry.
int ThrCleanup(void);
/// Does nothing: the system runs the destructors of thread-specific data.
void ThrCleanupKeyMem(void);

ThrId ThrGetCurrentId(void);
bool ThrIdEqual(ThrId a, ThrId b);

enum { THR_ID_TEXT_SIZE = 21 };
/// Writes the id in decimal and returns the buffer.
char* ThrId2Str(char buffer[THR_ID_TEXT_SIZE], ThrId id);

// Thread-specific data. A key variable starts as `THR_INVALID_KEY`.

typedef int ThrKey;
enum { THR_INVALID_KEY = -1 };

/// Creates a key; `THR_ERR_ALREADY_EXISTS` when the variable holds one. The destructor may be null.
int ThrKeyGet(ThrKey* key, void (*destructor)(void* value));
int ThrKeyDel(ThrKey* key);
/// Both create the key, without a destructor, when there is none yet.
int ThrKeyVarSet(ThrKey* key, void* value);
void* ThrKeyVarGet(ThrKey* key);

// Counters. Each change is one step for all threads; the result is the new value.

int64_t ThrVarSet(int64_t* variable, int64_t value);
int64_t ThrVarIncrement(int64_t* variable);
int64_t ThrVarDecrement(int64_t* variable);

// The C library

void* ThrMalloc(size_t size);
int ThrFree(void* block);

/// Writes the system's text for an error number, or a note that it is too long or that there is none. Returns the
/// buffer.
char* ThrStrError(int error, char* buffer, size_t size);

/// The reentrant forms of the calls of these names.
char* ThrAsctime(const struct tm* time, char buffer[26]);
char* ThrCtime(const time_t* time, char buffer[26]);
struct tm* ThrLocaltime(const time_t* time, struct tm* buffer);
struct tm* ThrGmtime(const time_t* time, struct tm* buffer);
int ThrRand(unsigned* seed);

/// The calling thread's results of `getpwuid` and its kin, made on first use and freed when the thread ends; null when
/// that fails. Leaves `errno` alone. Not on Windows.
struct ThrIGlobals* ThrIGlobGet(void);

#ifdef __cplusplus
}
#endif
