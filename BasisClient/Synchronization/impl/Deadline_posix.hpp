#pragma once

#include <cstdint>
#include <ctime>

namespace SynchronizationClient::impl {

/// Can't overflow: the largest time-out is about 2^44 seconds.
constexpr timespec addMicroseconds(timespec time, std::uint64_t microseconds) noexcept {
    static_assert(sizeof time.tv_sec == 8);
    time.tv_sec += static_cast<std::time_t>(microseconds / 1'000'000);
    time.tv_nsec += static_cast<long>(microseconds % 1'000'000) * 1000;
    if (time.tv_nsec >= 1'000'000'000) {
        time.tv_nsec -= 1'000'000'000;
        ++time.tv_sec;
    }
    return time;
}

/// The time on `clock` that lies `timeout` microseconds ahead.
inline timespec deadlineAfter(std::uint64_t timeout, clockid_t clock) noexcept {
    timespec now{};
    if (::clock_gettime(clock, &now) != 0) {
        now = {std::time(nullptr), 0};
    }
    return addMicroseconds(now, timeout);
}

}  // namespace SynchronizationClient::impl
