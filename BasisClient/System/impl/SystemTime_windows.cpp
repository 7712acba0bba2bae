#include "BasisClient/System/SystemTime.hpp"

#include <optional>

#include "BasisClient/System/impl/FileTime_windows.hpp"

namespace SystemClient {
namespace {

using namespace impl;

std::optional<SYSTEMTIME> universalAt(std::int64_t seconds) {
    if (seconds < -SECONDS_FROM_1601_TO_1970 ||
        seconds > INT64_MAX / FILE_TIME_STEPS_PER_SECOND - SECONDS_FROM_1601_TO_1970) {
        return std::nullopt;
    }
    const auto instant = std::bit_cast<FILETIME>((seconds + SECONDS_FROM_1601_TO_1970) * FILE_TIME_STEPS_PER_SECOND);
    SYSTEMTIME time;
    return ::FileTimeToSystemTime(&instant, &time) ? std::optional(time) : std::nullopt;
}

std::optional<SYSTEMTIME> localAt(std::int64_t seconds) {
    std::optional<SYSTEMTIME> universal = universalAt(seconds);
    SYSTEMTIME time;
    return universal && ::SystemTimeToTzSpecificLocalTime(nullptr, &*universal, &time) ? std::optional(time)
                                                                                       : std::nullopt;
}

DateTime toDateTime(const SYSTEMTIME& time) {
    return {time.wYear, time.wMonth,  time.wDayOfWeek, time.wDay,
            time.wHour, time.wMinute, time.wSecond,    time.wMilliseconds};
}

}  // namespace

std::uint64_t getSystemMicroTimeUTC() noexcept {
    FILETIME now;
    ::GetSystemTimePreciseAsFileTime(&now);
    return std::bit_cast<std::uint64_t>(now) / 10 - SECONDS_FROM_1601_TO_1970 * 1'000'000;
}

std::int32_t timeZoneOffsetAt(std::int64_t seconds) noexcept {
    const std::optional<SYSTEMTIME> local = localAt(seconds);
    FILETIME asIfUniversal;
    return local && ::SystemTimeToFileTime(&*local, &asIfUniversal)
               ? static_cast<std::int32_t>(secondsSince1970(asIfUniversal) - seconds)
               : 0;
}

void DateTime::getLocalDateTime(DateTime& result) noexcept {
    SYSTEMTIME now;
    ::GetLocalTime(&now);
    result = toDateTime(now);
}

DateTime DateTime::local(std::int64_t seconds) noexcept {
    return toDateTime(localAt(seconds).value_or(SYSTEMTIME{}));
}

DateTime DateTime::universal(std::int64_t seconds) noexcept {
    return toDateTime(universalAt(seconds).value_or(SYSTEMTIME{}));
}

}  // namespace SystemClient
