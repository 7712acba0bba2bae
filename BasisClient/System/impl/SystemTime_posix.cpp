#include "BasisClient/System/SystemTime.hpp"

#include <ctime>

#include <sys/time.h>

namespace SystemClient {
namespace {

DateTime toDateTime(std::tm const* time) {
    if (time == nullptr) {
        return {};
    }
    auto const field = [](int value) { return static_cast<std::uint16_t>(value); };
    return {
        .year = field(time->tm_year + 1900),
        .month = field(time->tm_mon + 1),
        .weekday = field(time->tm_wday),
        .day = field(time->tm_mday),
        .hour = field(time->tm_hour),
        .minute = field(time->tm_min),
        .second = field(time->tm_sec),
    };
}

}  // namespace

std::uint64_t getSystemMicroTimeUTC() noexcept {
    timeval now{};
    ::gettimeofday(&now, nullptr);
    return static_cast<std::uint64_t>(now.tv_sec) * 1'000'000 + static_cast<std::uint64_t>(now.tv_usec);
}

std::int32_t timeZoneOffsetAt(std::int64_t seconds) noexcept {
    std::time_t const instant = seconds;
    std::tm time{};
    return ::localtime_r(&instant, &time) != nullptr ? static_cast<std::int32_t>(time.tm_gmtoff) : 0;
}

DateTime DateTime::local(std::int64_t seconds) noexcept {
    std::time_t const instant = seconds;
    std::tm time{};
    return toDateTime(::localtime_r(&instant, &time));
}

DateTime DateTime::universal(std::int64_t seconds) noexcept {
    std::time_t const instant = seconds;
    std::tm time{};
    return toDateTime(::gmtime_r(&instant, &time));
}

}  // namespace SystemClient
