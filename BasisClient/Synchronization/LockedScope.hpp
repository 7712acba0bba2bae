#pragma once

#include <type_traits>
#include <utility>

#include "zemt/import.hpp"

namespace ExecutionClient {
class Context;
}

namespace SynchronizationClient {

class ExclusiveLock;
class SharedLock;

/// Holds a lock for the length of a block: `LockedScope scope(m_mutex);`
///
/// Serves `SystemMutex`, `Mutex`, `impl::SpinLock` and the views `SharedLock` and `ExclusiveLock` of a `ReadWriteLock`.
/// With `CheckExceptions`, an exception that leaves the block ends the process. A scope belongs to one thread.
template <class Lock, bool CheckExceptions = false>
class [[nodiscard]] LockedScope {
public:
    explicit LockedScope(Lock& lock) noexcept : LockedScope(&lock) {}

    /// Does nothing when `lock` is null.
    explicit LockedScope(Lock* lock) noexcept : m_lock(lock) {
        saveExceptionState();
        m_held = m_lock != nullptr && acquire();
    }

    /// Locks and unlocks on behalf of `context`.
    LockedScope(Lock& lock, ExecutionClient::Context& context) noexcept : m_lock(&lock), m_context(&context) {
        static_assert(ownedByContexts(), "this lock belongs to threads");
        saveExceptionState();
        m_held = acquire(context);
    }

    LockedScope(const LockedScope&) = delete;
    LockedScope& operator=(const LockedScope&) = delete;

    ~LockedScope() {
        if constexpr (CheckExceptions) {
            if (m_held) {
                m_exceptionScope.check_state();
            }
        }
        unlock();
    }

    /// False when there is no lock, locking failed, or after `unlock`.
    bool isLocked() const noexcept { return m_held; }

    /// Releases the lock ahead of the end of the block.
    void unlock() noexcept {
        if (!std::exchange(m_held, false)) {
            return;
        }
        if constexpr (ownedByContexts()) {
            if (m_context != nullptr) {
                release(*m_context);
                return;
            }
        }
        release();
    }

private:
    struct NoExceptionScope {};
    using ExceptionScope = std::conditional_t<CheckExceptions, zemtc::exception_scope_helper<true>, NoExceptionScope>;

    static constexpr bool SHARED = std::is_same_v<Lock, SharedLock>;
    static constexpr bool EXCLUSIVE = std::is_same_v<Lock, ExclusiveLock>;

    static constexpr bool ownedByContexts() {
        return SHARED || EXCLUSIVE || requires(Lock & lock, ExecutionClient::Context & context) {
            lock.unlock(context);
        };
    }

    void saveExceptionState() noexcept {
        if constexpr (CheckExceptions) {
            m_exceptionScope.save_state();
        }
    }

    /// `context` is the context to act for, or nothing.
    bool acquire(auto&... context) noexcept {
        if constexpr (SHARED) {
            m_lock->lockShared(context..., 1);
            return true;
        } else if constexpr (EXCLUSIVE) {
            m_lock->lockExclusive(context...);
            return true;
        } else {
            return m_lock->lock(context...) == 0;
        }
    }

    void release(auto&... context) noexcept {
        if constexpr (SHARED) {
            m_lock->unlockShared(context..., 1);
        } else if constexpr (EXCLUSIVE) {
            m_lock->unlockExclusive(context...);
        } else {
            m_lock->unlock(context...);
        }
    }

    Lock* m_lock;
    ExecutionClient::Context* m_context = nullptr;  ///< null: the calling context
    [[no_unique_address]] ExceptionScope m_exceptionScope;
    bool m_held = false;
};

}  // namespace SynchronizationClient
