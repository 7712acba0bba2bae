// The part of thr.h that is the same on every system.
#include "kernel/thr/thr.h"

#include <stdio.h>
#include <stdlib.h>

static const char* const ERROR_TEXTS[] = {
    [THR_ERR_OK] = "Operation completed successfully.",
    [THR_ERR_ALIVE] = "Thread still alive.",
    [THR_ERR_INVALID_PARAMETER] = "Invalid parameter passed.",
    [THR_ERR_ALREADY_EXISTS] = "Attempt was made to initialize an item which already exists.",
    [THR_ERR_INTERNAL] = "Thread library internal error.",
    [THR_ERR_INVALID_ID] = "Thread ID is invalid.",
    [THR_ERR_INVALID_KEY] = "Thread specific data key is invalid.",
    [THR_ERR_NO_MEMORY] = "Error occurred while attempting to allocate memory.",
    [THR_ERR_NOT_INITIALIZED] = "Thread library not yet initialized.",
    [THR_ERR_NOT_LOCKED] = "Attempt was made to unlock a critical section which is not currently locked.",
    [THR_ERR_OWNED_BY_OTHER] = "Attempt was made to unlock a critical section owned by another thread.",
    [THR_ERR_NOT_SUPPORTED] = "Threads not supported on this platform.",
    [THR_ERR_OS] = "Operating system error occurred.",
    [THR_ERR_DEADLOCK] = "Operation would cause the calling thread to deadlock.",
    [THR_ERR_NO_RESOURCES] = "Operation failed due to lack of resources.",
    [THR_ERR_TIMEOUT] = "Operation timed out.",
};

const char* ThrErrToStr(int code) {
    const bool known = (size_t)code < sizeof ERROR_TEXTS / sizeof *ERROR_TEXTS;
    return known ? ERROR_TEXTS[code] : "Error code not defined by the thread library.";
}

int ThrCreate(ThrStart start, void* argument, ThrId* id) {
    return ThrCreate2(NULL, start, argument, id);
}

void ThrCleanupKeyMem(void) {}

char* ThrId2Str(char buffer[THR_ID_TEXT_SIZE], ThrId id) {
    snprintf(buffer, THR_ID_TEXT_SIZE, "%lu", (unsigned long)id);
    return buffer;
}

int64_t ThrVarSet(int64_t* variable, int64_t value) {
    __atomic_store_n(variable, value, __ATOMIC_SEQ_CST);
    return value;
}

int64_t ThrVarIncrement(int64_t* variable) {
    return __atomic_add_fetch(variable, 1, __ATOMIC_SEQ_CST);
}

int64_t ThrVarDecrement(int64_t* variable) {
    return __atomic_sub_fetch(variable, 1, __ATOMIC_SEQ_CST);
}

void* ThrMalloc(size_t size) {
    return malloc(size);
}

int ThrFree(void* block) {
    free(block);
    return THR_ERR_OK;
}
