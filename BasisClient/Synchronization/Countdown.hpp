#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace SynchronizationClient {

/// One time-out spread over several waits, measured on the monotonic clock.
/// Here a remaining time of 0 means "no limit"; for `support::StopWatch` it means "used up".
class Countdown {
public:
    /// `timeout` is in microseconds; 0 never runs out.
    explicit Countdown(std::uint64_t timeout) noexcept
        : m_timeout(timeout), m_start(timeout != 0 ? Clock::now() : Clock::time_point()) {}

    /// The time-out for the next wait (0: no limit), or nothing when the time has run out.
    std::optional<std::uint64_t> remaining() const noexcept {
        if (m_timeout == 0) {
            return 0;
        }
        const auto elapsed = static_cast<std::uint64_t>((Clock::now() - m_start) / std::chrono::microseconds(1));
        return elapsed < m_timeout ? std::optional(m_timeout - elapsed) : std::nullopt;
    }

private:
    using Clock = std::chrono::steady_clock;

    std::uint64_t m_timeout;
    Clock::time_point m_start;
};

}  // namespace SynchronizationClient
