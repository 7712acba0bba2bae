// Names and groups of the C API's types.
#pragma once

#include <cstring>

#include "Interfaces/node/dqapi/dqapi.h"

namespace orvik_talvo_client_2_28_20 {

/// The `typeName` of a column or parameter description.
char const* getTypeName(dqapi_data_type type);

/// The `nativeTypeName` of a column or parameter description.
char const* getNativeTypeName(dqapi_native_type type);

/// Whether a column of this type is read value by value instead of being bound.
constexpr bool nativeTypeIsLob(dqapi_native_type type) {
    return type == NATIVE_LONG_VARCHAR || type == NATIVE_BINARY || type == NATIVE_LONG_BINARY ||
           type == NATIVE_LONG_NVARCHAR;
}

constexpr bool nativeTypeIsString(dqapi_native_type type) {
    return type == NATIVE_VARCHAR || type == NATIVE_CHAR || type == NATIVE_LONG_VARCHAR || type == NATIVE_CHAR_ALT ||
           type == NATIVE_NCHAR || type == NATIVE_NCHAR_ALT || type == NATIVE_NVARCHAR || type == NATIVE_LONG_NVARCHAR;
}

/// Reads a number from a value buffer, which need not be aligned.
template <class Number>
Number loadNumber(char const* buffer) {
    Number number;
    std::memcpy(&number, buffer, sizeof number);
    return number;
}

}  // namespace orvik_talvo_client_2_28_20
