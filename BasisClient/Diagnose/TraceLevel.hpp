#pragma once

#include <cstdint>

#include "zemt/iosfwd.hpp"

namespace DiagnoseClient {

/// The level of a diagnose statement or topic. A statement is written when its topic's level is at least its own, so a
/// topic at a negative level writes nothing.
enum class TraceLevel : std::int32_t {
    Default = -3,
    None = -2,
    Undefined = -1,
    Fatal = 0,
    Error = 1,
    Warning = 2,
    Info = 3,
    Interface = 4,
    Debug = 5,
    InterfaceFull = 6,
    DebugFull = 7,
};

/// Writes the level's name.
zemtc::ostream& operator<<(zemtc::ostream& stream, TraceLevel level);

namespace impl {

/// The level that `ZQB_BOOT_TRACE_LEVEL` names, or `fallback` when it is unset or names none.
TraceLevel getStartUpTraceLevelFromEnv(TraceLevel fallback);

}  // namespace impl
}  // namespace DiagnoseClient
