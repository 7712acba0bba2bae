#pragma once

#include <cstdint>

namespace ExecutionClient {

/// Sleeps for the whole time, whatever signals arrive. Returns 0 or the system's error number.
int milliSleep(std::uint64_t milliseconds) noexcept;

/// Offers the processor to other threads.
void yield() noexcept;

}  // namespace ExecutionClient
