#include "BasisClient/Synchronization/SystemMutex.hpp"

#include <cerrno>

#include "BasisClient/Synchronization/impl/Deadline_posix.hpp"
#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;

void ThreadOwnedMutex::initializeNative() noexcept {
    checkSystemCall(::pthread_mutex_init(&m_native, nullptr), Synchronization__ERR_SYS_MTX_INIT, "!rc");
}

ThreadOwnedMutex::~ThreadOwnedMutex() {
    ::pthread_mutex_destroy(&m_native);
}

bool SystemMutex::tryAcquire(Owner self) noexcept {
    if (::pthread_mutex_trylock(&m_native) != 0) {
        return false;
    }
    becomeOwner(self);
    return true;
}

void TimedSystemMutex::lock() noexcept {
    const Owner self = currentThread();
    if (!lockAgain(self)) {
        checkSystemCall(lockNative(m_native), Synchronization__ERR_SYS_MTX_LOCK, "!rc");
        setHold(self, 1);
    }
}

bool TimedSystemMutex::tryLock() noexcept {
    const Owner self = currentThread();
    if (lockAgain(self)) {
        return true;
    }
    if (::pthread_mutex_trylock(&m_native) != 0) {
        return false;
    }
    setHold(self, 1);
    return true;
}

bool TimedSystemMutex::timedWaitLock(std::uint64_t timeout) noexcept {
    const Owner self = currentThread();
    if (timeout == 0 || owner() == self) {
        lock();
        return false;
    }
    const timespec deadline = deadlineAfter(timeout, CLOCK_REALTIME);
    const int rc = ::pthread_mutex_timedlock(&m_native, &deadline);
    if (rc == ETIMEDOUT) {
        return true;
    }
    checkSystemCall(rc, Synchronization__ERR_SYS_MTX_TIMEDLOCK, "rc == ETIMEDOUT");
    setHold(self, 1);
    return false;
}

}  // namespace SynchronizationClient
