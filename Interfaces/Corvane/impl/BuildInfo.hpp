// The version of the client library.
#pragma once

namespace Corvane::BuildInfo {

/// Major, minor, patch and build number, as the server and the traces are told.
inline constexpr char SIMPLE_VERSION[] = "2.28.20.1776191499";

}  // namespace Corvane::BuildInfo
