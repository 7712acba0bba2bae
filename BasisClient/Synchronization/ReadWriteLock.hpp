#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "BasisClient/Execution/Context.hpp"
#include "BasisClient/Synchronization/StatsSpec.hpp"
#include "BasisClient/Synchronization/SystemEvent.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/Synchronization/SystemReadWriteLock.hpp"

namespace SynchronizationClient {

class ReadWriteLock;

namespace impl {

// The lock word: the number of shared holds and a bit each for the other modes. All other bits are 0.
inline constexpr std::uint64_t RWL_SHRD_MASK = 0x00FF'FFFF'FFFF'FFFF;
inline constexpr std::uint64_t RWL_EXCL_LOCK = 0x0400'0000'0000'0000;
inline constexpr std::uint64_t RWL_INTD_LOCK = 0x0800'0000'0000'0000;
inline constexpr std::uint64_t RWL_LOCK_MASK = RWL_EXCL_LOCK | RWL_INTD_LOCK;

}  // namespace impl

// The views of a `ReadWriteLock`: its base classes, by which a scope chooses the mode.
//
//     LockedScope<SharedLock> scope(lock);

class SharedLock {
public:
    void lockShared(ExecutionClient::Context& context, std::uint64_t lockCount) noexcept;
    void lockShared(std::uint64_t lockCount) noexcept;
    void unlockShared(ExecutionClient::Context& context, std::uint64_t unlockCount) noexcept;
    void unlockShared(std::uint64_t unlockCount) noexcept;

private:
    friend class ReadWriteLock;
    SharedLock() = default;
};

class IntentLock {
    friend class ReadWriteLock;
    IntentLock() = default;
};

class ExclusiveLock {
public:
    void lockExclusive(ExecutionClient::Context& context) noexcept;
    void lockExclusive() noexcept;
    void unlockExclusive(ExecutionClient::Context& context) noexcept;
    void unlockExclusive() noexcept;

private:
    friend class ReadWriteLock;
    ExclusiveLock() = default;
};

/// A lock with three modes:
///
///     shared     any number of anonymous holders
///     intent     one context, beside the shared holders; it may promote itself to exclusive
///     exclusive  one context and nobody else
///
/// Intent and exclusive holds are not recursive. A shared holder that waits for any further hold can deadlock with a
/// promotion; `SharedHandle::copy` is the safe way to a second one.
///
/// The forms without a context, or with a null one, take that of the calling thread. Time-outs are microseconds (0: no
/// limit). A timed operation returns true when it timed out, but a try operation when it got the lock. Every
/// `lockCount` must be 1. Misuse ends the process.
class ReadWriteLock : public SharedLock, public IntentLock, public ExclusiveLock {
public:
    using Context = ExecutionClient::Context;
    using StatsSpec = impl::StatsSpec;

    explicit ReadWriteLock(StatsSpec = {}) noexcept {}
    ReadWriteLock(const char* /*name*/, zemtc::quenda_component) {}
    ReadWriteLock(const ReadWriteLock&) = delete;
    ReadWriteLock& operator=(const ReadWriteLock&) = delete;
    ~ReadWriteLock();

    void lockShared(Context& context, std::uint64_t lockCount) noexcept;
    void lockShared(std::uint64_t lockCount = 1) noexcept { lockShared(Context::self(), lockCount); }
    bool tryLockSharedLL(Context* context, std::uint64_t lockCount) noexcept;
    bool timedWaitLockShared(Context& context, std::uint64_t timeout, std::uint64_t lockCount) noexcept;
    bool timedWaitLockShared(std::uint64_t timeout, std::uint64_t lockCount) noexcept {
        return timedWaitLockShared(Context::self(), timeout, lockCount);
    }

    /// Releases `unlockCount` shared holds, which the calling thread took.
    void unlockShared(Context& context, std::uint64_t unlockCount) noexcept;
    void unlockShared(std::uint64_t unlockCount = 1) noexcept { unlockShared(Context::self(), unlockCount); }

    void lockIntent(Context& context) noexcept;
    void lockIntent() noexcept { lockIntent(Context::self()); }
    bool tryLockIntentLL(Context* context) noexcept;
    bool timedWaitLockIntent(Context& context, std::uint64_t timeout) noexcept;
    bool timedWaitLockIntent(std::uint64_t timeout) noexcept { return timedWaitLockIntent(Context::self(), timeout); }
    void unlockIntent(Context& context) noexcept;
    void unlockIntent() noexcept { unlockIntent(Context::self()); }

    void lockExclusive(Context& context) noexcept;
    void lockExclusive() noexcept { lockExclusive(Context::self()); }
    bool tryLockExclusiveLL(Context* context) noexcept;
    bool timedWaitLockExclusive(Context& context, std::uint64_t timeout) noexcept;
    bool timedWaitLockExclusive(std::uint64_t timeout) noexcept {
        return timedWaitLockExclusive(Context::self(), timeout);
    }
    void unlockExclusive(Context& context) noexcept;
    void unlockExclusive() noexcept { unlockExclusive(Context::self()); }

    /// Turns the intent hold into an exclusive one: holds new shared lockers back and waits for the present ones to
    /// leave. Always returns true.
    bool promoteToExclusive(Context& context) noexcept;
    bool promoteToExclusive() noexcept { return promoteToExclusive(Context::self()); }

    /// Turns the intent or exclusive hold into a shared one. No other writer gets in between.
    void demoteToShared(Context& context, std::uint64_t lockCount) noexcept;
    void demoteToShared(std::uint64_t lockCount = 1) noexcept { demoteToShared(Context::self(), lockCount); }

    /// Hand the intent or exclusive hold from one context to another. Both do nothing when there is none.
    void detachFromCurrentContext() noexcept;
    void attachToCurrentContext() noexcept;

    bool isLockedShared() const noexcept { return (lockBits() & impl::RWL_SHRD_MASK) != 0; }
    bool isLockedIntent() const noexcept { return (lockBits() & impl::RWL_INTD_LOCK) != 0; }
    bool isLockedExclusive() const noexcept { return (lockBits() & impl::RWL_EXCL_LOCK) != 0; }
    bool isLocked() const noexcept { return lockBits() != 0; }

private:
    friend class SharedHandle;

    std::uint64_t lockBits() const noexcept { return m_LockBits.load(std::memory_order_relaxed); }
    impl::Owner owner() const noexcept { return m_pOwner.load(std::memory_order_relaxed); }

    void recordShared() noexcept;
    void recordIntent(Context& context) noexcept;
    void recordExclusive(Context& context) noexcept;
    void clearIntent(Context& context) noexcept;
    void addSharedHold() noexcept;
    bool timedOutAsWriter(std::uint64_t timeout, bool (SystemReadWriteLock::*timedWaitLock)(std::uint64_t)) noexcept;
    void setOwnerPtr(impl::Owner next, impl::Owner expected, Context& context) noexcept;

    std::atomic<std::uint64_t> m_LockBits{0};  ///< beside `m_systemLock`, since every reader writes to both

    // Taken in this order: `m_writerMutex`, then `m_systemLock`.
    SystemReadWriteLock m_systemLock;                   ///< held by every holder; shared by an intent holder
    SystemEvent m_LLPromoEvent{false, true};            ///< reset while an intent holder promotes itself
    TimedSystemMutex m_writerMutex;                     ///< held by the intent or exclusive holder
    std::atomic<impl::Owner> m_pOwner{impl::NO_OWNER};  ///< of the intent or exclusive hold
};

inline void SharedLock::lockShared(ExecutionClient::Context& context, std::uint64_t lockCount) noexcept {
    static_cast<ReadWriteLock*>(this)->lockShared(context, lockCount);
}
inline void SharedLock::lockShared(std::uint64_t lockCount) noexcept {
    static_cast<ReadWriteLock*>(this)->lockShared(lockCount);
}
inline void SharedLock::unlockShared(ExecutionClient::Context& context, std::uint64_t unlockCount) noexcept {
    static_cast<ReadWriteLock*>(this)->unlockShared(context, unlockCount);
}
inline void SharedLock::unlockShared(std::uint64_t unlockCount) noexcept {
    static_cast<ReadWriteLock*>(this)->unlockShared(unlockCount);
}
inline void ExclusiveLock::lockExclusive(ExecutionClient::Context& context) noexcept {
    static_cast<ReadWriteLock*>(this)->lockExclusive(context);
}
inline void ExclusiveLock::lockExclusive() noexcept {
    static_cast<ReadWriteLock*>(this)->lockExclusive();
}
inline void ExclusiveLock::unlockExclusive(ExecutionClient::Context& context) noexcept {
    static_cast<ReadWriteLock*>(this)->unlockExclusive(context);
}
inline void ExclusiveLock::unlockExclusive() noexcept {
    static_cast<ReadWriteLock*>(this)->unlockExclusive();
}

/// Holds a `ReadWriteLock` for the calling context, in the mode of the view that it is given.
class [[nodiscard]] RelockableRWScope {
public:
    /// Holds nothing.
    explicit RelockableRWScope(ReadWriteLock& lock) noexcept : RelockableRWScope(lock, Mode::None) {}
    explicit RelockableRWScope(SharedLock& view) noexcept;
    explicit RelockableRWScope(IntentLock& view) noexcept;
    explicit RelockableRWScope(ExclusiveLock& view) noexcept;
    RelockableRWScope(const RelockableRWScope&) = delete;
    RelockableRWScope& operator=(const RelockableRWScope&) = delete;
    ~RelockableRWScope() { unlock(); }

    /// Releases the hold, if there is one.
    void unlock() noexcept;

private:
    enum class Mode : std::uint8_t { None, Shared, Intent, Exclusive };

    RelockableRWScope(ReadWriteLock& lock, Mode mode) noexcept
        : m_lock(&lock), m_mode(mode), m_context(&ExecutionClient::Context::self()) {}

    ReadWriteLock* m_lock;
    Mode m_mode;
    ExecutionClient::Context* m_context;
};

/// Owns one shared hold on a `ReadWriteLock`, or nothing.
class SharedHandle {
public:
    SharedHandle() noexcept = default;

    /// Takes a shared hold.
    explicit SharedHandle(ReadWriteLock& lock) noexcept : m_lock(&lock) { lock.lockShared(); }

    SharedHandle(SharedHandle&& other) noexcept : m_lock(std::exchange(other.m_lock, nullptr)) {}
    SharedHandle& operator=(SharedHandle other) noexcept {
        std::swap(m_lock, other.m_lock);
        return *this;
    }
    ~SharedHandle() {
        if (m_lock != nullptr) {
            m_lock->unlockShared();
        }
    }

    /// A second handle with a hold of its own. Doesn't yield to a writer or a promotion, which wait for this handle.
    SharedHandle copy() const noexcept;

    /// The lock, or null.
    ReadWriteLock* get() const noexcept { return m_lock; }

private:
    ReadWriteLock* m_lock = nullptr;
};

}  // namespace SynchronizationClient
