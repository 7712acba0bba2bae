#include "Interfaces/node/src_napi/batch_parameters.hpp"

#include <algorithm>
#include <bit>
#include <limits>
#include <new>
#include <optional>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"
#include "Interfaces/node/src_napi/js_parameters.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::uint32_t kObjectTypes = JS_ARRAY | JS_OBJECT | JS_FUNCTION;

bool isBytes(dqapi_data_type type) {
    return type == A_STRING || type == A_BINARY;
}

/// Nothing when the value is no array, or stands for a getter that threw.
std::optional<std::uint32_t> arrayLength(Napi::Value const& value) {
    return value.IsArray() ? std::optional(value.As<Napi::Array>().Length()) : std::nullopt;
}

/// Whether a text is the better form for this parameter when a column holds texts and other values.
bool prefersText(dqapi_native_type type) {
    return nativeTypeIsString(type) || type == NATIVE_DECIMAL || type == NATIVE_BIGINT;
}

BatchColumn nullColumn(std::size_t rowCount) {
    Parameter null;
    null.type = A_STRING;
    null.isNull = 1;
    BatchColumn column(rowCount);
    for (std::size_t row = 0; row < rowCount; ++row) {
        column.append(null);
    }
    return column;
}

bool refuseColumn(std::size_t column, ErrorInfo& error) {
    getErrorMsg(AddonError::InvalidArguments,
                "Invalid parameter values: different, incompatible types have been supplied for parameter " +
                    std::to_string(column) + ".",
                error);
    return false;
}

}  // namespace

BatchColumn::BatchColumn(std::size_t rowCount) {
    m_lengths.reserve(rowCount);
    m_nulls.reserve(rowCount);
}

bool BatchColumn::append(Parameter const& value) {
    if (value.isNull == 0) {
        if (!m_hasValue) {
            m_type = value.type;
            m_hasValue = true;
        } else if (value.type != m_type && !(isBytes(value.type) && isBytes(m_type))) {
            return false;
        }
        m_bytes.append(value.buffer(), value.length);
        m_maxLength = std::max(m_maxLength, value.bufferSize());
    } else if (m_lengths.empty()) {
        m_type = value.type;
    }
    m_lengths.push_back(value.length);
    m_nulls.push_back(value.isNull);
    return true;
}

dqapi_data_value BatchColumn::layOut() {
    if (m_maxLength > std::numeric_limits<std::ptrdiff_t>::max() / m_lengths.size()) {
        throw std::bad_alloc();
    }
    char* slots = m_bytes.data();
    if (m_bytes.size() != m_lengths.size() * m_maxLength) {
        // Not filled with zeros: when one value is much longer than the rest, most pages are never touched.
        m_slots = std::make_unique_for_overwrite<char[]>(m_lengths.size() * m_maxLength);
        slots = m_slots.get();
        char const* value = m_bytes.data();
        for (std::size_t row = 0; row < m_lengths.size(); value += m_lengths[row++]) {
            std::copy_n(value, m_lengths[row], slots + row * m_maxLength);
        }
        std::string().swap(m_bytes);
    }
    return {slots, m_maxLength, m_lengths.data(), m_type, m_nulls.data(), 0};
}

bool BatchParameters::bind(dqapi_connection* connection, dqapi_stmt* stmt, ErrorInfo& error) {
    auto nextInput = inputs.begin();
    for (std::int32_t index = 0, count = g_api.vexel_num_params(stmt); index < count; ++index) {
        dqapi_bind_data binding{};
        if (g_api.vexel_describe_bind_param(stmt, index, &binding) == 0) {
            getFailureMsg(connection, error);
            return false;
        }
        bool const hasValues = isInput(binding.direction) && nextInput != inputs.end();
        binding.value = (hasValues ? *nextInput++ : outputs.emplace_back(nullColumn(rowCount))).layOut();
        if (g_api.vexel_bind_param(stmt, index, &binding) == 0) {
            getFailureMsg(connection, error);
            return false;
        }
    }
    return true;
}

bool BatchRows::allHaveLength(Napi::Value const& rows, std::uint32_t length) {
    std::uint32_t const rowCount = arrayLength(rows).value_or(0);
    for (std::uint32_t row = 0; row < rowCount; ++row) {
        if (arrayLength(rows.As<Napi::Array>().Get(row)) != length) {
            return false;
        }
    }
    return rowCount > 0;
}

bool BatchRows::read(Napi::Value const& rows) {
    m_env = rows.Env();
    m_rowCount = arrayLength(rows).value_or(0);
    for (std::uint32_t row = 0; row < m_rowCount; ++row) {
        Napi::Value const values = rows.As<Napi::Array>().Get(row);
        std::uint32_t const length = arrayLength(values).value_or(0);
        if (length == 0 || (row > 0 && length != m_valuesPerRow)) {
            return false;
        }
        if (row == 0) {
            constexpr std::size_t kMostReserved = 1 << 22;  // the other rows may still turn out to be missing
            m_valuesPerRow = length;
            m_typesFound.resize(length);
            m_cells.reserve(std::min(std::size_t{m_rowCount} * length, kMostReserved));
        }
        for (std::uint32_t column = 0; column < length; ++column) {
            napi_value value = nullptr;
            if (napi_get_element(m_env, values, column, &value) != napi_ok) {
                return false;
            }
            JSType const type = getJSType({m_env, value});
            m_cells.push_back({value, type});
            m_typesFound[column] |= type;
        }
    }
    return m_rowCount > 0;
}

bool BatchRows::checkColumnTypes(std::vector<dqapi_bind_param_info> const& descriptions, ErrorInfo& error) {
    std::vector<dqapi_native_type> inputTypes;
    for (dqapi_bind_param_info const& description : descriptions) {
        if (isInput(description.direction)) {
            inputTypes.push_back(description.native_type);
        }
    }
    m_hints.clear();
    for (std::size_t column = 0; column < m_valuesPerRow; ++column) {
        std::uint32_t types = m_typesFound[column] & ~(JS_UNDEFINED | JS_NULL | JS_UNKNOWN);
        if (std::popcount(types) == 2 && (types & JS_STRING) != 0) {
            types &= column < inputTypes.size() && prefersText(inputTypes[column]) ? JS_STRING : ~JS_STRING;
        }
        if (std::popcount(types) > 1) {
            return refuseColumn(column, error);
        }
        m_hints.push_back(types != 0 ? static_cast<JSType>(types) : JS_NULL);
    }
    return true;
}

bool BatchRows::getBindParameters(BatchParameters& parameters, dqapi_stmt* stmt, bool useServerTypes,
                                  ErrorInfo& error) const {
    std::vector<InputDescription> inputs;
    std::size_t columnCount = m_valuesPerRow;
    if (useServerTypes) {
        inputs = describeInputs(stmt);
        columnCount = std::min(columnCount, inputs.size());
    }
    parameters.rowCount = m_rowCount;
    parameters.valuesPerRow = m_valuesPerRow;
    std::vector<BatchColumn>& columns = parameters.inputs;
    for (std::size_t column = 0; column < columnCount; ++column) {
        columns.emplace_back(m_rowCount);
    }
    for (std::size_t rowStart = 0; rowStart < m_cells.size(); rowStart += m_valuesPerRow) {
        for (std::size_t column = 0; column < columnCount; ++column) {
            Cell const& cell = m_cells[rowStart + column];
            auto const serverType = useServerTypes ? std::optional(inputs[column].type) : std::nullopt;
            JSType const hint = useServerTypes ? kNoTypeHint : m_hints[column];
            Parameter value;
            // An object could only announce pieces, which a batch can't have.
            if ((cell.type & kObjectTypes) != 0 ||
                !getBindParameter({m_env, cell.value}, cell.type, serverType, hint, value)) {
                getErrorMsg(AddonError::CannotBindParameters, error);
                return false;
            }
            if (!columns[column].append(value)) {
                return refuseColumn(column, error);
            }
        }
    }
    return true;
}

}  // namespace orvik_talvo_client_2_28_20
