// Names and groups of the C API's types.
#pragma once

#include <cstdint>
#include <cstring>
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
