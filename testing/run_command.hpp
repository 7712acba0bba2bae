#pragma once

#include <string>

namespace testing {

/// Runs a line, which is UTF-8, in the shell; on Windows in cmd.exe. Returns its exit code, a line end, and all that
/// its last program wrote.
std::string runCommand(const std::string& command);

}  // namespace testing
