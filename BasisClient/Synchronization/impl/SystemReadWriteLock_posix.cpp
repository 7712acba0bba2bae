#include "BasisClient/Synchronization/SystemReadWriteLock.hpp"

#include <limits>

#include "BasisClient/Synchronization/Countdown.hpp"
#include "BasisClient/Synchronization/impl/Deadline_posix.hpp"
#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;

constexpr auto RELAXED = std::memory_order_relaxed;  // the native lock does the ordering

SystemReadWriteLock::SystemReadWriteLock() noexcept {
    // The default prefers readers. If it preferred writers, copying a shared handle could deadlock.
    ::pthread_rwlock_init(&m_native, nullptr);
}

SystemReadWriteLock::~SystemReadWriteLock() {
    if (const std::int64_t counter = m_Counter.load(); m_pOwner.load() != NO_OWNER || counter != 0) {
        failUnexpected("m_pOwner == NULL && m_Counter == 0", counter);
    }
    ::pthread_rwlock_destroy(&m_native);
}

/// Called with the native lock. Lets go of it and returns false when the lock turns out to be held in detached state.
inline bool SystemReadWriteLock::recordHold(Mode mode) noexcept {
    const Owner owner = m_pOwner.load(RELAXED);
    if (owner == DETACHED_OWNER) [[unlikely]] {
        ::pthread_rwlock_unlock(&m_native);
        return false;
    }
    if (mode == Mode::Shared) {
        const std::int64_t before = m_Counter.fetch_add(1, RELAXED);
        if (owner != NO_OWNER || before < 0 || before == std::numeric_limits<std::int64_t>::max()) [[unlikely]] {
            failUnexpected("m_pOwner == NULL && count > 0", m_Counter.load());
        }
    } else {
        if (const std::int64_t counter = m_Counter.load(RELAXED); owner != NO_OWNER || counter != 0) [[unlikely]] {
            failUnexpected("m_pOwner == NULL && m_Counter == 0", counter);
        }
        m_Counter.store(EXCLUSIVE, RELAXED);
        m_pOwner.store(currentThread(), RELAXED);
    }
    return true;
}

void SystemReadWriteLock::acquire(Mode mode) noexcept {
    const auto lock = mode == Mode::Shared ? ::pthread_rwlock_rdlock : ::pthread_rwlock_wrlock;
    for (;;) {
        checkSystemCall(lock(&m_native), Synchronization__ERR_SYS_RW_LOCK, "rc == 0");
        if (recordHold(mode)) [[likely]] {
            return;
        }
        m_attachGate.wait();
        m_attachGate.signal();
    }
}

bool SystemReadWriteLock::tryAcquire(Mode mode) noexcept {
    const auto tryLock = mode == Mode::Shared ? ::pthread_rwlock_tryrdlock : ::pthread_rwlock_trywrlock;
    return tryLock(&m_native) == 0 && recordHold(mode);
}

/// Returns true when it timed out.
bool SystemReadWriteLock::timedAcquire(Mode mode, std::uint64_t timeout) noexcept {
    if (timeout == 0) {
        acquire(mode);
        return false;
    }
    const auto timedLock = mode == Mode::Shared ? ::pthread_rwlock_timedrdlock : ::pthread_rwlock_timedwrlock;
    const timespec deadline = deadlineAfter(timeout, CLOCK_REALTIME);
    const Countdown countdown(timeout);
    while (timedLock(&m_native, &deadline) == 0) {
        if (recordHold(mode)) {
            return false;
        }
        const auto remaining = countdown.remaining();
        if (!remaining || m_attachGate.timedWait(*remaining)) {
            break;
        }
        m_attachGate.signal();
    }
    return true;
}

void SystemReadWriteLock::unlockExclusive() noexcept {
    const std::int64_t counter = m_Counter.load(RELAXED);
    if (m_pOwner.load(RELAXED) != currentThread() || counter != EXCLUSIVE) [[unlikely]] {
        failUnexpected("m_pOwner == CURRENT_THREAD && m_Counter == -1", counter);
    }
    m_pOwner.store(NO_OWNER, RELAXED);
    m_Counter.store(0, RELAXED);
    ::pthread_rwlock_unlock(&m_native);
}

bool SystemReadWriteLock::tryLockSharedAgain() noexcept {
    return tryAcquire(Mode::Shared);
}

void SystemReadWriteLock::unlockShared() noexcept {
    const std::int64_t before = m_Counter.fetch_sub(1, RELAXED);
    if (m_pOwner.load(RELAXED) != NO_OWNER || before < 1) [[unlikely]] {
        failUnexpected("m_pOwner == NULL && m_Counter > 0", before);
    }
    ::pthread_rwlock_unlock(&m_native);
}

void SystemReadWriteLock::detachFromCurrentContext() noexcept {
    if (m_Counter.load(RELAXED) != EXCLUSIVE) {
        return;
    }
    if (m_pOwner.load(RELAXED) != currentThread()) {
        failAssertion("m_pOwner == current");
    }
    m_attachGate.wait();
    m_pOwner.store(DETACHED_OWNER, RELAXED);
    ::pthread_rwlock_unlock(&m_native);
}

void SystemReadWriteLock::attachToCurrentContext() noexcept {
    if (m_Counter.load(RELAXED) != EXCLUSIVE) {
        return;
    }
    if (m_pOwner.load(RELAXED) != DETACHED_OWNER) {
        failAssertion("m_pOwner == (void*) -1");
    }
    checkSystemCall(::pthread_rwlock_wrlock(&m_native), Synchronization__ERR_SYS_RW_LOCK, "rc == 0");
    m_pOwner.store(currentThread(), RELAXED);
    m_attachGate.signal();
}

}  // namespace SynchronizationClient
