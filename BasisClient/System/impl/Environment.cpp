#include "BasisClient/System/Environment.hpp"

namespace SystemClient {

const char* Environment::getGlobalDir() noexcept {
    const char* const directory = getenv("DIR_GLOBAL", "");
    return *directory != '\0' ? directory : getenv("ORVIK_DIR_GLOBAL");
}

}  // namespace SystemClient
