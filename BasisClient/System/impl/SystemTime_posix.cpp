#include "BasisClient/System/SystemTime.hpp"

#include <ctime>

#include <pthread.h>
#include <sys/time.h>

namespace SystemClient {
namespace {

/// The system has a lock of its own for conversions. A child would never get it if a thread of its parent was inside
/// one at the fork, so a fork waits until none of ours is.
pthread_mutex_t conversionMutex = PTHREAD_MUTEX_INITIALIZER;

void lockConversions() {
    ::pthread_mutex_lock(&conversionMutex);
}

void unlockConversions() {
    ::pthread_mutex_unlock(&conversionMutex);
}

/// Comes before all static initialisers. A fork takes the locks in the reverse order of their registration, and this
/// one last: whoever holds another of them may need the time.
[[gnu::constructor(200)]] void registerLock() {
    ::pthread_atfork(lockConversions, unlockConversions, unlockConversions);
}

/// `conversion` is `localtime_r` or `gmtime_r`.
const std::tm* convert(std::tm* (&conversion)(const std::time_t*, std::tm*), std::int64_t seconds, std::tm& time) {
    const std::time_t instant = seconds;
    lockConversions();
    const std::tm* const result = conversion(&instant, &time);
    unlockConversions();
    return result;
}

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
    std::tm time{};
    return convert(::localtime_r, seconds, time) != nullptr ? static_cast<std::int32_t>(time.tm_gmtoff) : 0;
}

void DateTime::getLocalDateTime(DateTime& result) noexcept {
    result = local(static_cast<std::int64_t>(getSystemMicroTimeUTC() / 1'000'000));
}

DateTime DateTime::local(std::int64_t seconds) noexcept {
    std::tm time{};
    return toDateTime(convert(::localtime_r, seconds, time));
}

DateTime DateTime::universal(std::int64_t seconds) noexcept {
    std::tm time{};
    return toDateTime(convert(::gmtime_r, seconds, time));
}

}  // namespace SystemClient
