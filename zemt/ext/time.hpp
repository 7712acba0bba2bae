// Dates, points in time, durations and times of day as plain numbers: proleptic Gregorian calendar, day 0 is
// 1970-01-01, no time zones.
//
// Constructors throw `null_pointer` for a null text, `time_conversion_error` for a date in no known layout,
// `overflow_error` for a year outside 1970 to 9999, a month outside 1 to 12 or a day below 1, and
// `time_overflow_error` for a value beyond the type's range. Printing never throws: it returns null.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>

namespace zemtc {

/// Text layouts. Any other value prints as `time_format_european`.
enum time_formats : int {
    time_format_iso = 0,         ///< 2020-03-05 07:08:09
    time_format_american = 1,    ///< 03/05/2020-07.08.09
    time_format_european = 2,    ///< 05.03.2020-07.08.09
    time_format_iso_dotted = 3,  ///< 2020-03-05-07.08.09
    time_format_weekday = 4,     ///< Do05.03.2020-07.08.09h; durations always carry their sign
    time_format_compact = 5,     ///< 20200305-070809
};

namespace impl {

inline constexpr std::uint32_t seconds_per_day = 86400;
inline constexpr int time_fraction_bits = 24;

struct CalendarDay {
    std::uint16_t year;
    std::uint16_t month;
    std::uint16_t day;
    std::uint16_t day_of_year;  ///< From 1.
};

CalendarDay splitDay(std::uint32_t days) noexcept;

/// The reverse, with the rules and the `overflow_error` of `time_date`; the result may lie beyond that type's range.
std::uint32_t dayNumber(std::int64_t year, std::int64_t month, std::int64_t day);

constexpr std::uint16_t weekDay(std::uint32_t days) noexcept {
    return static_cast<std::uint16_t>((days + 3) % 7 + 1);
}
constexpr std::uint32_t weekSinceEpoch(std::uint32_t days) noexcept {
    return (days + 3) / 7;
}

/// Write a date (up to the year 9999) or a count of seconds with a terminator, and answer the terminator's address;
/// null when that doesn't fit into `length` bytes.
char* date2string(std::uint32_t days, char* buffer, std::size_t length, time_formats format) noexcept;
char* time2string(std::uint64_t seconds, char* buffer, std::size_t length, time_formats format) noexcept;

}  // namespace impl

/// Has nothing to do: the tables behind the time values are constants, usable during static initialisation.
inline void initializeTimeGlobalData() noexcept {}

/// A day from 1970-01-01 to 10000-01-01.
class time_date {
public:
    static constexpr std::uint32_t max_days = 2932897;

    constexpr time_date() noexcept = default;
    explicit time_date(std::uint32_t days);

    /// A year below 100 counts from 1900. Days beyond the end of the month run on into the following months.
    time_date(std::int32_t year, std::int32_t month, std::int32_t day);

    /// Reads 2020-03-15, 20200315, 15.03.2020 or 03/15/2020. Four digits alone, from 1970 on, are a day number.
    explicit time_date(const char* text);

    /// Days since 1970-01-01.
    constexpr std::uint32_t days() const noexcept { return days_; }

    std::uint16_t year() const noexcept { return impl::splitDay(days_).year; }
    std::uint16_t month() const noexcept { return impl::splitDay(days_).month; }
    std::uint16_t day() const noexcept { return impl::splitDay(days_).day; }
    void year_month_day(std::uint16_t& year, std::uint16_t& month, std::uint16_t& day) const noexcept;

    /// 1 for Monday to 7 for Sunday.
    constexpr std::uint16_t week_day() const noexcept { return impl::weekDay(days_); }
    /// 1 for January 1st.
    std::uint16_t day_of_year() const noexcept { return impl::splitDay(days_).day_of_year; }
    /// Week 0 begins on Monday, 1969-12-29.
    constexpr std::uint32_t week_since_epoch() const noexcept { return impl::weekSinceEpoch(days_); }

    constexpr auto operator<=>(const time_date&) const noexcept = default;

private:
    std::uint32_t days_ = 0;
};

/// A point in time from 1970 to 9999, in units of 2^-24 seconds.
class time_stamp {
public:
    /// 9999-12-31 23:59:59
    static constexpr std::uint64_t max_seconds = 253402300799;

    constexpr time_stamp() noexcept = default;

    /// From whole seconds since 1970-01-01 00:00:00.
    explicit time_stamp(std::uint64_t seconds);

    /// Reads 2020-03-15 12:34:56 (with any separators after the first), 20200315123456, 20200315-123456, or
    /// 15.03.2020 or 03/15/2020 with an optional time of day. Fractions of a second are not read.
    explicit time_stamp(const char* text);

    /// Reads a date as `time_date` does and a time as `time_day` does, though not limited to one day.
    time_stamp(const char* date, const char* time);

    static constexpr time_stamp from_ticks(std::uint64_t ticks) noexcept {
        time_stamp stamp;
        stamp.ticks_ = ticks;
        return stamp;
    }

    /// Later than every point in the calendar.
    static constexpr time_stamp infinite() noexcept { return from_ticks(0x3AFFFFFFFF000000); }

    time_stamp& add_micros(std::uint64_t count);

    constexpr std::uint64_t ticks() const noexcept { return ticks_; }
    /// Whole seconds since 1970-01-01 00:00:00.
    constexpr std::uint64_t seconds() const noexcept { return ticks_ >> impl::time_fraction_bits; }
    /// The fraction of the second, 0 to 999999.
    constexpr std::uint32_t micros() const noexcept {
        const std::uint64_t fraction = ticks_ - (seconds() << impl::time_fraction_bits);
        return static_cast<std::uint32_t>((fraction * 1000000) >> impl::time_fraction_bits);
    }
    constexpr std::uint32_t second_of_day() const noexcept {
        return static_cast<std::uint32_t>(seconds() % impl::seconds_per_day);
    }

    /// These three throw `time_overflow_error` for a value beyond the calendar.
    std::uint16_t month() const { return time_date(days_()).month(); }
    std::uint16_t day() const { return time_date(days_()).day(); }
    void year_month_day(std::uint16_t& year, std::uint16_t& month, std::uint16_t& day) const {
        time_date(days_()).year_month_day(year, month, day);
    }

    std::uint16_t year() const noexcept { return impl::splitDay(days_()).year; }
    constexpr std::uint16_t week_day() const noexcept { return impl::weekDay(days_()); }
    std::uint16_t day_of_year() const noexcept { return impl::splitDay(days_()).day_of_year; }
    constexpr std::uint32_t week_since_epoch() const noexcept { return impl::weekSinceEpoch(days_()); }

    /// Writes date, time and, unless they are 0, the microseconds. Answers `buffer`, or null when it is too small.
    const char* c_str(char* buffer, std::size_t length, time_formats format = time_format_iso) const noexcept;

    constexpr auto operator<=>(const time_stamp&) const noexcept = default;

private:
    constexpr std::uint32_t days_() const noexcept {
        return static_cast<std::uint32_t>(seconds() / impl::seconds_per_day);
    }

    std::uint64_t ticks_ = 0;
};

/// A signed duration in units of 2^-24 seconds.
class time_diff {
public:
    constexpr time_diff() noexcept = default;

    /// Reads an optional sign and a time as `time_day` does, of less than 2^38 seconds.
    explicit time_diff(const char* text);

    static constexpr time_diff from_ticks(std::int64_t ticks) noexcept {
        time_diff duration;
        duration.ticks_ = ticks;
        return duration;
    }

    static constexpr time_diff minimal() noexcept { return from_ticks(-(std::int64_t{1} << 62)); }

    constexpr std::int64_t ticks() const noexcept { return ticks_; }

    /// Writes sign, hours, minutes and whole seconds. Answers `buffer`, or null when it is too small.
    const char* c_str(char* buffer, std::size_t length, time_formats format = time_format_iso) const noexcept;

    constexpr auto operator<=>(const time_diff&) const noexcept = default;

private:
    std::int64_t ticks_ = 0;
};

/// A time of day from 00:00:00 to 24:00:00.
class time_day {
public:
    constexpr time_day() noexcept = default;

    /// Reads 12:34:56, 12:34, 123456, or two to four digits as a count of seconds.
    explicit time_day(const char* text);

    /// Seconds since midnight.
    constexpr std::int32_t seconds() const noexcept { return seconds_; }

    constexpr auto operator<=>(const time_day&) const noexcept = default;

private:
    std::int32_t seconds_ = 0;
};

}  // namespace zemtc
