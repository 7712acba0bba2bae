#include "BasisClient/Synchronization/SystemReadWriteLock.hpp"

#include <limits>

#include "BasisClient/Synchronization/impl/Countdown.hpp"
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
    if (std::int64_t const counter = m_Counter.load(); m_pOwner.load() != NO_OWNER || counter != 0) {
        failUnexpected("m_pOwner == NULL && m_Counter == 0", counter);
    }
    ::pthread_rwlock_destroy(&m_native);
}

/// Called with the native lock. Lets go of it and returns false when the lock turns out to be held in detached state.
inline bool SystemReadWriteLock::recordHold(Mode mode) noexcept {
    Owner const owner = m_pOwner.load(RELAXED);
    if (owner == DETACHED_OWNER) [[unlikely]] {
        ::pthread_rwlock_unlock(&m_native);
        return false;
    }
    if (mode == Mode::Shared) {
        std::int64_t const before = m_Counter.fetch_add(1, RELAXED);
        if (owner != NO_OWNER || before < 0 || before == std::numeric_limits<std::int64_t>::max()) [[unlikely]] {
            failUnexpected("m_pOwner == NULL && count > 0", m_Counter.load());
        }
    } else {
        if (std::int64_t const counter = m_Counter.load(RELAXED); owner != NO_OWNER || counter != 0) [[unlikely]] {
            failUnexpected("m_pOwner == NULL && m_Counter == 0", counter);
        }
        m_Counter.store(EXCLUSIVE, RELAXED);
        m_pOwner.store(currentThread(), RELAXED);
    }
    return true;
}

inline void SystemReadWriteLock::acquire(Mode mode) noexcept {
    auto const lock = mode == Mode::Shared ? ::pthread_rwlock_rdlock : ::pthread_rwlock_wrlock;
    for (;;) {
        checkSystemCall(lock(&m_native), Synchronization__ERR_SYS_RW_LOCK, "rc == 0");
        if (recordHold(mode)) [[likely]] {
            return;
        }
        m_attachGate.wait();
        m_attachGate.signal();
    }
}

inline bool SystemReadWriteLock::tryAcquire(Mode mode) noexcept {
    auto const tryLock = mode == Mode::Shared ? ::pthread_rwlock_tryrdlock : ::pthread_rwlock_trywrlock;
    return tryLock(&m_native) == 0 && recordHold(mode);
}

/// Returns true when it timed out.
bool SystemReadWriteLock::timedAcquire(Mode mode, std::uint64_t timeout) noexcept {
    if (timeout == 0) {
        acquire(mode);
        return false;
    }
    auto const timedLock = mode == Mode::Shared ? ::pthread_rwlock_timedrdlock : ::pthread_rwlock_timedwrlock;
    timespec const deadline = deadlineAfter(timeout, CLOCK_REALTIME);
    Countdown const countdown(timeout);
    while (timedLock(&m_native, &deadline) == 0) {
        if (recordHold(mode)) {
            return false;
        }
        auto const remaining = countdown.remaining();
        if (!remaining || m_attachGate.timedWait(*remaining)) {
            break;
        }
        m_attachGate.signal();
    }
    return true;
}

void SystemReadWriteLock::lockExclusive() noexcept {
    acquire(Mode::Exclusive);
}

bool SystemReadWriteLock::tryLockExclusive() noexcept {
    return tryAcquire(Mode::Exclusive);
}

bool SystemReadWriteLock::timedWaitLockExclusive(std::uint64_t timeout) noexcept {
    return timedAcquire(Mode::Exclusive, timeout);
}

void SystemReadWriteLock::unlockExclusive() noexcept {
    std::int64_t const counter = m_Counter.load(RELAXED);
    if (m_pOwner.load(RELAXED) != currentThread() || counter != EXCLUSIVE) [[unlikely]] {
        failUnexpected("m_pOwner == CURRENT_THREAD && m_Counter == -1", counter);
    }
    m_pOwner.store(NO_OWNER, RELAXED);
    m_Counter.store(0, RELAXED);
    ::pthread_rwlock_unlock(&m_native);
}

void SystemReadWriteLock::lockShared() noexcept {
    acquire(Mode::Shared);
}

bool SystemReadWriteLock::tryLockShared() noexcept {
    return tryAcquire(Mode::Shared);
}

bool SystemReadWriteLock::timedWaitLockShared(std::uint64_t timeout) noexcept {
    return timedAcquire(Mode::Shared, timeout);
}

void SystemReadWriteLock::unlockShared() noexcept {
    std::int64_t const before = m_Counter.fetch_sub(1, RELAXED);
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

void SystemReadWriteLock::failUnexpected(char const* condition, std::int64_t counter) const noexcept {
    failAssertion(condition, Synchronization__ERR_SYS_RW_LOCKED_UNEXPECTED(),
                  addressArgument("m_pOwner", m_pOwner.load()), zemtc::message_argument("m_Counter", counter));
}

SystemUncheckedSharedHandle::SystemUncheckedSharedHandle(SystemReadWriteLock& lock) noexcept
    : m_word(reinterpret_cast<std::uintptr_t>(&lock) | TAG) {
    lock.lockShared();
}

SystemUncheckedSharedHandle::~SystemUncheckedSharedHandle() {
    if (m_word != 0) {
        get()->unlockShared();
    }
}

SystemUncheckedSharedHandle SystemUncheckedSharedHandle::copy() const noexcept {
    SystemUncheckedSharedHandle second;
    if (m_word != 0) {
        SystemReadWriteLock& rwlock = *get();
        DIAGNOSE_ASSERT(rwlock.isLockedShared());
        DIAGNOSE_ASSERT(rwlock.tryLockShared());
        second.m_word = m_word;
    }
    return second;
}

}  // namespace SynchronizationClient
