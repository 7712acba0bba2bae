#pragma once

#include <atomic>
#include <cstdint>

#include "BasisClient/Execution/Context.hpp"
#include "BasisClient/Synchronization/StatsSpec.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/Synchronization/SystemSemaphore.hpp"
#include "BasisClient/Synchronization/impl/ContextOwner.hpp"

namespace SynchronizationClient {

/// A recursive mutex owned by an execution context. The forms without a context act for the calling thread's. Two
/// contexts of one thread must not wait for each other. Misuse ends the process.
class Mutex {
public:
    using StatsSpec = impl::StatsSpec;

    explicit Mutex(StatsSpec = {}) noexcept {}
    Mutex(const char* /*name*/, zemtc::quenda_component) noexcept {}
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;
    ~Mutex();

    /// Always returns 0.
    int lock(ExecutionClient::Context& context) noexcept {
        if (!lockAgain(context) && !(m_systemMutex.lock() == 0 && claim(context))) [[unlikely]] {
            acquireBehindGate(context);
        }
        return 0;
    }
    int lock() noexcept { return lock(ExecutionClient::Context::self()); }

    /// True when the context owns the mutex afterwards, newly or once more.
    bool tryLock(ExecutionClient::Context& context) noexcept { return lockAgain(context) || tryAcquire(context); }
    bool tryLock() noexcept { return tryLock(ExecutionClient::Context::self()); }

    void unlock(ExecutionClient::Context& context) noexcept {
        if (owner() != impl::ownerOf(context)) [[unlikely]] {
            failUnlock(context);
        }
        if (--m_LockCount == 0) {
            m_pOwner.store(impl::NO_OWNER, std::memory_order_relaxed);
            m_systemMutex.unlock();
        }
    }
    void unlock() noexcept { unlock(ExecutionClient::Context::self()); }

    /// Not supported: ends the process.
    [[noreturn]] bool timedWaitLock(std::uint64_t timeout) noexcept;

    bool isSelfOwned() const noexcept;

    /// Hand a mutex that is locked exactly once from one context to another. In between, every locker blocks.
    /// The calling thread must have a context already.
    void detachFromCurrentContext() noexcept;
    void attachToCurrentContext() noexcept;

private:
    friend class CondVariable;

    impl::Owner owner() const noexcept { return m_pOwner.load(std::memory_order_relaxed); }

    bool lockAgain(ExecutionClient::Context& context) noexcept {
        if (owner() != impl::ownerOf(context)) {
            return false;
        }
        ++m_LockCount;
        return true;
    }

    void setOwnerPtr(impl::Owner next, impl::Owner expected, ExecutionClient::Context& context) noexcept {
        const impl::Owner found = owner();
        m_pOwner.store(next, std::memory_order_relaxed);
        if (found != expected) [[unlikely]] {
            failOwner(found, expected, context);
        }
    }

    /// Called with the system mutex. Makes `context` the owner; if there is one already, gives the system mutex back.
    bool claim(ExecutionClient::Context& context) noexcept {
        if (owner() != impl::NO_OWNER) [[unlikely]] {
            m_systemMutex.unlock();
            return false;
        }
        setOwner(context);
        return true;
    }

    void setOwner(ExecutionClient::Context& context) noexcept {
        if (m_LockCount != 0) [[unlikely]] {
            failState("Unexpected error while set owner on mutex at $addr$, $owner$, $lockcount$",
                      "s_pInvalidContextPtr == checkPtr && m_LockCount == 0");
        }
        m_pOwner.store(impl::ownerOf(context), std::memory_order_relaxed);
        m_LockCount = 1;
    }

    void acquireBehindGate(ExecutionClient::Context& context) noexcept;
    bool tryAcquire(ExecutionClient::Context& context) noexcept;
    void resumeAfterWait(ExecutionClient::Context& context, std::int32_t lockCount) noexcept;
    [[noreturn]] void failOwner(impl::Owner found, impl::Owner expected, ExecutionClient::Context& context) noexcept;
    [[noreturn]] void failUnlock(ExecutionClient::Context& context) noexcept;
    [[noreturn]] void failState(const char* message, const char* condition) noexcept;

    // What every lock writes comes first, to share a cache line.

    /// Written under `m_systemMutex`. Lockers peek without it and look again once they have it.
    std::atomic<impl::Owner> m_pOwner{impl::NO_OWNER};
    std::int32_t m_LockCount = 0;  ///< the owner's depth; stays 1 while detached
    SystemMutex m_systemMutex;     ///< held by the owner's thread; free while detached
    SystemSemaphore m_gate{1};     ///< closed while detached
};

}  // namespace SynchronizationClient
