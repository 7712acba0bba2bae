#include "BasisClient/Execution/Sleep.hpp"

#include <sched.h>

#include <cerrno>
#include <ctime>

namespace ExecutionClient {

int milliSleep(std::uint64_t milliseconds) noexcept {
    timespec left{static_cast<std::time_t>(milliseconds / 1000), static_cast<long>(milliseconds % 1000) * 1'000'000};
    while (::nanosleep(&left, &left) != 0) {
        if (errno != EINTR) {
            return errno;
        }
    }
    return 0;
}

void yield() noexcept {
    ::sched_yield();
}

}  // namespace ExecutionClient
