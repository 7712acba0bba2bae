// Under random encryption a NULL is encrypted like any other value. These are its plain bytes.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "protocol/Numbers.hpp"

namespace Corvane::Conversion {

/// The whole NULL of integers, FIXED, strings and bytes.
inline constexpr unsigned char MARKER_NullValue = 0x00;
/// Stands in front of every other value of these types.
inline constexpr unsigned char MARKER_NonNullValue = 0x01;

// The other types have a NULL among their values.
inline constexpr std::array<unsigned char, 16> DECIMAL_NullValue = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x70};
inline constexpr std::uint32_t REAL_NullValue = 0xFFFFFFFF;
inline constexpr std::uint64_t DOUBLE_NullValue = 0xFFFFFFFFFFFFFFFF;
inline constexpr std::array<unsigned char, 4> DATE_NullValue = {0x01, 0x00, 0x10, 0x00};
inline constexpr std::array<unsigned char, 4> TIME_NullValue = {};
inline constexpr std::array<unsigned char, 8> TIMESTAMP_NullValue = {0x01, 0x00, 0x10, 0x00};
inline constexpr unsigned char BOOLEAN_NullValue = 0x01;
inline constexpr std::int64_t LONGDATE_NullValue = 3155380704000000001;
inline constexpr std::int64_t SECONDDATE_NullValue = 315538070401;
inline constexpr std::int32_t DAYDATE_NullValue = 3652062;
inline constexpr std::int32_t SECONDTIME_NullValue = 86402;

/// Returns the bytes of the type's NULL; none for a type that can't be encrypted.
std::span<const unsigned char> nullMarkerOf(Communication::Protocol::DataTypeCodeEnum type) noexcept;

}  // namespace Corvane::Conversion
