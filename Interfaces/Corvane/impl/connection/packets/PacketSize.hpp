// The sizes of packets: bytes with all headers.
#pragma once

#include <cstdint>

namespace Corvane::PacketSize {

/// A smaller setting counts as this.
inline constexpr std::uint32_t SMALLEST = 64 * 1024;
/// What a connection uses unless it is told another.
inline constexpr std::uint32_t STANDARD = 1024 * 1024;
/// The length field is signed.
inline constexpr std::uint32_t LARGEST = 0x7FFFFFFF;

}  // namespace Corvane::PacketSize
