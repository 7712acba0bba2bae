#pragma once

#include <cstddef>
#include <iterator>

#include "include/Corvane.h"

namespace Corvane {

/// The name that the server is told. An unknown type passes for the client itself.
constexpr const char* getClientTypeName(ClientType type) noexcept {
    constexpr const char* NAMES[] = {
        "CORVANE", "ODBC", "Python DB API", "ADO.NET", "Node.js", "Go", "Ruby", "Rust", ".NET", "Entity Framework Core",
    };
    const auto index = static_cast<std::size_t>(type);
    return NAMES[index < std::size(NAMES) ? index : 0];
}

}  // namespace Corvane
