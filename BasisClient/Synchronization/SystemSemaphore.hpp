#pragma once

// Counting semaphores of the operating system. Any thread may use them; waits go on after a signal handler has run;
// a failure of the system ends the process.

#include <cstdint>

#include "BasisClient/Synchronization/impl/NativeObjects.hpp"

namespace SynchronizationClient {
namespace impl {

/// What both semaphores can do.
class SemaphoreBase {
public:
    SemaphoreBase(const SemaphoreBase&) = delete;
    SemaphoreBase& operator=(const SemaphoreBase&) = delete;

    void wait() noexcept;

    /// Takes a unit if there is one.
    bool tryWait() noexcept;

    /// Takes `count` units or none.
    bool tryWait(std::uint64_t count) noexcept;

    void signal() noexcept;

protected:
    explicit SemaphoreBase(std::uint64_t initialCount) noexcept;
    ~SemaphoreBase() = default;

    /// Returns 0 or the system's error number.
    int destroyNative() noexcept;
    void signal(std::uint64_t count) noexcept;

    NativeSemaphore m_native{};
};

}  // namespace impl

class SystemSemaphore : public impl::SemaphoreBase {
public:
    explicit SystemSemaphore(std::uint64_t initialCount = 0) noexcept : SemaphoreBase(initialCount) {}
    ~SystemSemaphore() { destroyNative(); }
};

/// Adds waits with a time-out in microseconds (0: no limit). They return true when they timed out.
class SystemTimedSemaphore : public impl::SemaphoreBase {
public:
    explicit SystemTimedSemaphore(std::uint64_t initialCount = 0) noexcept : SemaphoreBase(initialCount) {}
    ~SystemTimedSemaphore();

    void signal(std::uint64_t count = 1) noexcept { SemaphoreBase::signal(count); }

    bool timedWait(std::uint64_t timeout) noexcept { return timedWait(timeout, 1); }

    /// Takes `count` units one by one, and gives them back when the time runs out.
    /// Mind the order: `Semaphore::timedWait` takes the count first.
    bool timedWait(std::uint64_t timeout, std::uint64_t count) noexcept;

    /// True when no unit is available.
    bool isInUse() noexcept;
};

}  // namespace SynchronizationClient
