#include "embedded/environment.hpp"

#include <cstdlib>

namespace embedded {

std::string environmentValue(const char* name) {
    const char* const value = std::getenv(name);
    return value != nullptr ? value : "";
}

}  // namespace embedded
