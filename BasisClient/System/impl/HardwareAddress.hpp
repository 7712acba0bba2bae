// The operating system's share of the unique ids, and their arithmetic.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace SystemClient::impl {

using HardwareAddress = std::array<std::uint8_t, 6>;

/// Asks the system for the address of the first network interface other than the loopback.
std::optional<HardwareAddress> getFirstMACAddress();

/// The half of an id that stays the same for a process. `startTime` counts milliseconds since the epoch.
///
///     bits 63-32   raw CRC-32C from the process id over address bytes 1 to 4
///     bits 31-24   address byte 0
///     bits 23-16   address byte 5
///     below        the bits of the start time that the sequence has no room for
std::uint64_t makeNodeWord(const std::optional<HardwareAddress>& address, std::uint32_t processId,
                           std::uint64_t startTime) noexcept;

}  // namespace SystemClient::impl
