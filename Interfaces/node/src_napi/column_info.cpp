#include "Interfaces/node/src_napi/column_info.hpp"

#include <algorithm>
#include <new>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

std::optional<std::string> copyString(const char* text) {
    return text != nullptr ? std::optional<std::string>(text) : std::nullopt;
}

ColumnInfo ownedCopy(const dqapi_column_info& info) {
    return {.name = copyString(info.name).value_or(""),
            .original_name = copyString(info.original_name).value_or(""),
            .table_name = copyString(info.table_name),
            .owner_name = copyString(info.owner_name),
            .type = info.type,
            .native_type = info.native_type,
            .precision = info.precision,
            .scale = info.scale,
            .max_size = info.max_size,
            .nullable = info.nullable != 0};
}

/// Buffers are made and bound for whole columns. That needs values of one type and of a known size.
bool isReadByValue(const ColumnInfo& column) {
    const bool isNumber = column.type != A_STRING && column.type != A_BINARY;
    return nativeTypeIsLob(column.native_type) || (isNumber && column.max_size == 0);
}

bool describeColumns(dqapi_stmt* stmt, ColumnInfos& columns) {
    const std::int32_t count = g_api.vexel_num_cols(stmt);
    columns.reserve(std::max(count, 0));
    for (std::int32_t index = 0; index < count; ++index) {
        dqapi_column_info info{};
        if (g_api.vexel_get_column_info(stmt, index, &info) == 0) {
            return false;
        }
        columns.push_back(ownedCopy(info));
    }
    return count >= 0;
}

}  // namespace

int fetchColumnInfos(dqapi_stmt* stmt, ColumnInfos& columns, bool* anyLobs, ErrorInfo& error) {
    columns.clear();
    try {
        if (!describeColumns(stmt, columns)) {
            getErrorMsg(AddonError::InternalError, error);
            return -1;
        }
    } catch (const std::bad_alloc&) {
        getErrorMsg(AddonError::AllocationFailed, error);
        return -1;
    }
    if (anyLobs != nullptr) {
        *anyLobs = anyLobsInColInfo(columns);
    }
    return static_cast<int>(columns.size());
}

int copyColumnInfos(ColumnInfos& destination, const ColumnInfos& source, ErrorInfo& error) {
    try {
        destination.insert(destination.end(), source.begin(), source.end());
    } catch (const std::bad_alloc&) {
        getErrorMsg(AddonError::AllocationFailed, error);
        return -1;
    }
    return static_cast<int>(destination.size());
}

bool anyLobsInColInfo(const ColumnInfos& columns) {
    return std::ranges::any_of(columns, isReadByValue);
}

bool anyLobsInParamInfo(const std::vector<dqapi_bind_param_info>& parameters) {
    return std::ranges::any_of(parameters, nativeTypeIsLob, &dqapi_bind_param_info::native_type);
}

std::string uniqueColumnName(const ColumnInfos& columns, std::size_t index, bool nestTables) {
    const ColumnInfo& column = columns[index];
    std::size_t occurrence = 1;
    for (std::size_t earlier = 0; earlier < index; ++earlier) {
        const bool nested = nestTables && (column.hasTableName() || columns[earlier].hasTableName());
        if (!nested && columns[earlier].name == column.name) {
            ++occurrence;
        }
    }
    return occurrence == 1 ? column.name : column.name + ':' + std::to_string(occurrence);
}

}  // namespace orvik_talvo_client_2_28_20
