// The two locks of the secure store. Their order: the client runtime's secure-store lock, `StoreAccess`, the file lock.
#pragma once

#include <optional>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"

namespace SecureStore {

/// Keeps the process's other threads away from the store, whose configuration and error text they all share. Can be
/// nested.
///
/// Every function of this namespace that uses the store holds one. Hold your own around calls of qsecplimsec.h, and
/// from configuring the store to the last call that relies on it.
class [[nodiscard]] StoreAccess {
public:
    StoreAccess() noexcept;

private:
    SynchronizationClient::LockedScope<SynchronizationClient::SystemMutex> m_scope;
};

/// Holds the configured store's file lock, which keeps other processes from writing, and a `StoreAccess` with it. Can
/// be nested; belongs to the thread that made it.
class [[nodiscard]] StoreLock {
public:
    /// With `lock` waits for the lock, or throws ERR_SECSTORE_LOCK; without it does nothing.
    explicit StoreLock(bool lock);
    /// Ignores a failure: the lock file is closed in any case.
    ~StoreLock();

    /// Releases ahead of the end of the scope. Throws ERR_SECSTORE_LOCK when that fails.
    void unlock();

private:
    [[noreturn]] void fail() const;

    char m_reason[320] = {};
    std::optional<StoreAccess> m_access;  ///< There exactly while the file lock is held.
};

}  // namespace SecureStore
