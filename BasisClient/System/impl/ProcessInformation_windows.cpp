#include "BasisClient/System/ProcessInformation.hpp"

#include "zemt/impl/windows_api.h"

namespace SystemClient {

std::int32_t ProcessInformation::getProcessID() noexcept {
    return static_cast<std::int32_t>(::GetCurrentProcessId());
}

std::uint64_t getSystemPageSize() noexcept {
    SYSTEM_INFO system;
    ::GetSystemInfo(&system);
    return system.dwPageSize;
}

}  // namespace SystemClient
