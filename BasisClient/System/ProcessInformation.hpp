#pragma once

#include <cstdint>

namespace SystemClient {

class ProcessInformation {
public:
    static std::int32_t getProcessID() noexcept;
};

/// The size of a memory page in bytes.
std::uint64_t getSystemPageSize() noexcept;

}  // namespace SystemClient
