#pragma once

#include <atomic>
#include <cstdint>

#include "BasisClient/Synchronization/Mutex.hpp"
#include "BasisClient/Synchronization/SystemCondVariable.hpp"

namespace SynchronizationClient {

/// A condition variable over a `Mutex`. Waiters must own the mutex, at any depth, and all the same one: they give it up
/// entirely and have it back at the same depth on return. They may wake without cause. Misuse ends the process.
class CondVariable {
public:
    using StatsSpec = impl::StatsSpec;

    explicit CondVariable(StatsSpec = {}) noexcept {}
    CondVariable(const char* /*name*/, zemtc::quenda_component) {}
    CondVariable(const CondVariable&) = delete;
    CondVariable& operator=(const CondVariable&) = delete;
    ~CondVariable();

    void wait(Mutex& mutex, ExecutionClient::Context& context) noexcept { timedWait(mutex, 0, context); }
    void wait(Mutex& mutex) noexcept { timedWait(mutex, 0); }

    /// Waits at most `timeout` microseconds of the monotonic clock (0: no limit). True means timed out.
    bool timedWait(Mutex& mutex, std::uint64_t timeout, ExecutionClient::Context& context) noexcept;
    bool timedWait(Mutex& mutex, std::uint64_t timeout) noexcept {
        return timedWait(mutex, timeout, ExecutionClient::Context::self());
    }

    /// Both cost nothing when nobody waits. Change the condition under the mutex, or a waiter can be missed.
    void signal() noexcept {
        if (hasWaiters()) {
            m_condition.signal();
        }
    }
    void broadcast() noexcept {
        if (hasWaiters()) {
            m_condition.broadcast();
        }
    }

private:
    bool hasWaiters() const noexcept { return m_pWaiterMutex.load(std::memory_order_relaxed) != nullptr; }

    std::uint64_t m_WaiterCount = 0;              ///< guarded by the waiters' mutex
    std::atomic<Mutex*> m_pWaiterMutex{nullptr};  ///< that mutex; null when nobody waits
    SystemCondVariable m_condition;
};

}  // namespace SynchronizationClient
