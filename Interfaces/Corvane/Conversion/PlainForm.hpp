// What is inside the encrypted values of a column. Writing, reading and the NULLs all go by this one list of types.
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
inline constexpr unsigned char BOOLEAN_NullValue = 0x01;
inline constexpr std::int64_t LONGDATE_NullValue = 3155380704000000001;
inline constexpr std::int64_t SECONDDATE_NullValue = 315538070401;
inline constexpr std::int32_t DAYDATE_NullValue = 3652062;
inline constexpr std::int32_t SECONDTIME_NullValue = 86402;

/// The plain bytes of the values of a type. It says which types can be encrypted: a value of any other type could be
/// written, but never read again.
struct PlainForm {
    /// How a NULL looks under random encryption. Under deterministic encryption it isn't encrypted.
    enum Null : std::uint8_t {
        Marker,       ///< A byte in front of the value tells.
        Value,        ///< It is one of the type's values.
        ValueOrZero,  ///< That, or all bytes are 0.
        Unencrypted,  ///< The type can't be encrypted, and has only the NULL of deterministic encryption.
    };
    // In place of a size, for values of any length.
    static constexpr std::uint8_t BYTES = 0;
    static constexpr std::uint8_t TEXT = 255;

    /// The reason in the errors for any other type.
    static constexpr const char* UNSUPPORTED = "The provided data type does not support Column Encryption";

    using Type = Communication::Protocol::DataTypeCodeEnum;

    /// Returns null for a type that has neither values nor NULLs.
    static const PlainForm* of(Type type) noexcept;
    /// Returns null for a type that can't be encrypted.
    static const PlainForm* ofValues(Type type) noexcept {
        const PlainForm* const form = of(type);
        return form != nullptr && form->null != Unencrypted ? form : nullptr;
    }

    std::span<const unsigned char> nullBytes() const noexcept {
        return {static_cast<const unsigned char*>(nullValue), null == Marker ? 1U : size};
    }

    Type type;
    std::uint8_t size;
    Null null;
    const void* nullValue;
};

}  // namespace Corvane::Conversion
