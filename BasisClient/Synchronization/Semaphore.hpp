#pragma once

// The named semaphores. Time-outs are microseconds, 0 means no limit, and a timed wait returns true when it timed out.

#include <cstdint>

#include "BasisClient/Synchronization/StatsSpec.hpp"
#include "BasisClient/Synchronization/SystemEvent.hpp"
#include "BasisClient/Synchronization/SystemSemaphore.hpp"

namespace SynchronizationClient {

/// Counts several units at once. Waiters collect their units one by one, so two that each want several can starve
/// each other.
class Semaphore {
public:
    using StatsSpec = impl::StatsSpec;

    explicit Semaphore(StatsSpec = {}, std::uint64_t initialCount = 0) noexcept : m_units(initialCount) {}
    Semaphore(const char* /*name*/, zemtc::quenda_component, std::uint64_t initialCount = 0) noexcept
        : m_units(initialCount) {}

    /// `count` must not be 0.
    void signal(unsigned count = 1) noexcept;

    void wait(std::uint64_t count = 1) noexcept { timedWait(count, 0); }

    /// Takes `count` units or none. Mind the order: `SystemTimedSemaphore::timedWait` takes the time-out first.
    bool timedWait(std::uint64_t count, std::uint64_t timeout) noexcept {
        return !m_units.tryWait(count) && m_units.timedWait(timeout, count);
    }

    /// Takes one unit if there is one.
    bool tryWait() noexcept { return m_units.tryWait(); }

private:
    SystemTimedSemaphore m_units;
};

/// A gate. Passing leaves it open, except in the operations named "reset", which close it behind the caller.
class BinarySemaphore {
public:
    using StatsSpec = impl::StatsSpec;

    explicit BinarySemaphore(StatsSpec = {}, bool isOpen = false) noexcept : m_isOpen(false, isOpen) {}
    BinarySemaphore(const char* /*name*/, zemtc::quenda_component, bool isOpen = false) : m_isOpen(false, isOpen) {}

    void open() noexcept { m_isOpen.set(); }
    void close() noexcept { m_isOpen.reset(); }

    void wait() noexcept { timedWait(0); }
    bool timedWait(std::uint64_t timeout) noexcept { return !tryWait() && m_isOpen.timedWait(timeout); }

    void waitReset() noexcept { timedWaitReset(0); }
    bool timedWaitReset(std::uint64_t timeout) noexcept { return !tryWaitReset() && m_isOpen.timedWaitReset(timeout); }

    /// Both return true when the caller passed.
    bool tryWait() noexcept { return m_isOpen.isSet(); }
    bool tryWaitReset() noexcept { return !m_isOpen.timedWaitReset(1); }

private:
    SystemEvent m_isOpen;
};

}  // namespace SynchronizationClient
