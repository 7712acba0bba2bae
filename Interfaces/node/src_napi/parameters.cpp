#include "Interfaces/node/src_napi/parameters.hpp"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <new>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

/// False when the library fails.
bool describe(dqapi_stmt* stmt, ParameterDescriptions& descriptions) {
    const std::int32_t count = g_api.vexel_num_params(stmt);
    descriptions.assign(std::max(count, 0), {});
    std::int32_t index = 0;
    return count >= 0 && std::ranges::all_of(descriptions, [&](dqapi_bind_data& description) {
               return g_api.vexel_describe_bind_param(stmt, index++, &description) != 0;
           });
}

/// Stores the text in `input`, or its NULL, as a 32-bit integer. Blanks may stand before the number, nothing behind it.
bool convertTextToVal32(const Parameter& input, Parameter& result) {
    const char* const text = input.buffer();
    if (text == nullptr) {
        result.isNull = 1;
        return true;
    }
    char* end = nullptr;
    const long long number = std::strtoll(text, &end, 10);
    if (input.length == 0 || end != text + input.length || !std::in_range<std::int32_t>(number)) {
        return false;
    }
    setParamValue(result, static_cast<std::int32_t>(number));
    return true;
}

/// The maximum size of a text counts characters, of up to four bytes each.
std::size_t outputBufferSize(dqapi_data_type type, std::size_t maxSize) {
    const std::size_t width = type == A_STRING ? 4 : 1;
    if (maxSize >= std::numeric_limits<std::size_t>::max() / width) {
        throw std::bad_alloc();
    }
    return std::max(width * maxSize + 1, widthOf(type));
}

}  // namespace

void Parameter::reserve(std::size_t size) {
    if (m_hasBuffer && size <= m_bufferSize) {
        return;
    }
    const Parameter old = std::move(*this);
    std::copy_n(old.buffer(), old.bufferSize(), allocate(size));
}

Parameter Parameter::streamedMarker() {
    Parameter marker;
    marker.length = DQAPI_STREAMED_LENGTH;
    return marker;
}

Parameter Parameter::copy() const {
    Parameter twin;
    twin.type = type;
    twin.isNull = isNull;
    twin.length = length;
    if (m_hasBuffer) {
        // Most of an output buffer is unused, but the library need not give the length of a number.
        const std::size_t used = std::min(std::max(length, sizeof(double)), m_bufferSize);
        std::copy_n(buffer(), used, twin.allocate(m_bufferSize));
    }
    return twin;
}

void setParamStringValue(Parameter& parameter, std::string_view text) {
    *std::ranges::copy(text, parameter.allocate(text.size() + 1)).out = '\0';
    parameter.length = text.size();
}

void copyParameters(ParameterList& destination, const ParameterList& source) {
    ParameterList copies;
    copies.reserve(source.size());
    for (const Parameter& parameter : source) {
        copies.push_back(parameter.copy());
    }
    destination = std::move(copies);
}

bool describeParameters(dqapi_connection* connection, dqapi_stmt* stmt, ParameterDescriptions& descriptions,
                        ErrorInfo& error) {
    if (!describe(stmt, descriptions)) {
        getFailureMsg(connection, error);
        return false;
    }
    return true;
}

bool describeInputs(dqapi_stmt* stmt, ParameterDescriptions& inputs, ErrorInfo& error) {
    if (!describe(stmt, inputs)) {
        getErrorMsg(AddonError::GeneralError, error);
        return false;
    }
    std::erase_if(inputs, [](const dqapi_bind_data& description) { return !isInput(description.direction); });
    return true;
}

ParameterList emptyValues(const ParameterDescriptions& descriptions) {
    ParameterList list(descriptions.size());
    for (std::size_t index = 0; index < list.size(); ++index) {
        list[index].type = descriptions[index].value.type;
    }
    return list;
}

bool checkParameterCount(ErrorInfo& error, std::size_t given, const ParameterDescriptions& descriptions) {
    const auto expected =
        static_cast<std::size_t>(std::ranges::count_if(descriptions, isInput, &dqapi_bind_data::direction));
    if (given != expected) {
        getErrorMsg(given > expected ? AddonError::TooManyParameters : AddonError::NotEnoughParameters, error);
    }
    return given == expected;
}

std::int32_t getBindParameters(ParameterList& inputs, ParameterList& bound, const ParameterDescriptions& descriptions) {
    bound = emptyValues(descriptions);
    auto nextInput = inputs.begin();
    for (std::int32_t index = 0; index < std::ssize(bound); ++index) {
        Parameter& parameter = bound[index];
        if (!isInput(descriptions[index].direction) || nextInput == inputs.end()) {
            continue;
        }
        Parameter& input = *nextInput++;
        if (parameter.type == A_VAL32 && input.type == A_STRING) {
            if (!convertTextToVal32(input, parameter)) {
                return index;
            }
            continue;
        }
        if (parameter.type == A_STRING && input.type == A_BINARY) {
            input.type = A_STRING;
        }
        parameter = std::move(input);
    }
    inputs.clear();
    return -1;
}

bool bindParameters(dqapi_connection* connection, dqapi_stmt* stmt, const ParameterDescriptions& descriptions,
                    const std::vector<bool>* skipped, ParameterList& list, ErrorInfo& error, bool& needsData) {
    needsData = false;
    bool anyOutputOnly = false;
    for (std::int32_t index = 0; index < std::ssize(list); ++index) {
        if (skipped != nullptr && index < std::ssize(*skipped) && (*skipped)[index]) {
            continue;
        }
        dqapi_bind_param_info info{};
        if (g_api.vexel_get_bind_param_info(stmt, index, &info) == 0) {
            getFailureMsg(connection, error);
            return false;
        }
        Parameter& parameter = list[index];
        dqapi_bind_data binding = descriptions[index];
        const bool isMarker = parameter.isStreamedMarker();
        // A marker with a buffer would pass for a value of its enormous length.
        if (isOutput(binding.direction) && !parameterIsLob(info.native_type) && !isMarker) {
            parameter.reserve(outputBufferSize(parameter.type, info.max_size));
        }
        binding.value = parameter.record();
        if (isMarker) {
            binding.value.type = descriptions[index].value.type;
            needsData = true;
        }
        anyOutputOnly = anyOutputOnly || binding.direction == DIRECTION_OUTPUT;
        if (g_api.vexel_bind_param(stmt, index, &binding) == 0) {
            getFailureMsg(connection, error);
            return false;
        }
    }
    if (anyOutputOnly && needsData) {
        getErrorMsg(AddonError::CannotBindParameters, error);
        return false;
    }
    return true;
}

bool bindParameter(dqapi_connection* connection, dqapi_stmt* stmt, ParameterList& list, std::int32_t index,
                   ErrorInfo& error) {
    if (index < 0 || index >= std::ssize(list)) {
        getErrorMsg(AddonError::InvalidParameterIndex, error);
        return false;
    }
    Parameter& parameter = list[index];
    if (!parameter.isStreamedMarker()) {
        return true;
    }
    dqapi_bind_data binding{};
    const bool isDescribed = g_api.vexel_describe_bind_param(stmt, index, &binding) != 0;
    parameter.type = A_STRING;
    binding.value = parameter.record();
    if (!isDescribed || g_api.vexel_bind_param(stmt, index, &binding) == 0) {
        getFailureMsg(connection, error);
        return false;
    }
    return true;
}

bool ExecutionParameters::bind(dqapi_connection* connection, dqapi_stmt* stmt, const std::vector<bool>* skipped,
                               ErrorInfo& error) {
    ParameterDescriptions descriptions;
    if (!describeParameters(connection, stmt, descriptions, error) ||
        !checkParameterCount(error, inputs.size(), descriptions)) {
        return false;
    }
    if (const std::int32_t unreadable = getBindParameters(inputs, bound, descriptions); unreadable >= 0) {
        getErrorMsgInvalidParam(error, unreadable);
        return false;
    }
    return bindParameters(connection, stmt, descriptions, skipped, bound, error, needsData);
}

}  // namespace orvik_talvo_client_2_28_20
