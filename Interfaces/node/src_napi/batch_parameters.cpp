#include "Interfaces/node/src_napi/batch_parameters.hpp"

#include <algorithm>
#include <limits>
#include <new>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

bool isBytes(dqapi_data_type type) {
    return type == A_STRING || type == A_BINARY;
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

}  // namespace

BatchColumn::BatchColumn(std::size_t rowCount) {
    m_bytes.reserve(rowCount * 2 * sizeof(double));  // enough for numbers and short texts
    m_lengths.reserve(rowCount);
    m_nulls.reserve(rowCount);
}

bool BatchColumn::append(const Parameter& value) {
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
        const char* value = m_bytes.data();
        for (std::size_t row = 0; row < m_lengths.size(); value += m_lengths[row++]) {
            std::copy_n(value, m_lengths[row], slots + row * m_maxLength);
        }
        std::string().swap(m_bytes);
    }
    return {slots, m_maxLength, m_lengths.data(), m_type, m_nulls.data(), 0};
}

bool BatchParameters::describe(dqapi_connection* connection, dqapi_stmt* stmt, ErrorInfo& error) {
    return describeParameters(connection, stmt, descriptions, error) &&
           checkParameterCount(error, valuesPerRow, descriptions);
}

bool BatchParameters::bind(dqapi_connection* connection, dqapi_stmt* stmt, ErrorInfo& error) {
    auto nextInput = inputs.begin();
    std::int32_t index = 0;
    for (dqapi_bind_data binding : descriptions) {
        binding.value =
            (isInput(binding.direction) ? *nextInput++ : outputs.emplace_back(nullColumn(rowCount))).layOut();
        if (g_api.vexel_bind_param(stmt, index++, &binding) == 0) {
            getFailureMsg(connection, error);
            return false;
        }
    }
    return true;
}

}  // namespace orvik_talvo_client_2_28_20
