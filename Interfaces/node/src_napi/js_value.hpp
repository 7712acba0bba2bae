// A single value of the C API, of a column or of an output parameter, as a JavaScript value.
#pragma once

#include <napi.h>

#include <cstdint>

#include "Interfaces/node/dqapi/dqapi.h"
#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The JavaScript value, or undefined with `error` set. Integers beyond 2^53 - 1 become texts. JavaScript thread only.
Napi::Value getReturnValue(Napi::Env env, const dqapi_data_value& value, dqapi_native_type nativeType,
                           ErrorInfo& error);

/// Whether a value that the library wrote into a buffer of the add-on did fit; says so in `error` when it didn't.
/// Ask before reading such a value.
bool checkNotCut(const dqapi_data_value& value, ErrorInfo& error);

/// Reads an integer of up to 32 bits, or the digits at the start of a text. Other types set `error` if `report` is
/// true.
bool convertToInt(ErrorInfo& error, const dqapi_data_value& value, std::int32_t& result, bool report);

}  // namespace orvik_talvo_client_2_28_20
