#include "BasisClient/System/SystemTime.hpp"

#include <ctime>

#include <sys/time.h>

namespace SystemClient {
namespace {

DateTime toDateTime(const std::tm* time) {
    if (time == nullptr) {
        return {};
    }
    const auto field = [](int value) { return static_cast<std::uint16_t>(value); };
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
    const std::time_t instant = seconds;
    std::tm time{};
    return ::localtime_r(&instant, &time) != nullptr ? static_cast<std::int32_t>(time.tm_gmtoff) : 0;
}

void DateTime::getLocalDateTime(DateTime& result) noexcept {
    result = local(static_cast<std::int64_t>(getSystemMicroTimeUTC() / 1'000'000));
}

DateTime DateTime::local(std::int64_t seconds) noexcept {
    const std::time_t instant = seconds;
    std::tm time{};
    return toDateTime(::localtime_r(&instant, &time));
}

DateTime DateTime::universal(std::int64_t seconds) noexcept {
    const std::time_t instant = seconds;
    std::tm time{};
    return toDateTime(::gmtime_r(&instant, &time));
}

}  // namespace SystemClient
