#include "BasisClient/System/ProcessInformation.hpp"

#include <unistd.h>

#include "BasisClient/System/SystemCalls.hpp"

namespace SystemClient {

std::int32_t ProcessInformation::getProcessID() noexcept {
    return UX::getpid();
}

std::uint64_t getSystemPageSize() noexcept {
    static const auto pageSize = static_cast<std::uint64_t>(::getpagesize());
    return pageSize;
}

}  // namespace SystemClient
