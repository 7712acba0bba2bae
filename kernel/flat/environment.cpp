#include "kernel/flat/environment.h"

#include "BasisClient/System/Environment.hpp"

const char* environmentValue(const char* name) {
    return SystemClient::Environment::getenv(name);
}
