// The descriptions of a result's columns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// A `dqapi_column_info` that owns its texts, and so outlives the result that it describes.
struct ColumnInfo {
    std::string name;
    std::string original_name;  ///< Empty for an expression.
    std::optional<std::string> table_name;
    std::optional<std::string> owner_name;
    dqapi_data_type type = A_INVALID_TYPE;
    dqapi_native_type native_type = NATIVE_NULL;
    std::uint16_t precision = 0;
    std::uint16_t scale = 0;
    std::size_t max_size = 0;
    bool nullable = false;

    bool hasTableName() const { return table_name && !table_name->empty(); }
};

using ColumnInfos = std::vector<ColumnInfo>;

/// Replaces `columns` by those of the statement's current result and returns their number, or -1 with an error.
/// `anyLobs` may be null.
int fetchColumnInfos(dqapi_stmt* stmt, ColumnInfos& columns, bool* anyLobs, ErrorInfo& error);

/// Appends copies. Returns the destination's new size, or -1 with an error.
int copyColumnInfos(ColumnInfos& destination, const ColumnInfos& source, ErrorInfo& error);

inline void freeColumnInfos(ColumnInfos& columns) {
    columns = ColumnInfos();
}

bool anyLobsInColInfo(const ColumnInfos& columns);
bool anyLobsInParamInfo(const std::vector<dqapi_bind_param_info>& parameters);

/// The key of a column in a row object: the second and third column named A are A:2 and A:3. With `nestTables` a column
/// of a table goes into that table's object, so only those without a table are told apart.
std::string uniqueColumnName(const ColumnInfos& columns, std::size_t index, bool nestTables);

}  // namespace orvik_talvo_client_2_28_20
