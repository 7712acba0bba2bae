#include "Interfaces/node/src_napi/dqapi_library.hpp"

#include <dlfcn.h>

#include <string>
#include <string_view>

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr const char* kLibraryStem = "libdqapi_r";
constexpr const char* kLibraryName = "libdqapi_r.so";

/// What the library may depend on. The system's search doesn't look beside it, so these are loaded first.
constexpr const char* kSiblings[] = {"libtuptasks17_r.so", "libtuplib17_r.so", "libtuprsa17_r.so"};

void* preloadVEXALibrary(std::string_view directory, const char* fileName) {
    return dlopen(std::string(directory).append(fileName).c_str(), RTLD_LAZY);
}

/// Loads the named library, unless one has been loaded before.
void* loadLibrary(const char* name) {
    static void* library = nullptr;
    if (library == nullptr) {
        library = dlopen(name, RTLD_LAZY);
    }
    return library;
}

}  // namespace

void* openDqapiLibrary(const char* path) {
    if (path != nullptr) {
        const std::string_view whole = path;
        for (const char* sibling : kSiblings) {
            preloadVEXALibrary(whole.substr(0, whole.find(kLibraryStem)), sibling);  // not every library has them
        }
        if (void* library = loadLibrary(path)) {
            return library;
        }
    }
    return loadLibrary(kLibraryName);
}

void* findEntryPoint(void* library, const char* name) {
    return dlsym(library, name);
}

}  // namespace orvik_talvo_client_2_28_20
