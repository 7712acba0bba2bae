// Every locker passes the writer semaphore, and a writer keeps it: later readers queue behind a waiting writer. The
// event is held by the writer, or by the readers as a group.
#include "BasisClient/Synchronization/SystemReadWriteLock.hpp"

#include "BasisClient/Synchronization/Countdown.hpp"
#include "BasisClient/Synchronization/impl/Wait_windows.hpp"

namespace SynchronizationClient {

using namespace impl;

namespace {

bool take(HANDLE object, DWORD milliseconds) noexcept {
    return acquireObject(object, milliseconds, Synchronization__ERR_SYS_RW_LOCK,
                         milliseconds != 0 ? "rc != WAIT_FAILED && rc != WAIT_TIMEOUT" : "r != WAIT_FAILED");
}

void releaseWriterMutex(const NativeReadWriteLock& lock) noexcept {
    checkWindowsCall(::ReleaseSemaphore(lock.writerMutex, 1, nullptr), Synchronization__ERR_SYS_RW_LOCK,
                     "ret != FALSE");
}

}  // namespace

SystemReadWriteLock::SystemReadWriteLock() noexcept {
    m_native.event = ::CreateEventA(nullptr, FALSE, TRUE, nullptr);
    checkWindowsCall(m_native.event != nullptr, Synchronization__ERR_SYS_RW_LOCK, "m_Event != NULL");
    m_native.writerMutex = ::CreateSemaphoreA(nullptr, 1, 1, nullptr);
    checkWindowsCall(m_native.writerMutex != nullptr, Synchronization__ERR_SYS_RW_LOCK, "m_WriterMutex != NULL");
}

SystemReadWriteLock::~SystemReadWriteLock() {
    if (const std::int64_t counter = m_Counter.load(); m_pOwner.load() != NO_OWNER || counter != 0) {
        failUnexpected("m_pOwner == NULL && m_Counter == 0", counter);
    }
    ::CloseHandle(m_native.event);
    ::CloseHandle(m_native.writerMutex);
}

/// Called with the writer semaphore, and for an exclusive hold with the event too.
bool SystemReadWriteLock::recordHold(Mode mode) noexcept {
    const std::int64_t counter = m_Counter.load();
    if (m_pOwner.load() != NO_OWNER || counter < 0) [[unlikely]] {
        failUnexpected("m_pOwner == NULL && m_Counter >= 0", counter);
    }
    if (mode == Mode::Exclusive) {
        if (counter != 0) [[unlikely]] {
            failUnexpected("m_pOwner == NULL && m_Counter == 0", counter);
        }
        m_Counter = EXCLUSIVE;
        m_pOwner = currentThread();
        return true;
    }
    const std::int64_t count = ++m_Counter;
    if (count == 1) {
        take(m_native.event, INFINITE);  // at most until the last of the former readers has set it
    }
    releaseWriterMutex(m_native);
    if (m_pOwner.load() != NO_OWNER || count <= 0) [[unlikely]] {
        failUnexpected("m_pOwner == NULL && count > 0", count);
    }
    return true;
}

bool SystemReadWriteLock::tryAcquire(Mode mode) noexcept {
    if (!take(m_native.writerMutex, 0)) {
        return false;
    }
    if (mode == Mode::Exclusive && !take(m_native.event, 0)) {
        releaseWriterMutex(m_native);
        return false;
    }
    return recordHold(mode);
}

/// Returns true when it timed out.
bool SystemReadWriteLock::timedAcquire(Mode mode, std::uint64_t timeout) noexcept {
    const Countdown countdown(timeout);
    if (!take(m_native.writerMutex, timeout != 0 ? toWait(timeout) : INFINITE)) {
        return true;
    }
    if (mode == Mode::Exclusive &&
        !take(m_native.event, timeout != 0 ? toWait(countdown.remaining().value_or(0) + 999) : INFINITE)) {
        releaseWriterMutex(m_native);
        return true;
    }
    return !recordHold(mode);
}

void SystemReadWriteLock::acquire(Mode mode) noexcept {
    timedAcquire(mode, 0);
}

bool SystemReadWriteLock::tryLockSharedAgain() noexcept {
    return m_Counter++ > 0;
}

void SystemReadWriteLock::unlockExclusive() noexcept {
    if (const std::int64_t counter = m_Counter.load(); m_pOwner.load() != currentThread() || counter != EXCLUSIVE) {
        failUnexpected("m_pOwner == CURRENT_THREAD && m_Counter == -1", counter);
    }
    m_pOwner = NO_OWNER;
    m_Counter = 0;
    ::SetEvent(m_native.event);
    releaseWriterMutex(m_native);
}

void SystemReadWriteLock::unlockShared() noexcept {
    if (const std::int64_t counter = m_Counter.load(); m_pOwner.load() != NO_OWNER || counter <= 0) [[unlikely]] {
        failUnexpected("m_pOwner == NULL && m_Counter > 0", counter);
    }
    if (--m_Counter == 0) {
        ::SetEvent(m_native.event);
    }
}

// Neither the semaphore nor the event belongs to a thread, so only the owner changes.

void SystemReadWriteLock::detachFromCurrentContext() noexcept {
    if (m_Counter.load() == EXCLUSIVE && m_pOwner.exchange(DETACHED_OWNER) != currentThread()) {
        failAssertion("m_pOwner == current");
    }
}

void SystemReadWriteLock::attachToCurrentContext() noexcept {
    if (m_Counter.load() == EXCLUSIVE && m_pOwner.exchange(currentThread()) != DETACHED_OWNER) {
        failAssertion("m_pOwner == (void*) -1");
    }
}

}  // namespace SynchronizationClient
