// The calendar, and the time values as text.
#include "zemt/ext/time.hpp"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "zemt/throw.hpp"

namespace zemtc {
namespace {

constexpr const char* sourceFile = "zemt/ext/time";
constexpr std::uint64_t microsPerSecond = 1000000;

// The calendar is counted in years that begin on March 1st, so that a leap day is the last day of its year.
constexpr std::uint32_t daysFromYearZeroToEpoch = 719468;
constexpr std::uint32_t daysPer400Years = 146097;
constexpr std::uint32_t daysPerCentury = 36524;
constexpr std::uint32_t daysPer4Years = 1461;
constexpr std::uint32_t daysPerYear = 365;
constexpr std::uint16_t firstDayOfMonth[12] = {0, 31, 61, 92, 122, 153, 184, 214, 245, 275, 306, 337};

/// Writes into a buffer as long as there is room, and keeps one byte for the terminator.
class TextWriter {
public:
    TextWriter(char* buffer, std::size_t length) noexcept : next_(buffer), room_(length), cut_(length == 0) {}

    void put(char c) noexcept {
        if (room_ > 1) {
            *next_++ = c;
            --room_;
        } else {
            cut_ = true;
        }
    }

    void put(std::string_view text) noexcept {
        for (const char c : text) {
            put(c);
        }
    }

    /// With leading zeros up to `width` digits.
    void putNumber(std::uint64_t value, std::size_t width) noexcept {
        char digits[20];
        const std::string_view text(digits, std::to_chars(std::begin(digits), std::end(digits), value).ptr);
        for (; width > text.size(); --width) {
            put('0');
        }
        put(text);
    }

    void fail() noexcept { cut_ = true; }

    /// Terminates what was written; returns the terminator's address, or null when something is missing.
    char* finish() noexcept {
        if (room_ != 0) {
            *next_ = '\0';
        }
        return cut_ ? nullptr : next_;
    }

private:
    char* next_;
    std::size_t room_;
    bool cut_;
};

void putDate(TextWriter& out, std::uint32_t days, time_formats format) noexcept {
    static constexpr std::string_view weekDays[7] = {"Mo", "Di", "Mi", "Do", "Fr", "Sa", "So"};
    if (days >= time_date::max_days) {
        out.fail();  // no layout has a year of five digits
        return;
    }
    const impl::CalendarDay date = impl::splitDay(days);
    const auto putField = [&out](unsigned value, std::size_t width, std::string_view separator) {
        out.putNumber(value, width);
        out.put(separator);
    };
    if (format == time_format_iso || format == time_format_iso_dotted || format == time_format_compact) {
        const std::string_view separator = format == time_format_compact ? "" : "-";
        putField(date.year, 4, separator);
        putField(date.month, 2, separator);
        out.putNumber(date.day, 2);
        return;
    }
    if (format == time_format_american) {
        putField(date.month, 2, "/");
        putField(date.day, 2, "/");
    } else {
        out.put(format == time_format_weekday ? weekDays[impl::weekDay(days) - 1] : "");
        putField(date.day, 2, ".");
        putField(date.month, 2, ".");
    }
    out.putNumber(date.year, 4);
}

void putTime(TextWriter& out, std::uint64_t seconds, time_formats format) noexcept {
    const std::string_view separator = format == time_format_iso ? ":" : format == time_format_compact ? "" : ".";
    out.putNumber(seconds / 3600, 2);
    out.put(separator);
    out.putNumber(seconds / 60 % 60, 2);
    out.put(separator);
    out.putNumber(seconds % 60, 2);
    if (format == time_format_weekday) {
        out.put('h');
    }
}

/// The day number of the first day of a month from 1970 on.
std::uint32_t firstOfMonth(std::uint32_t year, std::uint32_t month) noexcept {
    const std::uint32_t years = month <= 2 ? year - 1 : year;
    return years * daysPerYear + years / 4 - years / 100 + years / 400 + firstDayOfMonth[(month + 9) % 12] -
           daysFromYearZeroToEpoch;
}

}  // namespace

impl::CalendarDay impl::splitDay(std::uint32_t days) noexcept {
    std::uint32_t rest = days + daysFromYearZeroToEpoch;
    // The last century of a cycle and the last year of four are one day longer, hence the limit.
    const auto takeWhole = [&rest](std::uint32_t period, std::uint32_t limit) {
        const std::uint32_t count = std::min(rest / period, limit);
        rest -= count * period;
        return count;
    };
    std::uint32_t year = 400 * takeWhole(daysPer400Years, UINT32_MAX);
    year += 100 * takeWhole(daysPerCentury, 3);
    year += 4 * takeWhole(daysPer4Years, UINT32_MAX);
    year += takeWhole(daysPerYear, 3);

    const std::uint32_t monthsSinceMarch = (5 * rest + 2) / 153;  // five months always have 153 days
    const std::uint32_t month = (monthsSinceMarch + 2) % 12 + 1;
    year += month <= 2 ? 1 : 0;
    return {static_cast<std::uint16_t>(year), static_cast<std::uint16_t>(month),
            static_cast<std::uint16_t>(rest - firstDayOfMonth[monthsSinceMarch] + 1),
            static_cast<std::uint16_t>(days - firstOfMonth(year, 1) + 1)};
}

std::uint32_t impl::dayNumber(std::int64_t year, std::int64_t month, std::int64_t day) {
    if (year < 100) {
        year += 1900;
    }
    if (year < 1970 || year > 9999 || month < 1 || month > 12 || day < 1 || day > UINT16_MAX) {
        throwOverflow(sourceFile, __LINE__);
    }
    return firstOfMonth(static_cast<std::uint32_t>(year), static_cast<std::uint32_t>(month)) +
           static_cast<std::uint32_t>(day - 1);
}

char* impl::date2string(std::uint32_t days, char* buffer, std::size_t length, time_formats format) noexcept {
    TextWriter out(buffer, length);
    putDate(out, days, format);
    return out.finish();
}

char* impl::time2string(std::uint64_t seconds, char* buffer, std::size_t length, time_formats format) noexcept {
    TextWriter out(buffer, length);
    putTime(out, seconds, format);
    return out.finish();
}

time_date::time_date(std::uint32_t days) : days_(days) {
    if (days_ > max_days) {
        impl::timeOverflowError(sourceFile, __LINE__, "time_date::time_date(uint32_t scn)", days_);
    }
}

time_date::time_date(std::int32_t year, std::int32_t month, std::int32_t day)
    : days_(impl::dayNumber(year, month, day)) {
    if (days_ > max_days) {
        impl::timeOverflowError(sourceFile, __LINE__, "time_date::time_date(int32_t, int32_t, int32_t)", days_);
    }
}

void time_date::year_month_day(std::uint16_t& year, std::uint16_t& month, std::uint16_t& day) const noexcept {
    const impl::CalendarDay date = impl::splitDay(days_);
    year = date.year;
    month = date.month;
    day = date.day;
}

time_stamp::time_stamp(std::uint64_t seconds) : ticks_(seconds << impl::time_fraction_bits) {
    if (seconds > max_seconds) {
        impl::timeOverflowError(sourceFile, __LINE__, "time_stamp::time_stamp(uint64_t)!",
                                static_cast<std::int64_t>(seconds));
    }
}

time_stamp& time_stamp::add_micros(std::uint64_t count) {
    const std::uint64_t fraction = micros() + count % microsPerSecond;
    const std::uint64_t whole = seconds() + count / microsPerSecond + fraction / microsPerSecond;
    if (whole > max_seconds) {
        impl::timeOverflowError(sourceFile, __LINE__, "time_stamp::add_micros(uint64_t mcs)",
                                static_cast<std::int64_t>(count));
    }
    // Rounded up, because reading the microseconds back rounds down.
    ticks_ = (whole << impl::time_fraction_bits) +
             (((fraction % microsPerSecond) << impl::time_fraction_bits) + microsPerSecond - 1) / microsPerSecond;
    return *this;
}

const char* time_stamp::c_str(char* buffer, std::size_t length, time_formats format) const noexcept {
    TextWriter out(buffer, length);
    if (*this == infinite()) {
        out.put("infinite-time");
    } else {
        putDate(out, days_(), format);
        out.put(format == time_format_iso ? ' ' : '-');
        putTime(out, second_of_day(), format);
        if (micros() != 0) {
            out.put('.');
            out.putNumber(micros(), 6);
        }
    }
    return out.finish() != nullptr ? buffer : nullptr;
}

const char* time_diff::c_str(char* buffer, std::size_t length, time_formats format) const noexcept {
    TextWriter out(buffer, length);
    if (*this == minimal()) {
        out.put("duration_min");
    } else {
        auto magnitude = static_cast<std::uint64_t>(ticks_);
        if (ticks_ < 0) {
            out.put('-');
            magnitude = 0 - magnitude;
        } else if (format == time_format_weekday) {
            out.put('+');
        }
        putTime(out, magnitude >> impl::time_fraction_bits, format);
    }
    return out.finish() != nullptr ? buffer : nullptr;
}

}  // namespace zemtc
