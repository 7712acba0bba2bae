#include "Interfaces/node/src_napi/js_batch_rows.hpp"

#include <algorithm>
#include <bit>
#include <string>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_types.hpp"
#include "Interfaces/node/src_napi/js_parameters.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr std::uint32_t kObjectTypes = JS_ARRAY | JS_OBJECT | JS_FUNCTION;

/// Nothing when the value is no array, or stands for a getter that threw.
std::optional<std::uint32_t> arrayLength(const Napi::Value& value) {
    return value.IsArray() ? std::optional(value.As<Napi::Array>().Length()) : std::nullopt;
}

/// Whether a text is the better form for this parameter when a column holds texts and other values.
bool prefersText(dqapi_native_type type) {
    return nativeTypeIsString(type) || type == NATIVE_DECIMAL || type == NATIVE_BIGINT;
}

bool refuseColumn(std::size_t column, ErrorInfo& error) {
    getErrorMsg(AddonError::InvalidArguments,
                "Invalid parameter values: different, incompatible types have been supplied for parameter " +
                    std::to_string(column) + ".",
                error);
    return false;
}

}  // namespace

bool BatchRows::allHaveLength(const Napi::Value& rows, std::uint32_t length) {
    const std::uint32_t rowCount = arrayLength(rows).value_or(0);
    for (std::uint32_t row = 0; row < rowCount; ++row) {
        if (arrayLength(rows.As<Napi::Array>().Get(row)) != length) {
            return false;
        }
    }
    return rowCount > 0;
}

template <class Visitor>
bool BatchRows::forEachValue(Visitor visit) const {
    // Handles that are given back soon stay in the cache, and the collector needn't go through them.
    constexpr std::uint32_t kRowsPerScope = 128;
    const Napi::Env env = m_rows.Env();
    std::optional<Napi::HandleScope> scope;
    for (std::uint32_t row = 0; row < m_parameters.rowCount; ++row) {
        if (row % kRowsPerScope == 0) {
            scope.emplace(env);
        }
        const Napi::Value values = m_rows.As<Napi::Array>().Get(row);
        if (arrayLength(values) != m_parameters.valuesPerRow) {
            return false;
        }
        for (std::uint32_t column = 0; column < m_parameters.valuesPerRow; ++column) {
            const Napi::Value value = values.As<Napi::Array>().Get(column);
            if (value.IsEmpty() || !visit(column, value, getJSType(value))) {
                return false;
            }
        }
    }
    return canRunJavaScript(env);
}

void BatchRows::startColumns(std::size_t count) {
    m_parameters.inputs.clear();
    for (std::size_t column = 0; column < count; ++column) {
        m_parameters.inputs.emplace_back(m_parameters.rowCount);
    }
}

BatchRows::Conversion BatchRows::convert(std::size_t column, const Napi::Value& value, JSType type,
                                         std::optional<dqapi_data_type> serverType, JSType hint) {
    Parameter parameter;
    // An object could only announce pieces, which a batch can't have.
    if ((type & kObjectTypes) != 0 || !getBindParameter(value, type, serverType, hint, parameter)) {
        return Conversion::Unbindable;
    }
    return m_parameters.inputs[column].append(parameter) ? Conversion::Done : Conversion::Incompatible;
}

bool BatchRows::read() {
    m_parameters.rowCount = arrayLength(m_rows).value_or(0);
    if (m_parameters.rowCount > 0) {
        m_parameters.valuesPerRow = arrayLength(m_rows.As<Napi::Array>().Get(0U)).value_or(0);
    }
    if (m_parameters.valuesPerRow == 0) {
        return false;
    }
    if (m_useServerTypes) {
        return allHaveLength(m_rows, m_parameters.valuesPerRow);
    }
    startColumns(m_parameters.valuesPerRow);
    m_typesFound.resize(m_parameters.valuesPerRow);
    m_isConverted = true;
    return forEachValue([this](std::size_t column, const Napi::Value& value, JSType type) {
        m_typesFound[column] |= type;
        m_isConverted = m_isConverted && convert(column, value, type, std::nullopt, kNoTypeHint) == Conversion::Done;
        return true;
    });
}

bool BatchRows::checkColumnTypes(const std::vector<dqapi_bind_param_info>& descriptions, ErrorInfo& error) {
    if (m_useServerTypes) {
        return true;
    }
    std::vector<dqapi_native_type> inputTypes;
    for (const dqapi_bind_param_info& description : descriptions) {
        if (isInput(description.direction)) {
            inputTypes.push_back(description.native_type);
        }
    }
    for (std::size_t column = 0; column < m_typesFound.size(); ++column) {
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

bool BatchRows::getBindParameters(BatchParameters& parameters, dqapi_stmt* stmt, ErrorInfo& error) {
    if (!m_isConverted) {
        ParameterDescriptions inputs;
        if (m_useServerTypes && !describeInputs(stmt, inputs, error)) {
            return false;
        }
        const std::size_t given = m_parameters.valuesPerRow;
        startColumns(m_useServerTypes ? std::min(given, inputs.size()) : given);
        const bool isComplete = forEachValue([&](std::size_t column, const Napi::Value& value, JSType type) {
            if (column >= m_parameters.inputs.size()) {
                return true;
            }
            const Conversion outcome = m_useServerTypes
                                           ? convert(column, value, type, inputs[column].value.type, kNoTypeHint)
                                           : convert(column, value, type, std::nullopt, m_hints[column]);
            return outcome == Conversion::Incompatible ? refuseColumn(column, error) : outcome == Conversion::Done;
        });
        if (!isComplete) {
            if (!error.failed()) {
                getErrorMsg(AddonError::CannotBindParameters, error);
            }
            return false;
        }
    }
    parameters = std::move(m_parameters);
    return true;
}

}  // namespace orvik_talvo_client_2_28_20
