#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>

#include "BasisClient/Synchronization/Countdown.hpp"
#include "Communication/StopWatch.hpp"

namespace Network {

/// The time-out of one send or receive, which all its waits share. The clock is the monotonic one.
class Deadline {
public:
    /// In milliseconds from now; 0 and `support::NO_TIMEOUT` are no limit.
    explicit Deadline(std::uint32_t timeout) noexcept
        : m_countdown(timeout == support::NO_TIMEOUT ? 0 : std::uint64_t{timeout} * 1000) {}

    /// Returns a deadline that allows no waiting.
    static Deadline passed() noexcept {
        Deadline deadline(0);
        deadline.m_isPassed = true;
        return deadline;
    }

    /// Returns the deadline at which the watch runs out.
    static Deadline of(const support::StopWatch& watch) noexcept {
        const std::uint32_t left = watch.remaining();
        return left != 0 ? Deadline(left) : passed();
    }

    /// Returns the microseconds that are left (0: no limit), or nothing when the time has run out.
    std::optional<std::uint64_t> remaining() const noexcept {
        return m_isPassed ? std::nullopt : m_countdown.remaining();
    }

    bool hasPassed() const noexcept { return !remaining(); }

    /// Returns the time-out for the next poll: milliseconds, or -1 for no limit.
    int nextWait() const noexcept {
        const std::optional<std::uint64_t> microseconds = remaining();
        if (!microseconds) {
            return 0;
        }
        const std::uint64_t wait =
            std::min<std::uint64_t>((*microseconds + 999) / 1000, std::numeric_limits<int>::max());
        return wait != 0 ? static_cast<int>(wait) : -1;
    }

private:
    SynchronizationClient::Countdown m_countdown;
    bool m_isPassed = false;
};

}  // namespace Network
