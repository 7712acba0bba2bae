#include "BasisClient/Synchronization/SystemMutex.hpp"

#include "BasisClient/Execution/Sleep.hpp"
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

constinit Forks impl::forks;

void noteFork() noexcept {
    ++forks.count;
    forks.forkingThread = currentThread();
}

bool SystemMutex::takeOver(Owner self) noexcept {
    const std::uint32_t decided = forks.count;
    const std::uint32_t deciding = ~decided;
    for (std::uint32_t seen = m_forkCount;; seen = m_forkCount) {
        if (seen == decided) {
            return false;
        }
        if (seen != deciding && m_forkCount.compare_exchange_strong(seen, deciding)) {
            break;
        }
        ExecutionClient::yield();
    }
    // In this process nobody can have it yet, except the thread that has forked. While that thread unlocks it, there is
    // a moment without an owner. A missing thread may have left it so too, and then it stays.
    constexpr int LONGEST_UNLOCK_MILLISECONDS = 100;
    bool isTaken = tryAcquire(self);
    Owner holder = owner();
    for (int waited = 0; !isTaken && holder == NO_OWNER && waited < LONGEST_UNLOCK_MILLISECONDS; ++waited) {
        ExecutionClient::milliSleep(1);
        isTaken = tryAcquire(self);
        holder = owner();
    }
    if (!isTaken && holder != forks.forkingThread && holder != DETACHED_OWNER) {
        setHold(self, 1);
        isTaken = true;
    }
    m_forkCount.store(decided, std::memory_order_release);
    return isTaken;
}

void SystemMutex::failNotFree() noexcept {
    failAssertion("m_pOwner == NULL && m_lockCount == 0");
}

void SystemMutex::attachToCurrentContext() noexcept {
    if (m_pOwner.load(std::memory_order_acquire) != DETACHED_OWNER || lockCount() != 1) {
        failAssertion("m_pOwner == (void*) -1 && m_lockCount == 1");
    }
    announceAttach(m_native);
    setHold(currentThread(), 1);
}

void TimedSystemMutex::attachToCurrentContext() noexcept {
    Owner found = owner();
    if (found != DETACHED_OWNER || lockCount() != 1) {
        failAssertion("old == (void*) -1 && m_lockCount == 1");
    }
    const Owner self = currentThread();
    if (!m_pOwner.compare_exchange_strong(found, self)) {
        failAssertion("false", "Concurrent attachToCurrentContext $(self) $(owner)", addressArgument("self", self),
                      addressArgument("owner", found));
    }
    announceAttach(m_native);
}

}  // namespace SynchronizationClient
