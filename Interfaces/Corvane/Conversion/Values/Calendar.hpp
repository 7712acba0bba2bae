// The server's calendar, and how its seven date and time types encode a value. The calendar is Julian up to 1582-10-04,
// and Gregorian from the next day on, which is 1582-10-15.
#pragma once

#include <cstdint>

#include "include/Corvane.h"

namespace Corvane::Conversion {

struct CalendarDate {
    std::int64_t year;
    int month;
    int day;
};

inline constexpr int LAST_YEAR = 9999;
inline constexpr std::uint32_t LARGEST_FRACTION = 999'999'999;

// ---- What is valid

/// The Gregorian rule, by which dates are checked whatever their year.
constexpr bool isLeapYear(int year) noexcept {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

/// `month` is from 1 to 12.
constexpr int daysInMonth(int year, int month) noexcept {
    constexpr int DAYS[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return month == 2 && isLeapYear(year) ? 29 : DAYS[month - 1];
}

constexpr bool isDayOfYear(int year, int month, int day) noexcept {
    return month >= 1 && month <= 12 && day >= 1 && day <= daysInMonth(year, month);
}

/// A day that a column can hold.
constexpr bool isValidDay(int year, int month, int day) noexcept {
    return year >= 1 && year <= LAST_YEAR && isDayOfYear(year, month, day);
}

/// From 00:00:00 to 23:59:59.
constexpr bool isWithinDay(int hour, int minute, int second) noexcept {
    return hour <= 23 && minute <= 59 && second <= 59;
}

/// A time that a column can hold: also 24:00:00.
constexpr bool isValidClock(int hour, int minute, int second) noexcept {
    return isWithinDay(hour, minute, second) || (hour == 24 && minute == 0 && second == 0);
}

constexpr bool isLeapSecond(int hour, int minute, int second) noexcept {
    return hour == 23 && minute == 59 && second == 60;
}

/// What `parse_time` accepts: also 23:59:60 and 24:00:00.
constexpr bool time_valid(const tagSQL_TIME_STRUCT& time) noexcept {
    return isValidClock(time.hour, time.minute, time.second) || isLeapSecond(time.hour, time.minute, time.second);
}

/// What `parse_timestamp` accepts: also the year 0 and 23:59:60, but not 24:00:00.
constexpr bool timestamp_valid(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return stamp.year >= 0 && isDayOfYear(stamp.year, stamp.month, stamp.day) &&
           (isWithinDay(stamp.hour, stamp.minute, stamp.second) ||
            isLeapSecond(stamp.hour, stamp.minute, stamp.second));
}

constexpr bool hasZeroDate(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return stamp.year == 0 && stamp.month == 0 && stamp.day == 0;
}

constexpr bool isZeroTimestamp(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return hasZeroDate(stamp) && stamp.hour == 0 && stamp.minute == 0 && stamp.second == 0 && stamp.fraction == 0;
}

// ---- Counting days

inline constexpr std::int64_t FIRST_JULIAN_DAY = 1721424;

/// Returns how many days a valid date lies after 0001-01-01. The ten days that October 1582 lacks count as the ten
/// that follow them.
constexpr std::int64_t dayIndexOf(int year, int month, int day) noexcept {
    // A year begins in March, so that a leap day ends it.
    const int years = month <= 2 ? year - 1 : year;
    const int months = month <= 2 ? month + 13 : month + 1;
    const bool isGregorian = day + 31 * (month + 12 * year) >= 15 + 31 * (10 + 12 * 1582);
    const int skippedLeapDays = isGregorian ? years / 100 - years / 400 - 2 : 0;
    return 1461 * years / 4 + 306 * months / 10 + day + 1720995 - skippedLeapDays - FIRST_JULIAN_DAY;
}

/// Returns the date that lies `dayIndex` days, less than 2^29, after 0001-01-01.
constexpr CalendarDate convertDate(std::uint32_t dayIndex) noexcept {
    constexpr std::uint32_t FIRST_GREGORIAN_DAY = 2299161;
    const auto julianDay = static_cast<std::uint32_t>(dayIndex + FIRST_JULIAN_DAY);
    const std::uint32_t skippedLeapDays =
        julianDay >= FIRST_GREGORIAN_DAY ? (4 * julianDay + 274277) / 146097 * 3 / 4 - 38 : 0;

    // In quarter days since a first of March, so that a leap day ends its year.
    const std::uint32_t quarters = 4 * (julianDay + 1401 + skippedLeapDays) + 3;
    const std::uint32_t fifths = quarters % 1461 / 4 * 5 + 2;
    const auto monthFromMarch = static_cast<int>(fifths / 153);
    const bool isNextYear = monthFromMarch >= 10;
    return {quarters / 1461 - (isNextYear ? 4715 : 4716), monthFromMarch + (isNextYear ? -9 : 3),
            static_cast<int>(fifths % 153 / 5 + 1)};
}

// ---- The wire values, as little-endian numbers. Each takes the fields of its type, which must be valid. A value
// without a date or a time is 0 in all seven.

constexpr std::uint64_t encodeDaydate(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return static_cast<std::uint64_t>(dayIndexOf(stamp.year, stamp.month, stamp.day)) + 1;
}

constexpr std::uint64_t encodeSecondtime(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return stamp.hour * 3600U + stamp.minute * 60U + stamp.second + 1U;
}

constexpr std::uint64_t encodeSeconddate(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return (encodeDaydate(stamp) - 1) * 86400 + encodeSecondtime(stamp);
}

constexpr std::uint64_t encodeLongdate(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return (encodeSeconddate(stamp) - 1) * 10'000'000 + stamp.fraction / 100 + 1;
}

/// The year with its top bit set for "not NULL", the month from 0, the day.
constexpr std::uint64_t encodeDate(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return static_cast<std::uint16_t>(stamp.year) | 0x8000U | (stamp.month - 1U) << 16U |
           std::uint32_t{stamp.day} << 24U;
}

/// The hour with its top bit set for "not NULL", the minute, the milliseconds of the minute.
constexpr std::uint64_t encodeTime(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    return stamp.hour | 0x80U | std::uint32_t{stamp.minute} << 8U | stamp.second * 1000U << 16U;
}

constexpr std::uint64_t encodeTimestamp(const tagSQL_TIMESTAMP_STRUCT& stamp) noexcept {
    const std::uint64_t milliseconds = stamp.fraction / 1'000'000;
    return encodeDate(stamp) | (encodeTime(stamp) + (milliseconds << 16U)) << 32U;
}

}  // namespace Corvane::Conversion
