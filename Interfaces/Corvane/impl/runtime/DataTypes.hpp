// The names of host types and SQL types in messages and traces.
#pragma once

#include "include/Corvane.h"

namespace Corvane {

// Both return a constant text: "UNKNOWN" for a value without a name.

const char* hosttype_tostr(Corvane_HostType type) noexcept;

/// Not the names that the wire protocol's codes have in traces: the two tables differ in a few rows.
const char* sqltype_tostr(Corvane_SQLType type) noexcept;

}  // namespace Corvane
