#pragma once

// Recursive mutexes owned by an operating-system thread. Any thread may use them; misuse ends the process.

#include <atomic>
#include <cstdint>
#include <type_traits>

#include "BasisClient/Synchronization/ForkedChild.hpp"

namespace SynchronizationClient {

class SystemCondVariable;

namespace impl {

/// What both mutexes share: a plain native mutex with owner and recursion count beside it. (A recursive native mutex
/// won't do: it refuses to be unlocked by the thread that it was handed to.)
class ThreadOwnedMutex {
public:
    ThreadOwnedMutex(const ThreadOwnedMutex&) = delete;
    ThreadOwnedMutex& operator=(const ThreadOwnedMutex&) = delete;

    /// Gives up ownership of a mutex that the caller has locked exactly once. It stays locked.
    void detachFromCurrentContext() noexcept;

protected:
    constexpr ThreadOwnedMutex() noexcept {
        if (!std::is_constant_evaluated()) {
            initializeNative();
        }
    }
    ~ThreadOwnedMutex();

    // Reading the owner without the native mutex is sound: only this thread can have stored its identity there.
    Owner owner() const noexcept { return m_pOwner.load(std::memory_order_relaxed); }
    std::int32_t lockCount() const noexcept { return m_lockCount.load(std::memory_order_relaxed); }
    void setLockCount(std::int32_t count) noexcept { m_lockCount.store(count, std::memory_order_relaxed); }
    void setHold(Owner owner, std::int32_t count) noexcept {
        m_pOwner.store(owner, std::memory_order_relaxed);
        setLockCount(count);
    }

    /// Counts one more lock if `self` is the owner.
    bool lockAgain(Owner self) noexcept {
        if (owner() != self) {
            return false;
        }
        setLockCount(lockCount() + 1);
        return true;
    }

    /// Takes back one lock of the owner. Touches nothing after the last one: the next owner may destroy the mutex.
    void unlockOnce() noexcept {
        if (const std::int32_t count = lockCount(); count > 1) {
            setLockCount(count - 1);
            return;
        }
        setHold(NO_OWNER, 0);
        if (const int rc = unlockNative(m_native); rc != 0) [[unlikely]] {
            failUnlock(rc);
        }
    }

    [[noreturn]] void failLockedByOther() const noexcept;

    std::atomic<Owner> m_pOwner{NO_OWNER};
    std::atomic<std::int32_t> m_lockCount{0};   ///< 0 exactly when there is no owner
    std::atomic<std::uint32_t> m_forkCount{0};  ///< In a forked child, that of the last fork once it was locked there
    NativeMutex m_native = FREE_NATIVE_MUTEX;

private:
    void initializeNative() noexcept;
    [[noreturn]] static void failUnlock(int rc) noexcept;
};

}  // namespace impl

/// The mutex of most process-wide and per-object state. Can be `constinit` (see `zemtc::impl::never_destroyed`).
class SystemMutex : public impl::ThreadOwnedMutex {
public:
    constexpr SystemMutex() noexcept = default;

    /// Returns 0 when the caller owns the mutex; else the system's error number, and the caller must not unlock.
    int lock() noexcept {
        const impl::Owner self = impl::currentThread();
        if (lockFirstInChild(self) || lockAgain(self)) {
            return 0;
        }
        const int rc = impl::lockNative(m_native);
        if (rc == 0) [[likely]] {
            becomeOwner(self);
        }
        return rc;
    }

    /// True when the caller owns the mutex afterwards, newly or once more.
    bool tryLock() noexcept {
        const impl::Owner self = impl::currentThread();
        return lockFirstInChild(self) || lockAgain(self) || tryAcquire(self);
    }

    /// Whether a thread held the mutex that exists only in the parent of this forked process. False once it is locked.
    bool isLeftBehind() const noexcept {
        return m_forkCount.load(std::memory_order_relaxed) != getForkCount() && lockCount() != 0 &&
               owner() != impl::forks.forkingThread && owner() != impl::DETACHED_OWNER;
    }

    /// Does nothing on a free mutex; ends the process when somebody else holds it.
    void unlock() noexcept {
        if (owner() == impl::currentThread()) [[likely]] {
            unlockOnce();
        } else if (lockCount() > 0) {
            failLockedByOther();
        }
    }

    /// Makes the calling thread the owner of a detached mutex.
    void attachToCurrentContext() noexcept;

private:
    friend class SystemCondVariable;

    void becomeOwner(impl::Owner self) noexcept {
        if (owner() != impl::NO_OWNER || lockCount() != 0) [[unlikely]] {
            failNotFree();
        }
        setHold(self, 1);
    }

    /// Returns true when the mutex had not been locked since the fork, and now belongs to the caller. Comes first: a
    /// new thread of the child may have the identity of one that it lacks.
    bool lockFirstInChild(impl::Owner self) noexcept {
        return getForkCount() != 0 && m_forkCount.load(std::memory_order_acquire) != getForkCount() && takeOver(self);
    }
    bool takeOver(impl::Owner self) noexcept;

    bool tryAcquire(impl::Owner self) noexcept;
    [[noreturn]] static void failNotFree() noexcept;
};

/// A `SystemMutex` that can be waited for with a time-out.
class TimedSystemMutex : public impl::ThreadOwnedMutex {
public:
    constexpr TimedSystemMutex() noexcept = default;

    void lock() noexcept;

    /// True when the caller owns the mutex afterwards, newly or once more.
    bool tryLock() noexcept;

    /// Waits at most `timeout` microseconds (0: no limit). True means timed out.
    bool timedWaitLock(std::uint64_t timeout) noexcept;

    /// Ends the process unless the caller is the owner.
    void unlock() noexcept {
        if (owner() != impl::currentThread()) [[unlikely]] {
            failLockedByOther();
        }
        unlockOnce();
    }

    /// Makes the calling thread the owner of a detached mutex. Two threads that try at once end the process.
    void attachToCurrentContext() noexcept;
};

}  // namespace SynchronizationClient
