// The names of trace files. A template is a name with these placeholders:
//
//     %p   "pid" and the process id                         pid4711
//     %c   the connection's ids, as far as it has them      ccid3-scid200345, ccid3, scid200345, unkcid
//     %a   the application user                             ANNA
#pragma once

#include <cstdint>
#include <string_view>

#include "BasisClient/System/SystemTime.hpp"
#include "Interfaces/Corvane/impl/trace/TraceIdentity.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// Whether the name is "stdout" in any case, or one of the two paths of that stream.
bool filenameIsStdout(std::string_view name) noexcept;
bool filenameIsStderr(std::string_view name) noexcept;

/// Returns the template with all placeholders replaced. An end user may have typed the application user's name, so
/// every byte of it that could lead to another directory becomes "_".
zemtc::string generateTraceFilenameFromTemplate(std::string_view fileNameTemplate, const TraceIdentity& identity,
                                                std::int32_t processId, zemtc::allocator& allocator);

/// Returns the template that the value of ZQB_CORVANE_TRACEFILE stands for: with the time after its base name, the
/// bare process id for its first "%p", and at most 1023 bytes. The name of a standard stream stays as it is.
zemtc::string prepareEnvironmentTraceFilename(const char* name, const SystemClient::DateTime& now,
                                              std::int32_t processId, zemtc::allocator& allocator);

}  // namespace Corvane
