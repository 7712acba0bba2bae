// The C library's non-reentrant calls, with results that belong to the calling thread and stay valid until it calls
// the same function again.
//
// They carry the C library's names, so that all code in the same binary gets them. They must be hidden: exported, they
// would lose against the C library inside a host process, and take over for all libraries inside a program. The
// results are freed by a thread-key destructor, so a shared library with this file must never be unloaded.
#include <dirent.h>
#include <errno.h>
#include <grp.h>
#include <netdb.h>
#include <pwd.h>
#include <shadow.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "kernel/thr/thr.h"

#define REPLACEMENT __attribute__((visibility("hidden")))

// The reentrant forms, with the caller's storage

char* ThrStrError(int error, char* buffer, size_t size) {
    const char* const text = strerrordesc_np(error);
    if (text == NULL) {
        snprintf(buffer, size, "(%d) - illegal errno", error);
    } else if (strlen(text) >= size) {
        snprintf(buffer, size, "(%d) - error text too long", error);
    } else {
        memcpy(buffer, text, strlen(text) + 1);
    }
    return buffer;
}

char* ThrAsctime(const struct tm* time, char buffer[26]) {
    return asctime_r(time, buffer);
}

char* ThrCtime(const time_t* time, char buffer[26]) {
    return ctime_r(time, buffer);
}

struct tm* ThrLocaltime(const time_t* time, struct tm* buffer) {
    return localtime_r(time, buffer);
}

struct tm* ThrGmtime(const time_t* time, struct tm* buffer) {
    return gmtime_r(time, buffer);
}

int ThrRand(unsigned* seed) {
    return rand_r(seed);
}

// The per-thread block

/// The functions whose results need a buffer that grows.
typedef enum Grower { GRNAM, GRGID, PWNAM, PWUID, PWENT, SPENT, LOGIN, TTYNAME, GROWER_COUNT } Grower;

enum { MEBIBYTE = 1024 * 1024, FIXED_BUFFER_SIZE = 1025 };

// clang-format off
static const struct {
    size_t first;
    size_t step;
    size_t limit;  ///< A larger buffer grows no further.
} GROWTH[GROWER_COUNT] = {
    [GRNAM]   = {1024, 1024, MEBIBYTE},
    [GRGID]   = {1024, 1024, MEBIBYTE},
    [PWNAM]   = {1024, 1024, MEBIBYTE},
    [PWUID]   = {1024, 1024, MEBIBYTE},
    [PWENT]   = {1024, 1024, MEBIBYTE},
    [SPENT]   = {1025, 1025, MEBIBYTE},
    [LOGIN]   = {  10,    9, MEBIBYTE},
    [TTYNAME] = {  64,   64,     1024},
};
// clang-format on

typedef struct Buffer {
    char* data;
    size_t size;
} Buffer;

typedef struct HostResult {
    struct hostent entry;
    char buffer[FIXED_BUFFER_SIZE];
} HostResult;

typedef struct ServiceResult {
    struct servent entry;
    char buffer[FIXED_BUFFER_SIZE];
} ServiceResult;

typedef struct ThrIGlobals {
    char asctimeText[26];
    char ctimeText[26];
    struct tm universalTime;
    struct tm localTime;
    unsigned seed;
    struct group groupByName, groupById;
    struct passwd userByName, userById, nextUser;
    struct spwd nextShadow;
    Buffer buffers[GROWER_COUNT];
    HostResult hostByName, hostByAddress, nextHost;
    ServiceResult serviceByName, serviceByPort, nextService;
    struct dirent directoryEntry;
} Globals;

static void freeGlobals(void* block) {
    Globals* const globals = block;
    for (size_t i = 0; i < GROWER_COUNT; ++i) {
        free(globals->buffers[i].data);
    }
    free(globals);
}

static Globals* findOrMakeGlobals(void) {
    static ThrKey key = THR_INVALID_KEY;
    if (ThrIProcInit() != THR_ERR_OK) {
        return NULL;
    }
    if (__atomic_load_n(&key, __ATOMIC_ACQUIRE) == THR_INVALID_KEY) {
        const int rc = ThrKeyGet(&key, freeGlobals);
        if (rc != THR_ERR_OK && rc != THR_ERR_ALREADY_EXISTS) {
            return NULL;
        }
    }
    Globals* globals = ThrKeyVarGet(&key);
    if (globals == NULL && (globals = calloc(1, sizeof *globals)) != NULL) {
        globals->seed = 1;
        if (ThrKeyVarSet(&key, globals) != THR_ERR_OK) {
            free(globals);
            return NULL;
        }
    }
    return globals;
}

Globals* ThrIGlobGet(void) {
    const int error = errno;
    Globals* const globals = findOrMakeGlobals();
    errno = error;
    return globals;
}

/// The block; without one null and ENOMEM.
static Globals* ownGlobals(void) {
    Globals* const globals = ThrIGlobGet();
    if (globals == NULL) {
        errno = ENOMEM;
    }
    return globals;
}

// Time and random numbers

REPLACEMENT char* asctime(const struct tm* time) {
    Globals* const own = ownGlobals();
    return own != NULL ? ThrAsctime(time, own->asctimeText) : NULL;
}

REPLACEMENT char* ctime(const time_t* time) {
    Globals* const own = ownGlobals();
    tzset();  // the reentrant forms need not notice a change of the zone
    return own != NULL ? ThrCtime(time, own->ctimeText) : NULL;
}

REPLACEMENT struct tm* gmtime(const time_t* time) {
    Globals* const own = ownGlobals();
    return own != NULL ? ThrGmtime(time, &own->universalTime) : NULL;
}

REPLACEMENT struct tm* localtime(const time_t* time) {
    Globals* const own = ownGlobals();
    tzset();
    return own != NULL ? ThrLocaltime(time, &own->localTime) : NULL;
}

/// Every thread starts at seed 1, and `srand` does not change that.
REPLACEMENT int rand(void) {
    Globals* const own = ThrIGlobGet();
    return own != NULL ? ThrRand(&own->seed) : (int)(time(NULL) & RAND_MAX);
}

// Look-ups with a buffer that grows

/// The state of a loop that repeats a reentrant call until its buffer is large enough.
typedef struct Attempt {
    Grower grower;
    int rc;  ///< Of the last call.
    Globals* own;
    char* data;
    size_t size;
} Attempt;

/// Prepares the first call, or another one after ERANGE. When it says no, a failure is in `rc` and in `errno`.
static bool tryAgain(Attempt* attempt) {
    const bool first = attempt->own == NULL;
    if (!first && (attempt->rc != ERANGE || attempt->size > GROWTH[attempt->grower].limit)) {
        errno = attempt->rc != 0 ? attempt->rc : errno;
        return false;
    }
    attempt->rc = ENOMEM;
    attempt->own = ownGlobals();
    if (attempt->own == NULL) {
        return false;
    }
    Buffer* const buffer = &attempt->own->buffers[attempt->grower];
    if (!first || buffer->size == 0) {
        const size_t size = first ? GROWTH[attempt->grower].first : buffer->size + GROWTH[attempt->grower].step;
        char* const data = realloc(buffer->data, size);
        if (data == NULL) {
            errno = ENOMEM;
            return false;
        }
        *buffer = (Buffer){data, size};
    }
    attempt->data = buffer->data;
    attempt->size = buffer->size;
    return true;
}

REPLACEMENT struct group* getgrnam(const char* name) {
    struct group* found = NULL;
    for (Attempt next = {.grower = GRNAM}; tryAgain(&next);) {
        next.rc = getgrnam_r(name, &next.own->groupByName, next.data, next.size, &found);
    }
    return found;
}

REPLACEMENT struct group* getgrgid(gid_t id) {
    struct group* found = NULL;
    for (Attempt next = {.grower = GRGID}; tryAgain(&next);) {
        next.rc = getgrgid_r(id, &next.own->groupById, next.data, next.size, &found);
    }
    return found;
}

REPLACEMENT struct passwd* getpwnam(const char* name) {
    struct passwd* found = NULL;
    for (Attempt next = {.grower = PWNAM}; tryAgain(&next);) {
        next.rc = getpwnam_r(name, &next.own->userByName, next.data, next.size, &found);
    }
    return found;
}

/// Leaves `errno` 0 unless it fails.
REPLACEMENT struct passwd* getpwuid(uid_t id) {
    struct passwd* found = NULL;
    for (Attempt next = {.grower = PWUID}; tryAgain(&next);) {
        next.rc = getpwuid_r(id, &next.own->userById, next.data, next.size, &found);
        errno = next.rc;
    }
    return found;
}

REPLACEMENT struct passwd* getpwent(void) {
    struct passwd* found = NULL;
    for (Attempt next = {.grower = PWENT}; tryAgain(&next);) {
        next.rc = getpwent_r(&next.own->nextUser, next.data, next.size, &found);
    }
    return found;
}

REPLACEMENT struct spwd* getspent(void) {
    struct spwd* found = NULL;
    for (Attempt next = {.grower = SPENT}; tryAgain(&next);) {
        next.rc = getspent_r(&next.own->nextShadow, next.data, next.size, &found);
    }
    return found;
}

REPLACEMENT char* getlogin(void) {
    Attempt next = {.grower = LOGIN};
    while (tryAgain(&next)) {
        next.rc = getlogin_r(next.data, next.size);
    }
    return next.rc == 0 ? next.data : NULL;
}

REPLACEMENT char* ttyname(int descriptor) {
    Attempt next = {.grower = TTYNAME};
    while (tryAgain(&next)) {
        next.rc = ttyname_r(descriptor, next.data, next.size);
    }
    return next.rc == 0 ? next.data : NULL;
}

// Look-ups with a fixed buffer: an entry that needs more is not found.

REPLACEMENT struct hostent* gethostbyname(const char* name) {
    struct hostent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        gethostbyname_r(name, &own->hostByName.entry, own->hostByName.buffer, FIXED_BUFFER_SIZE, &found, &h_errno);
    }
    return found;
}

REPLACEMENT struct hostent* gethostbyaddr(const void* address, socklen_t length, int type) {
    struct hostent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        gethostbyaddr_r(address, length, type, &own->hostByAddress.entry, own->hostByAddress.buffer, FIXED_BUFFER_SIZE,
                        &found, &h_errno);
    }
    return found;
}

REPLACEMENT struct hostent* gethostent(void) {
    struct hostent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        gethostent_r(&own->nextHost.entry, own->nextHost.buffer, FIXED_BUFFER_SIZE, &found, &h_errno);
    }
    return found;
}

REPLACEMENT struct servent* getservbyname(const char* name, const char* protocol) {
    struct servent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        getservbyname_r(name, protocol, &own->serviceByName.entry, own->serviceByName.buffer, FIXED_BUFFER_SIZE,
                        &found);
    }
    return found;
}

REPLACEMENT struct servent* getservbyport(int port, const char* protocol) {
    struct servent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        getservbyport_r(port, protocol, &own->serviceByPort.entry, own->serviceByPort.buffer, FIXED_BUFFER_SIZE,
                        &found);
    }
    return found;
}

REPLACEMENT struct servent* getservent(void) {
    struct servent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        getservent_r(&own->nextService.entry, own->nextService.buffer, FIXED_BUFFER_SIZE, &found);
    }
    return found;
}

// Deprecated in favour of the function that is being replaced.
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

/// One entry serves all of a thread's streams: reading any directory overwrites it.
REPLACEMENT struct dirent* readdir(DIR* directory) {
    struct dirent* found = NULL;
    Globals* const own = ownGlobals();
    if (own != NULL) {
        const int rc = readdir_r(directory, &own->directoryEntry, &found);
        errno = rc != 0 ? rc : errno;
    }
    return found;
}
