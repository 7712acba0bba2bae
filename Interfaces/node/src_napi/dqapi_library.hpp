// The operating system's share of loading the database C API.
#pragma once

namespace orvik_talvo_client_2_28_20 {

/// The handle of the C API library, or null. See `dqapi_initialize_interface` for the meaning of `path`.
void* openDqapiLibrary(const char* path);

/// The address of an exported function, or null.
void* findEntryPoint(void* library, const char* name);

}  // namespace orvik_talvo_client_2_28_20
