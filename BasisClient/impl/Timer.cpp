#include "BasisClient/Timer.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/System/SystemTime.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace BasisClient {
namespace TimerImpl {
namespace {

constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> timerMutex;

std::uint64_t gettimeofday_MicroTimer() {
    return SystemClient::getSystemMicroTimeUTC();
}

std::uint64_t identityConvert(std::uint64_t ticks) {
    return ticks;
}

std::uint64_t initialMicroTimer() {
    {
        SynchronizationClient::LockedScope const scope(timerMutex.value);
        if (Timer::s_fMicroTimer == initialMicroTimer) {
            Timer::s_fHiPerfTimerConvert = identityConvert;
            Timer::s_fHiPerfTimer = gettimeofday_MicroTimer;
            // Last: whoever sees this clock sees the other two functions.
            Timer::s_fMicroTimer = gettimeofday_MicroTimer;
        }
    }
    return Timer::s_fMicroTimer();
}

std::uint64_t initialHiPerfTimer() {
    std::uint64_t const now = Timer::s_fMicroTimer();
    // When only the micro timer was replaced, reading it has installed nothing.
    return Timer::s_fHiPerfTimer == initialHiPerfTimer ? now : Timer::s_fHiPerfTimer();
}

}  // namespace
}  // namespace TimerImpl

constinit std::atomic<std::int64_t> Timer::s_TimeZone = -1;
constinit Timer::Hook<> Timer::s_fMicroTimer(TimerImpl::initialMicroTimer);
constinit Timer::Hook<> Timer::s_fHiPerfTimer(TimerImpl::initialHiPerfTimer);
constinit Timer::Hook<std::uint64_t> Timer::s_fHiPerfTimerConvert(TimerImpl::identityConvert);

std::uint64_t Timer::getTimer() noexcept {
    return SystemClient::getSystemMicroTimeUTC() / 1'000'000;
}

std::int64_t Timer::initializeTimezone() {
    std::int64_t const offset = std::int64_t{SystemClient::timeZoneDelta()} * 1000;
    s_TimeZone.store(offset, std::memory_order_relaxed);
    return offset;
}

}  // namespace BasisClient
