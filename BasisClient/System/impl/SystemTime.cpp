#include "BasisClient/System/SystemTime.hpp"

#include <array>

#include "zemt/ext/time.hpp"
#include "zemt/ostream.hpp"

namespace SystemClient {
namespace {

std::int64_t secondsNow() {
    return static_cast<std::int64_t>(getSystemMicroTimeUTC() / 1'000'000);
}

zemtc::time_stamp toTimeStamp(std::uint64_t milliseconds) {
    return zemtc::time_stamp(milliseconds / 1000).add_micros(milliseconds % 1000 * 1000);
}

/// Makes the C library load the time zone when the library is loaded, not in the middle of the first trace line.
[[maybe_unused]] const std::int32_t timeZoneAtLoad = timeZoneDelta();

}  // namespace

std::uint64_t getSystemMilliTimeUTC() noexcept {
    return getSystemMicroTimeUTC() / 1000;
}

std::uint64_t getSystemMilliTimeLocal() {
    return DateTime::local(secondsNow()).toMilliseconds();
}

zemtc::time_stamp getSystemTimeUTC() {
    return toTimeStamp(getSystemMilliTimeUTC());
}

zemtc::time_stamp getSystemTimeLocal() {
    return toTimeStamp(getSystemMilliTimeLocal());
}

std::int32_t timeZoneDelta() {
    const std::int64_t now = secondsNow();
    const DateTime local = DateTime::local(now);
    const DateTime universal = DateTime::universal(now);
    int dayShift = 0;
    switch (local.weekday - universal.weekday) {
    case 0: break;
    case 1:
    case -6: dayShift = 1; break;
    case -1:
    case 6: dayShift = -1; break;
    default: return 0;
    }
    return ((local.hour + dayShift * 24 - universal.hour) * 60 + local.minute - universal.minute) * 60'000;
}

std::uint64_t DateTime::toMilliseconds() const {
    const std::uint64_t days = zemtc::time_date(year, month, day).days();
    return (((days * 24 + hour) * 60 + minute) * 60 + second) * 1000 + milliseconds;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const DateTime& time) {
    static constexpr std::array WEEKDAYS = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};

    const zemtc::ostream::stream_guard guard(stream, stream.exceptions());
    stream.fill('0');
    const auto write = [&stream](std::uint16_t value, int digits, char separator) {
        stream.width(digits);
        stream << value << separator;
    };
    write(time.day, 2, '.');
    write(time.month, 2, '.');
    write(time.year, 4, ' ');
    write(time.hour, 2, ':');
    write(time.minute, 2, ':');
    write(time.second, 2, ' ');
    write(time.milliseconds, 3, ' ');
    return stream << WEEKDAYS[time.weekday % WEEKDAYS.size()];
}

}  // namespace SystemClient
