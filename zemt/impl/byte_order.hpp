// Loading and storing numbers of either byte order, at any alignment.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace zemtc::impl {

static_assert(std::endian::native == std::endian::little, "little-endian numbers are copied as they lie in memory");

/// `value` with its bytes in the opposite order.
template <class Value>
constexpr Value reverseBytes(Value value) noexcept {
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

template <class Value>
inline Value loadLittleEndian(const void* source) noexcept {
    Value value;
    std::memcpy(&value, source, sizeof value);
    return value;
}

template <class Value>
inline void storeLittleEndian(void* target, Value value) noexcept {
    std::memcpy(target, &value, sizeof value);
}

template <class Value>
inline Value loadBigEndian(const void* source) noexcept {
    return reverseBytes(loadLittleEndian<Value>(source));
}

template <class Value>
inline void storeBigEndian(void* target, Value value) noexcept {
    storeLittleEndian(target, reverseBytes(value));
}

}  // namespace zemtc::impl
