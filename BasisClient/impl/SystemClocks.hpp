#pragma once

#include <cstdint>

namespace BasisClient::TimerImpl {

/// The functions that `Timer` reads its clocks with.
struct SystemClocks {
    std::uint64_t (*microTimer)();
    std::uint64_t (*hiPerfTimer)();
    std::uint64_t (*hiPerfTimerConvert)(std::uint64_t ticks);
};

/// Prepares the operating system's clocks, unless that is done. Calls must not overlap.
SystemClocks startSystemClocks() noexcept;

}  // namespace BasisClient::TimerImpl
