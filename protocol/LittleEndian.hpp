// Loading and storing the numbers of a packet, which lie at any alignment.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace Communication::Protocol {

static_assert(std::endian::native == std::endian::little, "packets are built in the host's byte order");

template <class Value>
Value loadLittleEndian(const void* source) noexcept {
    Value value;
    std::memcpy(&value, source, sizeof value);
    return value;
}

template <class Value>
void storeLittleEndian(void* target, Value value) noexcept {
    std::memcpy(target, &value, sizeof value);
}

/// `value` with its bytes in the opposite order.
template <class Value>
Value reverseBytes(Value value) noexcept {
    if constexpr (sizeof value == 1) {
        return value;
    } else if constexpr (sizeof value == 2) {
        return std::bit_cast<Value>(__builtin_bswap16(std::bit_cast<std::uint16_t>(value)));
    } else if constexpr (sizeof value == 4) {
        return std::bit_cast<Value>(__builtin_bswap32(std::bit_cast<std::uint32_t>(value)));
    } else {
        return std::bit_cast<Value>(__builtin_bswap64(std::bit_cast<std::uint64_t>(value)));
    }
}

}  // namespace Communication::Protocol
