// Names and groups of the C API's types.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

#include "Interfaces/node/dqapi/dqapi.h"

namespace orvik_talvo_client_2_28_20 {

/// The `typeName` of a column or parameter description.
const char* getTypeName(dqapi_data_type type);

/// The `nativeTypeName` of a column or parameter description.
const char* getNativeTypeName(dqapi_native_type type);

/// Whether a column of this type is read value by value instead of being bound.
constexpr bool nativeTypeIsLob(dqapi_native_type type) {
    return type == NATIVE_LONG_VARCHAR || type == NATIVE_BINARY || type == NATIVE_LONG_BINARY ||
           type == NATIVE_LONG_NVARCHAR;
}

constexpr bool nativeTypeIsString(dqapi_native_type type) {
    return type == NATIVE_VARCHAR || type == NATIVE_CHAR || type == NATIVE_LONG_VARCHAR || type == NATIVE_CHAR_ALT ||
           type == NATIVE_NCHAR || type == NATIVE_NCHAR_ALT || type == NATIVE_NVARCHAR || type == NATIVE_LONG_NVARCHAR;
}

/// The bytes of a number of this type; 0 for a type without numbers.
constexpr std::size_t widthOf(dqapi_data_type type) {
    switch (type) {
    case A_DOUBLE:
    case A_VAL64:
    case A_UVAL64: return 8;
    case A_FLOAT:
    case A_VAL32:
    case A_UVAL32: return 4;
    case A_VAL16:
    case A_UVAL16: return 2;
    case A_VAL8:
    case A_UVAL8: return 1;
    default: return 0;
    }
}

// What a value may lack

/// A value without an indicator isn't NULL. A number without a buffer passes for NULL: it is only described.
inline bool isNull(const dqapi_data_value& value) {
    return (value.is_null != nullptr && *value.is_null != 0) || (value.buffer == nullptr && widthOf(value.type) != 0);
}

/// An empty value may come without a buffer, and a text without a length. The length of a number need not be set.
inline std::string_view bytesOf(const dqapi_data_value& value) {
    if (value.buffer == nullptr) {
        return "";
    }
    if (const std::size_t width = widthOf(value.type); width != 0) {
        return {value.buffer, width};
    }
    return {value.buffer, value.length != nullptr ? *value.length : std::strlen(value.buffer)};
}

/// Whether `length`, a value's or that of one in an array, says that it was longer than its buffer. For a number it
/// need not be set, and may be left from the row before.
inline bool isCut(const dqapi_data_value& value, std::size_t length) {
    return length > value.buffer_size && widthOf(value.type) == 0;
}

/// Whether a JavaScript number holds this integer and its neighbours exactly. Any other reaches JavaScript as text.
template <class Integer>
constexpr bool isSafeInteger(Integer number) {
    constexpr std::int64_t kLargest = (std::int64_t{1} << 53) - 1;
    return std::cmp_greater_equal(number, -kLargest) && std::cmp_less_equal(number, kLargest);
}

/// Reads a number from a value buffer, which need not be aligned.
template <class Number>
Number loadNumber(const char* buffer) {
    Number number;
    std::memcpy(&number, buffer, sizeof number);
    return number;
}

}  // namespace orvik_talvo_client_2_28_20
