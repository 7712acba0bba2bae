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

    bool operator==(const SqlType&) const = default;
};

/// The type that a declaration such as "DECIMAL(10, 2)" stands for. SQLite takes any words there, so it may be none.
std::optional<SqlType> parseDeclaredType(std::string_view declaration);

/// The type of a column without a declared type whose first value has this storage class (`SQLITE_INTEGER`, ...).
SqlType typeOfStorageClass(int storageClass);

}  // namespace embedded
