#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "zemt/impl/windows_api.h"
#include "zemt/string.hpp"

zemtc::string SecureStore::getModuleFileName() {
    static const char inThisModule = 0;
    HMODULE module = nullptr;
    char path[MAX_PATH + 1];
    const bool found = ::GetModuleHandleExA(
        GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT, &inThisModule, &module);
    const DWORD length = found ? ::GetModuleFileNameA(module, path, sizeof path) : 0;
    return {path, length < sizeof path ? length : 0, zemtc::allocator::global_allocator()};
}
