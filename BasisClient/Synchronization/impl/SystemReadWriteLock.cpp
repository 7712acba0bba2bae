#include "BasisClient/Synchronization/SystemReadWriteLock.hpp"

#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;

void SystemReadWriteLock::lockExclusive() noexcept {
    acquire(Mode::Exclusive);
}

bool SystemReadWriteLock::tryLockExclusive() noexcept {
    return tryAcquire(Mode::Exclusive);
}

bool SystemReadWriteLock::timedWaitLockExclusive(std::uint64_t timeout) noexcept {
    return timedAcquire(Mode::Exclusive, timeout);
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

void SystemReadWriteLock::failUnexpected(const char* condition, std::int64_t counter) const noexcept {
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
        DIAGNOSE_ASSERT(rwlock.tryLockSharedAgain());
        second.m_word = m_word;
    }
    return second;
}

}  // namespace SynchronizationClient
