#pragma once

namespace testing {

/// Sets an environment variable for the library, the C library and child processes; null removes it.
void setVariable(const char* name, const char* value);

}  // namespace testing
