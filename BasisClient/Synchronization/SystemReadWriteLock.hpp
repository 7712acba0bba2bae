#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "BasisClient/Synchronization/SystemSemaphore.hpp"
#include "BasisClient/Synchronization/impl/NativeObjects.hpp"

namespace SynchronizationClient {

/// A read-write lock whose exclusive hold belongs to a thread. On Windows a new reader queues behind a waiting writer,
/// so a reader must not lock again: it copies its `SystemUncheckedSharedHandle`. Time-outs are microseconds (0: no
/// limit); a timed operation returns true when it timed out, a try operation when it got the lock. Misuse ends the
/// process.
class SystemReadWriteLock {
public:
    SystemReadWriteLock() noexcept;
    SystemReadWriteLock(const SystemReadWriteLock&) = delete;
    SystemReadWriteLock& operator=(const SystemReadWriteLock&) = delete;
    ~SystemReadWriteLock();

    void lockExclusive() noexcept;
    bool tryLockExclusive() noexcept;
    bool timedWaitLockExclusive(std::uint64_t timeout) noexcept;
    void unlockExclusive() noexcept;

    void lockShared() noexcept;
    bool tryLockShared() noexcept;
    bool timedWaitLockShared(std::uint64_t timeout) noexcept;
    void unlockShared() noexcept;

    bool isLockedShared() const noexcept { return m_Counter.load(std::memory_order_relaxed) > 0; }

    /// Hand an exclusive hold from one thread to another. Both do nothing unless the lock is held exclusively.
    void detachFromCurrentContext() noexcept;
    void attachToCurrentContext() noexcept;

private:
    friend class ReadWriteLock;
    friend class SystemUncheckedSharedHandle;

    enum class Mode : std::uint8_t { Shared, Exclusive };
    static constexpr std::int64_t EXCLUSIVE = -1;

    void acquire(Mode mode) noexcept;
    bool tryAcquire(Mode mode) noexcept;
    bool timedAcquire(Mode mode, std::uint64_t timeout) noexcept;
    bool recordHold(Mode mode) noexcept;
    bool tryLockSharedAgain() noexcept;
    [[noreturn]] void failUnexpected(const char* condition, std::int64_t counter) const noexcept;

    std::atomic<impl::Owner> m_pOwner{impl::NO_OWNER};  ///< of the exclusive hold
    std::atomic<std::int64_t> m_Counter{0};             ///< the number of shared holds, or `EXCLUSIVE`
    impl::NativeReadWriteLock m_native{};

#ifndef _WIN32
    /// Closed while the hold is detached. Only the thread that took the native lock for writing can release it, so a
    /// detached hold lets go of that and keeps other lockers out with this gate.
    SystemTimedSemaphore m_attachGate{1};
#endif
};

/// Owns one shared hold on a `SystemReadWriteLock`, or nothing.
class SystemUncheckedSharedHandle {
public:
    SystemUncheckedSharedHandle() noexcept = default;

    /// Takes a shared hold.
    explicit SystemUncheckedSharedHandle(SystemReadWriteLock& lock) noexcept;

    SystemUncheckedSharedHandle(SystemUncheckedSharedHandle&& other) noexcept
        : m_word(std::exchange(other.m_word, 0)) {}
    SystemUncheckedSharedHandle& operator=(SystemUncheckedSharedHandle other) noexcept {
        std::swap(m_word, other.m_word);
        return *this;
    }
    ~SystemUncheckedSharedHandle();

    /// A second handle with a hold of its own. Never blocks.
    SystemUncheckedSharedHandle copy() const noexcept;

    /// The lock, or null.
    SystemReadWriteLock* get() const noexcept { return reinterpret_cast<SystemReadWriteLock*>(m_word & ~TAG); }

private:
    static constexpr std::uintptr_t TAG = 1;

    std::uintptr_t m_word = 0;  ///< the lock's address with `TAG` set, or 0
};

}  // namespace SynchronizationClient
