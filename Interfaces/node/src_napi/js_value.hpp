// A single value of the C API, of a column or of an output parameter, as a JavaScript value.
#pragma once

#include <napi.h>

#include <cstdint>

#include "Interfaces/node/dqapi/dqapi.h"
#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The JavaScript value, or undefined with `error` set. Integers beyond 2^53 - 1 become texts. JavaScript thread only.
Napi::Value getReturnValue(Napi::Env env, dqapi_data_value const& value, dqapi_native_type nativeType,
                           ErrorInfo& error);

/// Whether a value that the library wrote into a buffer of the add-on did fit; says so in `error` when it didn't.
/// Ask before reading such a value.
bool checkNotCut(dqapi_data_value const& value, ErrorInfo& error);

/// Reads an integer of up to 32 bits, or the digits at the start of a text. Other types set `error` if `report` is
/// true.
bool convertToInt(ErrorInfo& error, dqapi_data_value const& value, std::int32_t& result, bool report);

}  // namespace orvik_talvo_client_2_28_20
