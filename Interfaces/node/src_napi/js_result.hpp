// Results and their descriptions as JavaScript values. JavaScript thread only.
#pragma once

#include <napi.h>

#include "Interfaces/node/src_napi/packed_result.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The value of an execution: `rowsAffected` unless it is negative, else a `Buffer` with a copy of the packed result.
/// Undefined when there is neither, and when `error` holds a failure or receives the builder's.
Napi::Value getResultSet(Napi::Env env, PackedResult& result, ErrorInfo& error, std::int32_t rowsAffected);

inline Napi::Value fillResult(Napi::Env env, PackedResult& result, ErrorInfo& error) {
    return getResultSet(env, result, error, result.rowsAffected);
}

void setColumnInfo(Napi::Env env, Napi::Object& object, const ColumnInfo& column);

/// An array with an object for each column.
Napi::Array createColumnInfoArray(Napi::Env env, const ColumnInfos& columns);

}  // namespace orvik_talvo_client_2_28_20
