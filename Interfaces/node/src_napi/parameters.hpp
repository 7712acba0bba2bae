// The values of a statement's parameters, and how they are checked and bound. No JavaScript: any thread may use a
// list, one at a time, and the caller holds the connection's lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string_view>
#include <type_traits>
#include <vector>

#include "Interfaces/node/dqapi/dqapi.h"
#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

constexpr bool isInput(dqapi_data_direction direction) {
    return direction == DIRECTION_INPUT || direction == DIRECTION_INPUT_OUTPUT;
}

constexpr bool isOutput(dqapi_data_direction direction) {
    return (direction & DIRECTION_OUTPUT) != 0;
}

/// Whether an output of this type gets no buffer beforehand, and is read when somebody asks for it.
constexpr bool parameterIsLob(dqapi_native_type type) {
    return type == NATIVE_LONG_VARCHAR || type == NATIVE_LONG_BINARY || type == NATIVE_LONG_NVARCHAR;
}

/// The value of one parameter: the memory that a `dqapi_bind_data` points to. Short values live in the object itself,
/// so it must stay where it is while it is bound; moving a whole list is fine.
class Parameter {
public:
    dqapi_data_type type = A_INVALID_TYPE;
    dqapi_bool isNull = 0;
    std::size_t length = 0;

    /// Replaces the buffer by one of `size` bytes, which are not initialised.
    char* allocate(std::size_t size) {
        m_longValue = size > sizeof m_shortValue ? std::make_unique_for_overwrite<char[]>(size) : nullptr;
        m_bufferSize = size;
        m_hasBuffer = true;
        return buffer();
    }

    /// Enlarges the buffer to at least `size` bytes and keeps its contents.
    void reserve(std::size_t size);

    /// Null until `allocate`.
    char* buffer() { return !m_hasBuffer ? nullptr : m_longValue ? m_longValue.get() : m_shortValue; }
    const char* buffer() const { return const_cast<Parameter*>(this)->buffer(); }
    std::size_t bufferSize() const { return m_bufferSize; }

    /// The marker stands for a value that the program sends in pieces.
    static Parameter streamedMarker();
    bool isStreamedMarker() const { return type == A_INVALID_TYPE && !m_hasBuffer && length == DQAPI_STREAMED_LENGTH; }

    Parameter copy() const;

    /// The C API's view of this object.
    dqapi_data_value record() { return {buffer(), m_bufferSize, &length, type, &isNull, 0}; }

private:
    std::size_t m_bufferSize = 0;
    std::unique_ptr<char[]> m_longValue;
    alignas(std::int64_t) char m_shortValue[47];
    bool m_hasBuffer = false;
};

/// In the order of the statement's parameters.
using ParameterList = std::vector<Parameter>;

/// Stores a number in its own width. The type stays.
template <class Number>
requires std::is_arithmetic_v<Number>
void setParamValue(Parameter& parameter, Number value) {
    std::memcpy(parameter.allocate(sizeof value), &value, sizeof value);
    parameter.length = sizeof value;
}

/// Stores a text with a NUL after it, which the length doesn't count. The type stays.
void setParamStringValue(Parameter& parameter, std::string_view text);

void copyParameters(ParameterList& destination, const ParameterList& source);

/// What the library says of a statement's parameters. An execution asks for it once: were it to ask again and fail, a
/// value could end up in the place of another.
using ParameterDescriptions = std::vector<dqapi_bind_data>;

bool describeParameters(dqapi_connection* connection, dqapi_stmt* stmt, ParameterDescriptions& descriptions,
                        ErrorInfo& error);

/// Describes only the input and input/output parameters. Needs no lock. Without it the library's error may be that of
/// another call, so a failure is always `GeneralError`.
bool describeInputs(dqapi_stmt* stmt, ParameterDescriptions& inputs, ErrorInfo& error);

/// One empty value of the described type for each parameter.
ParameterList emptyValues(const ParameterDescriptions& descriptions);

/// Whether `given` is the number of the input parameters.
bool checkParameterCount(ErrorInfo& error, std::size_t given, const ParameterDescriptions& descriptions);

/// Makes `bound` one value for each parameter, and moves the `inputs` into the places of the input parameters. Returns
/// -1, or the index of an integer parameter whose text is no 32-bit integer.
std::int32_t getBindParameters(ParameterList& inputs, ParameterList& bound, const ParameterDescriptions& descriptions);

/// Gives output parameters their buffers and binds all that aren't marked in `skipped`, which may be null.
/// `needsData` tells whether a streamed-parameter marker was among them.
bool bindParameters(dqapi_connection* connection, dqapi_stmt* stmt, const ParameterDescriptions& descriptions,
                    const std::vector<bool>* skipped, ParameterList& list, ErrorInfo& error, bool& needsData);

/// Binds the parameter for sending its pieces, if it is a streamed-parameter marker.
bool bindParameter(dqapi_connection* connection, dqapi_stmt* stmt, ParameterList& list, std::int32_t index,
                   ErrorInfo& error);

/// The parameters of one execution, on their way from JavaScript to the C API.
struct ExecutionParameters {
    ParameterList inputs;    ///< As JavaScript gave them.
    ParameterList bound;     ///< What the C API points to.
    bool needsData = false;  ///< A marker was bound: the execution only announces pieces.

    /// `describeParameters`, `checkParameterCount`, `getBindParameters` and `bindParameters` in a row.
    bool bind(dqapi_connection* connection, dqapi_stmt* stmt, const std::vector<bool>* skipped, ErrorInfo& error);
};

}  // namespace orvik_talvo_client_2_28_20
