#include <pthread.h>

#include "BasisClient/Execution/Sleep.hpp"
#include "BasisClient/Synchronization/ForkMutex.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace SynchronizationClient {
namespace {

constinit zemtc::impl::never_destroyed<SystemMutex> mutex;
constinit thread_local bool isLockedForFork = false;

/// Waits for the mutex, but not for ever: who holds it may itself be waiting for this thread, which may be forking in a
/// callback that writes the trace, or while it loads a library.
void lockForFork() {
    constexpr int LONGEST_WAIT_MILLISECONDS = 5000;
    isLockedForFork = mutex.value.tryLock();
    for (int waited = 0; !isLockedForFork && waited < LONGEST_WAIT_MILLISECONDS; ++waited) {
        ExecutionClient::milliSleep(1);
        isLockedForFork = mutex.value.tryLock();
    }
}

void unlockAfterFork() {
    if (isLockedForFork) {
        mutex.value.unlock();
    }
}

[[maybe_unused]] const int registration = ::pthread_atfork(lockForFork, unlockAfterFork, unlockAfterFork);

}  // namespace

SystemMutex& forkMutex() noexcept {
    return mutex.value;
}

}  // namespace SynchronizationClient
