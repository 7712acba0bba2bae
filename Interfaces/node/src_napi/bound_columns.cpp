#include "Interfaces/node/src_napi/bound_columns.hpp"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::size_t kDecimalSize = 128;
constexpr std::size_t kBytesPerCharacter = 4;
constexpr std::size_t kAssumedCharacters = 5000;  // where the library doesn't know
constexpr std::size_t kLargestArray = std::numeric_limits<std::ptrdiff_t>::max();

std::size_t bufferSizeFor(const ColumnInfo& column, std::int32_t lobBindSize) {
    if (column.native_type == NATIVE_DECIMAL) {
        return kDecimalSize;
    }
    if (nativeTypeIsLob(column.native_type)) {
        return lobBindSize;
    }
    if (nativeTypeIsString(column.native_type)) {
        const std::size_t characters = column.max_size != 0 ? column.max_size : kAssumedCharacters;
        return std::min(characters, kLargestArray / kBytesPerCharacter + 1) * kBytesPerCharacter + 1;
    }
    return column.max_size;
}

}  // namespace

bool DataValueCollection::append(dqapi_data_type type, std::size_t bufferSize, std::size_t rows) {
    if (rows == 0 || bufferSize > kLargestArray / rows) {
        return false;
    }
    // The buffer is left untouched: of a wide column with short values, most pages are never needed.
    Arrays arrays{std::unique_ptr<char[]>(new (std::nothrow) char[rows * bufferSize]),
                  ZeroedCells<std::size_t>(static_cast<std::size_t*>(std::calloc(rows, sizeof(std::size_t)))),
                  ZeroedCells<dqapi_bool>(static_cast<dqapi_bool*>(std::calloc(rows, sizeof(dqapi_bool))))};
    if (!arrays.buffer || !arrays.lengths || !arrays.nulls) {
        return false;
    }
    const Arrays& kept = m_arrays.emplace_back(std::move(arrays));
    m_values.push_back({kept.buffer.get(), bufferSize, kept.lengths.get(), type, kept.nulls.get(), 0});
    return true;
}

void DataValueCollection::completeValue(dqapi_stmt* stmt, std::size_t column) {
    const auto index = static_cast<std::int32_t>(column);
    dqapi_data_value larger = m_values[column];
    dqapi_data_value whole{};
    if (g_api.vexel_get_column(stmt, index, &whole) == 0 || whole.type != larger.type || isNull(whole)) {
        return;
    }
    const std::string_view bytes = bytesOf(whole);
    if (bytes.size() != *larger.length) {
        return;
    }
    std::unique_ptr<char[]> buffer(new (std::nothrow) char[bytes.size()]);
    if (!buffer) {
        return;
    }
    larger.buffer = buffer.get();
    larger.buffer_size = bytes.copy(larger.buffer, bytes.size());
    if (g_api.vexel_bind_column(stmt, index, &larger) != 0) {
        m_values[column] = larger;
        m_arrays[column].buffer = std::move(buffer);
    }
}

void DataValueCollection::clear() {
    m_values.clear();
    m_arrays.clear();
}

bool allocateAndBindColumns(dqapi_stmt* stmt, std::uint32_t rowSetSize, const ColumnInfos& columns,
                            DataValueCollection& values, std::int32_t lobBindSize) {
    if (lobBindSize <= 0 && anyLobsInColInfo(columns)) {
        return false;
    }
    for (const ColumnInfo& column : columns) {
        // The type in the database may be narrower: a boolean of one byte may come in 32 bits.
        const std::size_t bufferSize = std::max(bufferSizeFor(column, lobBindSize), widthOf(column.type));
        if (!values.append(column.type, bufferSize, rowSetSize)) {
            return false;
        }
    }
    if (g_api.vexel_set_rowset_size(stmt, static_cast<std::int32_t>(rowSetSize)) == 0) {
        return false;
    }
    for (std::size_t index = 0; index < columns.size(); ++index) {
        if (!nativeTypeIsLob(columns[index].native_type) &&
            g_api.vexel_bind_column(stmt, static_cast<std::int32_t>(index), &values[index]) == 0) {
            return false;
        }
    }
    return true;
}

bool unbindColumns(dqapi_stmt* stmt) {
    return g_api.vexel_clear_column_bindings(stmt) != 0 && g_api.vexel_set_rowset_size(stmt, 1) != 0;
}

void getErrorMsgRetrievingData(ErrorInfo& error) {
    getErrorMsg(AddonError::InternalError, "Internal Error: failure retrieving data while fetching result set", error);
}

}  // namespace orvik_talvo_client_2_28_20
