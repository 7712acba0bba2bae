#pragma once

#include <algorithm>
#include <cstdint>

#include "BasisClient/System/SystemTime.hpp"

namespace support {

/// The time-out, in milliseconds, that stands for no limit.
inline constexpr std::uint32_t NO_TIMEOUT = 0xFFFFFFFF;

/// A time limit that several steps share, in milliseconds on the wall clock.
/// Here a remaining time of 0 means "used up"; for `SynchronizationClient::Countdown` it means "no limit".
struct StopWatch {
    /// Starts now; a limit of 0 is none.
    explicit StopWatch(std::uint64_t limitMilliseconds = 0) noexcept
        : StopWatch(SystemClient::getSystemMilliTimeUTC(), limitMilliseconds) {}
    StopWatch(std::uint64_t startMilliseconds, std::uint64_t limitMilliseconds) noexcept
        : start(startMilliseconds), limit(limitMilliseconds) {}

    /// Starts now. Both `NO_TIMEOUT` and 0 give no limit: where 0 means "used up", test for it first.
    static StopWatch forTimeout(std::uint32_t timeout) noexcept {
        return StopWatch(timeout == NO_TIMEOUT ? 0 : timeout);
    }

    bool hasLimit() const noexcept { return limit != 0; }

    /// 0 when the clock has been set back beyond the start.
    std::uint64_t elapsed() const noexcept {
        const std::uint64_t now = SystemClient::getSystemMilliTimeUTC();
        return now > start ? now - start : 0;
    }

    /// `NO_TIMEOUT` exactly when there is no limit. 0 means used up, which a transport would read as no limit.
    std::uint32_t remaining() const noexcept {
        if (!hasLimit()) {
            return NO_TIMEOUT;
        }
        const std::uint64_t left = limit - std::min(elapsed(), limit);
        return static_cast<std::uint32_t>(std::min<std::uint64_t>(left, NO_TIMEOUT - 1));
    }

    /// Whether the limit lies in the past. In its very last millisecond nothing remains, but it has not expired yet.
    bool expired() const noexcept { return hasLimit() && elapsed() > limit; }

    std::uint64_t start;  ///< Since 1970-01-01 UTC.
    std::uint64_t limit;  ///< 0 for none.
};

}  // namespace support
