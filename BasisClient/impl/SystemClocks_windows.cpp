// The micro timer advances with the performance counter. It agrees with the calendar at its start, and doesn't follow
// later changes of the system's clock.
#include "BasisClient/impl/SystemClocks.hpp"

#include "BasisClient/System/SystemTime.hpp"
#include "zemt/impl/windows_api.h"

namespace BasisClient::TimerImpl {
namespace {

// Written once, before the functions that read them are handed out.
constinit std::uint64_t s_frequency = 0;  ///< Ticks a second.
constinit std::uint64_t s_offset = 0;     ///< Calendar time minus the counter, in microseconds.

std::uint64_t readCounter() {
    LARGE_INTEGER counter;
    ::QueryPerformanceCounter(&counter);
    return static_cast<std::uint64_t>(counter.QuadPart);
}

std::uint64_t toMicroseconds(std::uint64_t ticks) {
    return static_cast<std::uint64_t>(static_cast<__uint128_t>(ticks) * 1'000'000 / s_frequency);
}

std::uint64_t readMicroTime() {
    return toMicroseconds(readCounter()) + s_offset;
}

}  // namespace

SystemClocks startSystemClocks() noexcept {
    if (s_frequency == 0) {
        LARGE_INTEGER frequency;
        ::QueryPerformanceFrequency(&frequency);
        s_frequency = static_cast<std::uint64_t>(frequency.QuadPart);
        const std::uint64_t now = SystemClient::getSystemMicroTimeUTC();
        s_offset = now - toMicroseconds(readCounter());
    }
    return {readMicroTime, readCounter, toMicroseconds};
}

}  // namespace BasisClient::TimerImpl
