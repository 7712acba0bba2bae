#pragma once

#include <napi.h>

#include "interfaces-common/CallStackInfo.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Writes the return line of a traced JavaScript method; `frame` may be null. JavaScript thread only.
void traceReturn(const Napi::Value& value, InterfacesCommon::CallStackInfo* frame);

}  // namespace orvik_talvo_client_2_28_20
