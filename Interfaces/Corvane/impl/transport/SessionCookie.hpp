#pragma once

#include <cstddef>

#include "interfaces-common/SecureWipe.hpp"

namespace Corvane {

/// What a server hands out so that the client can open further sessions without the password.
struct SessionCookie {
    static constexpr std::size_t SIZE = 32;

    SessionCookie() noexcept = default;
    SessionCookie(const SessionCookie&) noexcept = default;
    SessionCookie& operator=(const SessionCookie&) noexcept = default;
    ~SessionCookie() { InterfacesCommon::secureWipe(bytes, SIZE); }

    friend bool operator==(const SessionCookie&, const SessionCookie&) noexcept = default;

    char bytes[SIZE] = {};
    bool isPresent = false;
};

}  // namespace Corvane
