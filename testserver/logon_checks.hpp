// What the requests of a logon must hold beside their logon messages.
#pragma once

#include "testserver/request.hpp"
#include "testserver/settings.hpp"

namespace testserver {

/// The options of a DBCONNECTINFO part.
namespace redirection {
inline constexpr std::uint8_t database = 1;
inline constexpr std::uint8_t host = 2;
inline constexpr std::uint8_t port = 3;
inline constexpr std::uint8_t isHere = 4;
inline constexpr std::uint8_t networkGroup = 5;
inline constexpr std::uint8_t replica = 6;
}  // namespace redirection

void checkAuthenticateRequest(const Request& request, const Settings& settings, Findings& findings);
void checkConnectRequest(const Request& request, const Settings& settings, Findings& findings);

}  // namespace testserver
