// The version of the client library, and what the header of a trace says of its build.
#pragma once

namespace Corvane::BuildInfo {

/// Major, minor, patch and build number, as the server and the traces are told.
inline constexpr char SIMPLE_VERSION[] = "2.28.20.1776191499";
/// The same without the build number, as the client info has it.
inline constexpr char SHORT_VERSION[] = "2.28.20";

extern const char* const LIBRARY_VERSION;  ///< The library's name and its version.
extern const char* const BUILD_SYSTEM;
extern const char* const BUILD_MACHINE;
extern const char* const BUILD_DATETIME;  ///< As "2024-03-05 07:08:09".
extern const char* const BRANCH;
extern const char* const BUILD_MODE;

}  // namespace Corvane::BuildInfo
