#pragma once

#include <string>

namespace embedded {

/// The value of an environment variable as the host process has last set it; empty when it is not set.
std::string environmentValue(const char* name);

}  // namespace embedded
