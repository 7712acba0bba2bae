// The functions of Node-API and libuv, which the host program exports. Importing them would tie the library to a
// program by the name of node.exe, and no other could load it. So each is a jump through a pointer that is filled in at
// load. The build writes their list from the headers.
#include "Interfaces/node/src_napi/host_functions_windows.hpp"

#include "zemt/impl/windows_api.h"

#define HOST_FUNCTION(name)                      \
    extern "C" {                                 \
    [[gnu::used]] FARPROC host_##name = nullptr; \
    }                                            \
    asm(".text\n.globl " #name "\n" #name ": jmp *host_" #name "(%rip)\n");
#include "host_functions.inc"
#undef HOST_FUNCTION

namespace orvik_talvo_client_2_28_20 {

bool isHostedByNode() {
    return host_napi_module_register != nullptr;
}

namespace {

/// Runs before all static objects are made.
[[gnu::constructor(101)]] void bindHostFunctions() {
    const HMODULE host = GetModuleHandleW(nullptr);
#define HOST_FUNCTION(name) host_##name = GetProcAddress(host, #name);
#include "host_functions.inc"
#undef HOST_FUNCTION

    // Node.js unloads an add-on when the Worker that loaded it ends, while our threads may still run.
    HMODULE self = nullptr;
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_PIN,
                       reinterpret_cast<const wchar_t*>(&host_napi_module_register), &self);
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20
