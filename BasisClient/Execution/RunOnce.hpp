#pragma once

// Once-only initialisation. `done` starts as false and is touched by these functions alone.
//
// All initialisers of the process run under one recursive mutex, so they may need each other in any order. Callers
// that come meanwhile wait, and see all that the function wrote. Usable from any static initialiser.

#include <atomic>

namespace ExecutionClient {

void runOnceImpl(void (*function)(void*), void* argument, bool& done, bool checked);

/// Runs `function(argument)` unless `done`. An exception from the function ends the process.
inline void runOnce(void (*function)(void*), void* argument, bool& done) {
    if (!std::atomic_ref(done).load(std::memory_order_acquire)) [[unlikely]] {
        runOnceImpl(function, argument, done, true);
    }
}

/// Runs `function(argument)` unless `done`. An exception from the function passes, and the next call tries again.
inline void runOnceUnchecked(void (*function)(void*), void* argument, bool& done) {
    if (!std::atomic_ref(done).load(std::memory_order_acquire)) [[unlikely]] {
        runOnceImpl(function, argument, done, false);
    }
}

struct Initializer {
    /// An initialiser with nothing to do.
    static void dummy(void*) {}
};

}  // namespace ExecutionClient
