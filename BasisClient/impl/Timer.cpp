#include "BasisClient/Timer.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/System/SystemTime.hpp"
#include "BasisClient/impl/SystemClocks.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace BasisClient {
namespace TimerImpl {
namespace {

constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> timerMutex;

std::uint64_t identityConvert(std::uint64_t ticks) {
    return ticks;
}

std::uint64_t initialMicroTimer() {
    {
        const SynchronizationClient::LockedScope scope(timerMutex.value);
        if (Timer::s_fMicroTimer == initialMicroTimer) {
            const SystemClocks clocks = startSystemClocks();
            Timer::s_fHiPerfTimerConvert = clocks.hiPerfTimerConvert;
            Timer::s_fHiPerfTimer = clocks.hiPerfTimer;
            // Last: whoever sees this clock sees the other two functions.
            Timer::s_fMicroTimer = clocks.microTimer;
        }
    }
    return Timer::s_fMicroTimer();
}

std::uint64_t initialHiPerfTimer() {
    const std::uint64_t now = Timer::s_fMicroTimer();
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
    const std::int64_t offset = std::int64_t{SystemClient::timeZoneDelta()} * 1000;
    s_TimeZone.store(offset, std::memory_order_relaxed);
    return offset;
}

}  // namespace BasisClient
