// The wall clock and the local time zone. Usable from any thread.
#pragma once

#include <cstdint>

#include "zemt/iosfwd.hpp"

namespace zemtc {
class time_stamp;
}

namespace SystemClient {

/// Milliseconds since 1970-01-01 UTC.
std::uint64_t getSystemMilliTimeUTC() noexcept;

/// The local time in milliseconds, counted as if it were UTC. Always whole seconds.
std::uint64_t getSystemMilliTimeLocal();

/// The same two as time stamps.
zemtc::time_stamp getSystemTimeUTC();
zemtc::time_stamp getSystemTimeLocal();

/// Local time minus UTC in milliseconds, as of now.
std::int32_t timeZoneDelta();

/// A broken-down date and time.
struct DateTime {
    std::uint16_t year = 0;
    std::uint16_t month = 0;    ///< 1 to 12.
    std::uint16_t weekday = 0;  ///< 0 is Sunday.
    std::uint16_t day = 0;
    std::uint16_t hour = 0;
    std::uint16_t minute = 0;
    std::uint16_t second = 0;
    std::uint16_t milliseconds = 0;

    /// The local time now, in whole seconds.
    static void getLocalDateTime(DateTime& result) noexcept;

    /// The local or universal time at `seconds` since the epoch; all zero when the system cannot represent it.
    static DateTime local(std::int64_t seconds) noexcept;
    static DateTime universal(std::int64_t seconds) noexcept;

    /// Milliseconds since 1970-01-01 00:00 on the same clock. Throws the time-overflow error for an earlier date.
    std::uint64_t toMilliseconds() const;
};

/// Writes the form "31.01.2024 12:34:56 007 Wed".
zemtc::ostream& operator<<(zemtc::ostream& stream, const DateTime& time);

/// Microseconds since 1970-01-01 UTC.
std::uint64_t getSystemMicroTimeUTC() noexcept;

/// Local time minus UTC in seconds, as it was or will be at `seconds` since the epoch.
std::int32_t timeZoneOffsetAt(std::int64_t seconds) noexcept;

}  // namespace SystemClient
