#pragma once

// The lock and the wake-up of a registry whose readers take no lock.

#include <atomic>
#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"

namespace ContainerClient::impl {

/// Holds the mutex that serialises the registry's writers.
class [[nodiscard]] FastRegistryLockScope {
public:
    explicit FastRegistryLockScope(SynchronizationClient::SystemMutex& mutex) noexcept : m_mutex(&mutex) {
        m_mutex->lock();
    }
    FastRegistryLockScope(const FastRegistryLockScope&) = delete;
    FastRegistryLockScope& operator=(const FastRegistryLockScope&) = delete;
    ~FastRegistryLockScope() { m_mutex->unlock(); }

private:
    SynchronizationClient::SystemMutex* m_mutex;
};

/// Lets a writer sleep until the last reader has left. Each `setBarrier` pairs with one `waitOnBarrier`, in either
/// order; a second one without a wait in between ends the process. Needs no execution context.
class FastRegistryLockEvent {
public:
    void waitOnBarrier() noexcept;
    void setBarrier() noexcept;

    /// The writers' mutex.
    SynchronizationClient::SystemMutex& mutex() noexcept { return m_mutex; }

private:
    static constexpr std::uintptr_t UNSET = 0;
    static constexpr std::uintptr_t SET = 1;

    std::atomic<std::uintptr_t> m_barrier{UNSET};  ///< or the address of an event on the waiter's stack
    SynchronizationClient::SystemMutex m_mutex;
};

}  // namespace ContainerClient::impl
