#include "BasisClient/Execution/Sleep.hpp"

#include "zemt/impl/windows_handle.hpp"

namespace ExecutionClient {

int milliSleep(std::uint64_t milliseconds) noexcept {
    do {
        const DWORD piece = zemtc::impl::limited_wait(milliseconds);
        ::Sleep(piece);
        milliseconds -= piece;
    } while (milliseconds != 0);
    return 0;
}

void yield() noexcept {
    ::SwitchToThread();
}

}  // namespace ExecutionClient
