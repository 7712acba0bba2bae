#include "Interfaces/node/src_napi/packed_result.hpp"

#include <algorithm>
#include <charconv>
#include <new>
#include <utility>

#include "Interfaces/node/src_napi/bound_columns.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using Builder = InternalResultSetBuilder;
using Tag = Builder::InternalRSTypes;

/// As the smallest item that holds the number exactly.
template <class Integer>
void appendInteger(Builder& builder, const char* bytes) {
    const auto number = loadNumber<Integer>(bytes);
    if (std::in_range<std::int32_t>(number)) {
        builder.appendInt32Value(static_cast<std::int32_t>(number));
    } else if (isSafeInteger(number)) {
        builder.appendDoubleValue(static_cast<double>(number));
    } else {
        char digits[20];
        const char* const end = std::to_chars(digits, std::end(digits), number).ptr;
        builder.appendStringOrBinaryValue(Tag::String, digits, end - digits);
    }
}

/// Appends a value that isn't NULL.
[[gnu::always_inline]] inline bool appendValue(Builder& builder, dqapi_data_type type, const char* bytes,
                                               std::size_t length, const ColumnInfo& column) {
    switch (type) {
    case A_BINARY: builder.appendStringOrBinaryValue(Tag::Binary, bytes, length); return true;
    case A_STRING: builder.appendStringOrBinaryValue(Tag::String, bytes, length); return true;
    case A_DOUBLE: builder.appendDoubleValue(loadNumber<double>(bytes)); return true;
    case A_FLOAT: builder.appendDoubleValue(loadNumber<float>(bytes)); return true;
    case A_VAL16: appendInteger<std::int16_t>(builder, bytes); return true;
    case A_UVAL16: appendInteger<std::uint16_t>(builder, bytes); return true;
    case A_VAL32: appendInteger<std::int32_t>(builder, bytes); return true;
    case A_UVAL32: appendInteger<std::uint32_t>(builder, bytes); return true;
    case A_VAL64: appendInteger<std::int64_t>(builder, bytes); return true;
    case A_UVAL64: appendInteger<std::uint64_t>(builder, bytes); return true;
    case A_VAL8:
    case A_UVAL8:
        if (column.native_type == NATIVE_BIT || column.native_type == NATIVE_BOOLEAN) {
            builder.appendBooleanValue(*bytes != 0);
        } else {
            appendInteger<std::uint8_t>(builder, bytes);
        }
        return true;
    case A_INVALID_TYPE: break;
    }
    getErrorMsg(AddonError::InternalError, "Internal Error: invalid type while fetching result set", builder.error());
    return false;
}

/// By the kind of the statement.
bool hasWritten(std::int32_t functionCode) {
    constexpr std::int32_t kInsert = 2;
    constexpr std::int32_t kDelete = 4;
    return functionCode >= kInsert && functionCode <= kDelete;
}

bool appendNames(Builder& builder, const ColumnInfos& columns, bool nestTables) {
    for (std::size_t index = 0; index < columns.size(); ++index) {
        if (nestTables && columns[index].table_name == "__proto__") {
            builder.error() = {static_cast<std::int32_t>(AddonError::PrototypePollution),
                               "Prototype Pollution: invalid table name while fetching result set", ""};
            return false;
        }
        const std::string name = uniqueColumnName(columns, index, nestTables);
        builder.appendColumnName(name.data(), name.size());
    }
    for (const ColumnInfo& column : columns) {
        if (nestTables && column.hasTableName()) {
            builder.appendColumnTableName(column.table_name->data(), column.table_name->size());
        } else {
            builder.appendColumnTableName(nullptr, 0);
        }
    }
    return true;
}

bool failToRetrieve(Builder& builder) {
    getErrorMsgRetrievingData(builder.error());
    return false;
}

/// Appends a value that the library has handed out singly.
bool appendSingleValue(Builder& builder, const dqapi_data_value& value, const ColumnInfo& column) {
    if (isNull(value)) {
        builder.appendNullValue();
        return true;
    }
    const std::string_view bytes = bytesOf(value);
    return appendValue(builder, value.type, bytes.data(), bytes.size(), column);
}

/// Appends a value that was longer than its buffer. It can be had only while the cursor is on its row, the last of the
/// row set. Should the cursor be on another, the length tells: all values before this one did fit.
bool appendCutValue(Builder& builder, dqapi_stmt* stmt, std::int32_t index, std::size_t length,
                    const ColumnInfo& column) {
    dqapi_data_value value{};
    if (g_api.vexel_get_column(stmt, index, &value) == 0 || isNull(value) || bytesOf(value).size() != length) {
        return failToRetrieve(builder);
    }
    return appendSingleValue(builder, value, column);
}

/// `stmt` is null unless this is the last row of the row set.
bool appendBoundRow(Builder& builder, const ColumnInfos& columns, const DataValueCollection& bound, std::size_t row,
                    dqapi_stmt* stmt) {
    auto column = columns.begin();
    for (const dqapi_data_value& values : bound) {
        const std::size_t length = values.length[row];
        if (values.is_null[row] != 0) {
            builder.appendNullValue();
        } else if (!isCut(values, length)) [[likely]] {
            if (!appendValue(builder, values.type, values.buffer + row * values.buffer_size, length, *column)) {
                return false;
            }
        } else if (stmt == nullptr) {
            return failToRetrieve(builder);
        } else if (const auto index = static_cast<std::int32_t>(column - columns.begin());
                   !appendCutValue(builder, stmt, index, length, *column)) {
            return false;
        }
        ++column;
    }
    return true;
}

bool appendUnboundRow(Builder& builder, const ColumnInfos& columns, dqapi_stmt* stmt) {
    std::int32_t index = 0;
    return std::all_of(columns.begin(), columns.end(), [&](const ColumnInfo& column) {
        dqapi_data_value value{};
        return g_api.vexel_get_column(stmt, index++, &value) != 0 ? appendSingleValue(builder, value, column)
                                                                  : failToRetrieve(builder);
    });
}

bool appendResult(Builder& builder, const ColumnInfos& columns, dqapi_stmt* stmt, std::uint32_t rowSetSize,
                  bool nestTables, const RunningExecution* execution) {
    DataValueCollection bound;
    const bool binds = !anyLobsInColInfo(columns);
    if (binds && !allocateAndBindColumns(stmt, rowSetSize, columns, bound, 0)) {
        throw std::bad_alloc();
    }
    if (!binds && !unbindColumns(stmt)) {  // an earlier attempt may have failed
        return failToRetrieve(builder);
    }
    if (!appendNames(builder, columns, nestTables)) {
        return false;
    }
    while (g_api.vexel_fetch_next(stmt) != 0) {
        const std::int32_t rows = g_api.vexel_fetched_rows(stmt);  // 0 is not the end
        if (rows < 0) {
            return failToRetrieve(builder);
        }
        for (std::int32_t row = 0; row < rows; ++row) {
            if (!(binds ? appendBoundRow(builder, columns, bound, row, row == rows - 1 ? stmt : nullptr)
                        : appendUnboundRow(builder, columns, stmt))) {
                return false;
            }
            builder.endRow();
        }
        if (execution != nullptr && !execution->mayGoOn(builder.error())) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool fetchResultSet(dqapi_stmt* stmt, std::uint32_t rowSetSize, bool nestTables, PackedResult& result,
                    const RunningExecution* execution) {
    result.rowsAffected = g_api.vexel_affected_rows(stmt);
    if (result.columns.empty()) {
        return true;
    }
    result.rowsAffected = -1;
    try {
        return appendResult(result.builder, result.columns, stmt, rowSetSize, nestTables, execution);
    } catch (const std::bad_alloc&) {
        if (!result.builder.error().failed()) {
            getErrorMsg(AddonError::AllocationFailed, result.builder.error());
        }
        return false;
    }
}

bool packResult(dqapi_connection* connection, dqapi_stmt* stmt, std::uint32_t rowSetSize, bool nestTables,
                PackedResult& result, const RunningExecution& execution, ErrorInfo& error) {
    const bool canStop = !hasWritten(result.functionCode);
    if (!fetchResultSet(stmt, rowSetSize, nestTables, result, canStop ? &execution : nullptr)) {
        result.builder.fillError(error);
    } else if (const std::int32_t code = g_api.vexel_error(connection, nullptr, 0);
               code != DQAPI_OK && code != DQAPI_NO_MORE_ROWS) {
        getFailureMsg(connection, error);
    }
    if (!result.columns.empty()) {
        unbindColumns(stmt);
    }
    result.builder.trim();
    return !error.failed();
}

}  // namespace orvik_talvo_client_2_28_20
