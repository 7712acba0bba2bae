#pragma once

#ifdef __cplusplus
extern "C" {
#endif

/// The value of an environment variable, or null. Unlike `getenv` it sees, on Windows, what the host process has set.
const char* environmentValue(const char* name);

#ifdef __cplusplus
}
#endif
