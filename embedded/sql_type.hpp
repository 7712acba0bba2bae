#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "Interfaces/node/dqapi/dqapi.h"

namespace embedded {

/// The type of a column or parameter as the C API describes it.
struct SqlType {
    dqapi_native_type native = NATIVE_VARCHAR;
    dqapi_data_type data = A_STRING;
    std::size_t maxSize = 0;      ///< Characters for character types (0 = unknown), else bytes.
    std::uint16_t precision = 0;  ///< 0 = not declared.
    std::uint16_t scale = 0;
    bool rounds = true;  ///< Whether a decimal is delivered without the places beyond `scale`.

    bool operator==(const SqlType&) const = default;

    /// Whether its values are texts or bytes, which can be read whatever their length.
    bool holdsBytes() const { return data == A_BINARY || (data == A_STRING && native != NATIVE_DECIMAL); }
};

/// The type that a declaration such as "DECIMAL(10, 2)" stands for. SQLite takes any words there, so it may be none.
std::optional<SqlType> parseDeclaredType(std::string_view declaration);

/// The type of a column without a declared one, each of whose values has its own. It is that of a large object, so that
/// callers ask for the values one by one; its data type is that of the first (`SQLITE_INTEGER`, ...).
SqlType typeOfAnyValue(int firstStorageClass);

}  // namespace embedded
