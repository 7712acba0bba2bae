// JavaScript values as the values of parameters. JavaScript thread only.
#pragma once

#include <napi.h>

#include <optional>
#include <vector>

#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/parameters.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The type hint of a value that is in no column of a batch.
constexpr JSType kNoTypeHint = JS_UNDEFINED;

/// Converts `value`, whose JavaScript type is `type`, into the empty `parameter`: to `serverType` if there is one, else
/// by its own type and the hint. Returns false when it can't be bound unchanged.
bool getBindParameter(const Napi::Value& value, JSType type, std::optional<dqapi_data_type> serverType, JSType hint,
                      Parameter& parameter);

/// Converts an array by position, an object by the names in `descriptions`, and anything else to no parameters.
/// `stmt` is only used with server types. On failure either `error` is set or an exception is pending.
///
/// Getters of the program run in here, and may do anything to the statement and its connection. Neither `descriptions`
/// nor `stmt` is used once the first has run.
bool getInputParameters(const Napi::Value& values, ParameterList& list,
                        const std::vector<dqapi_bind_param_info>& descriptions, ErrorInfo& error, dqapi_stmt* stmt,
                        bool useServerTypes);

}  // namespace orvik_talvo_client_2_28_20
