#include "BasisClient/Synchronization/SystemMutex.hpp"

#include <cerrno>

#include "BasisClient/Synchronization/impl/Deadline_posix.hpp"
#include "BasisClient/Synchronization/impl/Failure.hpp"

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace SynchronizationClient {

using namespace impl;

namespace {

// The thread sanitizer knows no hand-over: to it, detaching is shown as an unlock and attaching as a lock.

void announceDetach([[maybe_unused]] NativeMutex& mutex) noexcept {
#ifdef __SANITIZE_THREAD__
    __tsan_mutex_pre_unlock(&mutex, 0);
    __tsan_mutex_post_unlock(&mutex, 0);
#endif
}

void announceAttach([[maybe_unused]] NativeMutex& mutex) noexcept {
#ifdef __SANITIZE_THREAD__
    __tsan_mutex_pre_lock(&mutex, __tsan_mutex_try_lock);
    __tsan_mutex_post_lock(&mutex, __tsan_mutex_try_lock, 0);
#endif
}

}  // namespace

void ThreadOwnedMutex::initializeNative() noexcept {
    checkSystemCall(::pthread_mutex_init(&m_native, nullptr), Synchronization__ERR_SYS_MTX_INIT, "!rc");
}

ThreadOwnedMutex::~ThreadOwnedMutex() {
    ::pthread_mutex_destroy(&m_native);
}

void ThreadOwnedMutex::failUnlock(int rc) noexcept {
    failAssertion("!rc", Synchronization__ERR_SYS_MTX_UNLOCK(), zemtc::msgarg_sysrc(rc));
}

void ThreadOwnedMutex::detachFromCurrentContext() noexcept {
    if (owner() != currentThread() || lockCount() != 1) {
        failAssertion("m_pOwner == current && m_lockCount == 1");
    }
    announceDetach(m_native);
    m_pOwner.store(DETACHED_OWNER, std::memory_order_release);
}

void ThreadOwnedMutex::failLockedByOther() const noexcept {
    failAssertion("false", Synchronization__ERR_SYS_MTX_LOCKED_BY_OTHER(), addressArgument("m_pOwner", owner()),
                  zemtc::message_argument("m_lockCount", lockCount()));
}

void SystemMutex::failNotFree() noexcept {
    failAssertion("m_pOwner == NULL && m_lockCount == 0");
}

bool SystemMutex::tryAcquire(Owner self) noexcept {
    if (::pthread_mutex_trylock(&m_native) != 0) {
        return false;
    }
    becomeOwner(self);
    return true;
}

void SystemMutex::attachToCurrentContext() noexcept {
    if (m_pOwner.load(std::memory_order_acquire) != DETACHED_OWNER || lockCount() != 1) {
        failAssertion("m_pOwner == (void*) -1 && m_lockCount == 1");
    }
    announceAttach(m_native);
    setHold(currentThread(), 1);
}

void TimedSystemMutex::lock() noexcept {
    Owner const self = currentThread();
    if (!lockAgain(self)) {
        checkSystemCall(lockNative(m_native), Synchronization__ERR_SYS_MTX_LOCK, "!rc");
        setHold(self, 1);
    }
}

bool TimedSystemMutex::tryLock() noexcept {
    Owner const self = currentThread();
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
    Owner const self = currentThread();
    if (timeout == 0 || owner() == self) {
        lock();
        return false;
    }
    timespec const deadline = deadlineAfter(timeout, CLOCK_REALTIME);
    int const rc = ::pthread_mutex_timedlock(&m_native, &deadline);
    if (rc == ETIMEDOUT) {
        return true;
    }
    checkSystemCall(rc, Synchronization__ERR_SYS_MTX_TIMEDLOCK, "rc == ETIMEDOUT");
    setHold(self, 1);
    return false;
}

void TimedSystemMutex::attachToCurrentContext() noexcept {
    Owner found = owner();
    if (found != DETACHED_OWNER || lockCount() != 1) {
        failAssertion("old == (void*) -1 && m_lockCount == 1");
    }
    Owner const self = currentThread();
    if (!m_pOwner.compare_exchange_strong(found, self)) {
        failAssertion("false", "Concurrent attachToCurrentContext $(self) $(owner)", addressArgument("self", self),
                      addressArgument("owner", found));
    }
    announceAttach(m_native);
}

}  // namespace SynchronizationClient
