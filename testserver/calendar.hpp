// Dates and times, and their texts. The calendar is the Julian one before 1582-10-15.
#pragma once

#include <optional>

#include "testserver/bytes.hpp"

namespace testserver {

/// A time of day is counted in ticks of 100 ns. 24:00:00 is one.
inline constexpr std::int64_t kTicksPerSecond = 10'000'000;
inline constexpr std::int64_t kTicksPerMinute = 60 * kTicksPerSecond;
inline constexpr std::int64_t kTicksPerHour = 60 * kTicksPerMinute;
inline constexpr std::int64_t kTicksPerDay = 24 * kTicksPerHour;

struct Date {
    int year = 1;
    int month = 1;
    int day = 1;

    /// The days are counted from 0 for 0001-01-01.
    static Date ofDayNumber(int number);
    int dayNumber() const;

    /// The ten days that the change of calendars has left out are valid, and count as the ten behind them.
    bool isValid() const;

    bool operator==(const Date&) const = default;
};

/// Has a date, a time or both.
struct Moment {
    std::optional<Date> date;
    std::optional<std::int64_t> ticks;

    /// Reads "2024-02-29", "13:45:30.1234567" or both with a blank between them. Returns nothing for any other text.
    static std::optional<Moment> parse(std::string_view text);

    /// That form, without trailing zeros or a bare point.
    void write(std::string& text) const;
};

}  // namespace testserver
