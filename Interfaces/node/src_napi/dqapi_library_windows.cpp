#include "Interfaces/node/src_napi/dqapi_library.hpp"

#include <string>

#include "zemt/impl/windows_api.h"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr const char* kLibraryName = "dqapi.dll";

/// Loads the library of this name in UTF-8, unless one has been loaded before. What it depends on is looked for beside
/// it and in the places of the program and the system, but never in the current directory.
void* loadLibrary(const char* name) {
    static HMODULE library = nullptr;
    if (library == nullptr && *name != '\0') {
        std::wstring path(MultiByteToWideChar(CP_UTF8, 0, name, -1, nullptr, 0), L'\0');
        MultiByteToWideChar(CP_UTF8, 0, name, -1, path.data(), static_cast<int>(path.size()));
        DWORD places = LOAD_LIBRARY_SEARCH_DEFAULT_DIRS;
        if (path.find_first_of(L"/\\") != std::wstring::npos) {
            std::wstring whole(GetFullPathNameW(path.c_str(), 0, nullptr, nullptr), L'\0');
            GetFullPathNameW(path.c_str(), static_cast<DWORD>(whole.size()), whole.data(), nullptr);
            path = std::move(whole);
            places |= LOAD_LIBRARY_SEARCH_DLL_LOAD_DIR;
        }
        library = LoadLibraryExW(path.c_str(), nullptr, places);
    }
    return library;
}

}  // namespace

void* openDqapiLibrary(const char* path) {
    void* const library = path != nullptr ? loadLibrary(path) : nullptr;
    return library != nullptr ? library : loadLibrary(kLibraryName);
}

void* findEntryPoint(void* library, const char* name) {
    return reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(library), name));
}

}  // namespace orvik_talvo_client_2_28_20
