#pragma once

#include <stddef.h>
#include <string.h>

/// Writes zero bytes over a secret, also when the compiler can see that nobody reads them.
static inline void SecureClearMemory(void* buffer, size_t length) {
    if (buffer != NULL) {
        memset(buffer, 0, length);
        __asm__ __volatile__("" : : "r"(buffer) : "memory");
    }
}
