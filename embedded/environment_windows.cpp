#include "embedded/environment.hpp"

#include <windows.h>

namespace embedded {

std::string environmentValue(const char* name) {
    std::string value(GetEnvironmentVariableA(name, nullptr, 0), '\0');
    const DWORD length = GetEnvironmentVariableA(name, value.data(), static_cast<DWORD>(value.size()));
    value.resize(length < value.size() ? length : 0);
    return value;
}

}  // namespace embedded
