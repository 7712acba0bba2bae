// The time values from text.
#include <algorithm>
#include <cstring>

#include "zemt/ext/ascii.hpp"
#include "zemt/ext/time.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

constexpr const char* sourceFile = "zemt/ext/time";
constexpr std::int64_t firstYear = 1970;

/// Reads the fields of a zero-terminated text and never steps over its end. A missing field is 0.
class TimeParser {
public:
    explicit TimeParser(const char* text) : next_(text) {
        if (text == nullptr) {
            throwNullPointer(sourceFile, __LINE__);
        }
    }

    /// A day number.
    std::int64_t readDate() {
        const std::int64_t first = readSigned(4);
        if (first < firstYear) {
            return readRestOfLocalDate(first, "str2date: unknown format for a date");
        }
        if (*next_ == '-') {
            return readRestOfIsoDate(first);
        }
        return runLength() == 4 ? readRestOfCompactDate(first) : first;
    }

    /// Seconds, with an optional sign for all of them.
    std::int64_t readTime() noexcept {
        const int sign = readSign();
        return sign * readUnsignedTime();
    }

    /// Seconds since 1970.
    std::int64_t readDateTime() {
        constexpr const char* unknownFormat = "str2datetime: unknown format for a date";
        const std::int64_t first = readSigned(4);
        if (first < firstYear) {
            const std::int64_t days = readRestOfLocalDate(first, unknownFormat);
            skip(1);
            return days * impl::seconds_per_day + readTime();
        }
        if (*next_ == '-') {
            const std::int64_t days = readRestOfIsoDate(first);
            std::int64_t seconds = 0;
            for (int field = 0; field < 3; ++field) {
                seconds = seconds * 60 + readAfterSeparator();
            }
            return days * impl::seconds_per_day + seconds;
        }
        const std::size_t run = runLength();
        if (run != 10 && run != 11) {
            throwUnknownFormat(unknownFormat);
        }
        const std::int64_t days = readRestOfCompactDate(first);
        skip(run - 10);
        return days * impl::seconds_per_day + readCompactTime();
    }

private:
    std::int64_t readRestOfIsoDate(std::int64_t year) {
        const std::int64_t month = readAfterSeparator();
        return impl::dayNumber(year, month, readAfterSeparator());
    }

    std::int64_t readRestOfCompactDate(std::int64_t year) {
        const std::int64_t month = readCompactField();
        return impl::dayNumber(year, month, readCompactField());
    }

    /// day.month.year or month/day/year
    std::int64_t readRestOfLocalDate(std::int64_t first, const char* unknownFormat) {
        const char separator = *next_;
        if (separator != '.' && separator != '/') {
            throwUnknownFormat(unknownFormat);
        }
        const std::int64_t middle = readAfterSeparator();
        skip(1);
        const std::int64_t year = readSigned(4);
        return separator == '.' ? impl::dayNumber(year, middle, first) : impl::dayNumber(year, first, middle);
    }

    std::int64_t readUnsignedTime() noexcept {
        const std::size_t run = runLength();
        if (run < 2) {
            return 0;
        }
        if (run == 6) {
            return readCompactTime();
        }
        const std::int64_t first = readDigits(SIZE_MAX);
        if (run <= 4) {
            return first;
        }
        skip(1);
        const std::int64_t minutes = readSigned(2);
        skip(1);
        return first * 3600 + minutes * 60 + (run > 7 ? readSigned(2) : 0);
    }

    std::int64_t readCompactTime() noexcept {
        std::int64_t seconds = 0;
        for (int field = 0; field < 3; ++field) {
            seconds = seconds * 60 + readCompactField();
        }
        return seconds;
    }

    /// Takes two characters, also when only the first is a digit.
    std::int64_t readCompactField() noexcept {
        const std::int64_t value = TimeParser(*this).readSigned(2);
        skip(2);
        return value;
    }

    std::int64_t readAfterSeparator() noexcept {
        skip(1);
        return readDigits(SIZE_MAX);
    }

    /// At most `width` characters, a sign included.
    std::int64_t readSigned(std::size_t width) noexcept {
        const char* const start = next_;
        const int sign = readSign();
        return sign * readDigits(width - static_cast<std::size_t>(next_ - start));
    }

    int readSign() noexcept {
        if (*next_ != '+' && *next_ != '-') {
            return 1;
        }
        return *next_++ == '-' ? -1 : 1;
    }

    std::int64_t readDigits(std::size_t limit) noexcept {
        // Beyond every range, and still within 64 bits when it counts hours.
        constexpr std::int64_t saturation = 1'000'000'000'000'000;
        std::int64_t value = 0;
        for (; limit != 0 && ascii::isDigit(*next_); --limit) {
            value = std::min(value * 10 + (*next_++ - '0'), saturation);
        }
        return value;
    }

    void skip(std::size_t count) noexcept {
        for (; count != 0 && *next_ != '\0'; --count) {
            ++next_;
        }
    }

    /// How many of the characters ahead can belong to a date or time.
    std::size_t runLength() const noexcept { return std::strspn(next_, "-./0123456789:"); }

    [[noreturn]] void throwUnknownFormat(const char* message) const {
        tThrow(time_conversion_error(sourceFile, __LINE__, message, static_cast<unsigned char>(*next_)));
    }

    const char* next_;
};

std::int64_t within(std::int64_t value, std::int64_t least, std::int64_t most, const char* constructor) {
    if (value < least || value > most) {
        impl::timeOverflowError(sourceFile, __LINE__, constructor, value);
    }
    return value;
}

std::uint64_t stampTicks(std::int64_t seconds, const char* constructor) {
    return static_cast<std::uint64_t>(within(seconds, 0, time_stamp::max_seconds, constructor))
           << impl::time_fraction_bits;
}

}  // namespace

time_date::time_date(const char* text)
    : days_(static_cast<std::uint32_t>(
          within(TimeParser(text).readDate(), 0, max_days, "time_date::time_date(const char*)"))) {}

time_stamp::time_stamp(const char* text)
    : ticks_(stampTicks(TimeParser(text).readDateTime(), "time_stamp::time_stamp(const char*)")) {}

time_stamp::time_stamp(const char* date, const char* time) {
    const std::int64_t days = TimeParser(date).readDate();
    ticks_ = stampTicks(days * impl::seconds_per_day + TimeParser(time).readTime(),
                        "time_stamp::time_stamp(const char*, const char*)");
}

time_diff::time_diff(const char* text) {
    constexpr std::int64_t limit = std::int64_t{1} << 38;
    ticks_ = within(TimeParser(text).readTime(), -limit, limit - 1, "time_diff::time_diff( const char*)")
             << impl::time_fraction_bits;
}

time_day::time_day(const char* text)
    : seconds_(static_cast<std::int32_t>(
          within(TimeParser(text).readTime(), 0, impl::seconds_per_day, "time_day::time_day(const char*)"))) {}

}  // namespace zemtc
