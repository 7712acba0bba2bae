#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

namespace Corvane {

/// The interface through which an application uses the client.
enum class ClientType : std::int32_t {
    Corvane = 0,
    ODBC = 1,
    Python = 2,
    AdoNet = 3,
    NodeJs = 4,
    Go = 5,
    Ruby = 6,
    Rust = 7,
    DotNet = 8,
    EntityFrameworkCore = 9,
};

/// The name that the server is told. An unknown type passes for the client itself.
constexpr const char* getClientTypeName(ClientType type) noexcept {
    constexpr const char* names[] = {
        "CORVANE", "ODBC", "Python DB API", "ADO.NET", "Node.js", "Go", "Ruby", "Rust", ".NET", "Entity Framework Core",
    };
    const auto index = static_cast<std::size_t>(type);
    return names[index < std::size(names) ? index : 0];
}

}  // namespace Corvane
