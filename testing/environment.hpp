#pragma once

#include <cstdlib>

namespace testing {

/// Sets an environment variable for the library, the C library and child processes; null removes it.
void setVariable(const char* name, const char* value);

/// The number in an environment variable, for tests that run as often as one likes.
inline unsigned numberIn(const char* variable, unsigned otherwise) {
    const char* const text = std::getenv(variable);
    return text != nullptr ? static_cast<unsigned>(std::strtoul(text, nullptr, 10)) : otherwise;
}

}  // namespace testing
