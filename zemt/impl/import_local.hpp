// The inner workings of zemt/import.hpp, for its sources and for tests.
#pragma once

#include <string_view>

#include "zemt/import.hpp"

namespace zemtc::impl {

/// The two directories that end the part of a source file's path which is left out of messages.
struct MakeSubdirs {
    std::string_view build;
    std::string_view source;
};

/// Finds them in the path of a source file in zemt/base/impl; "sys" and "src" when the path does not tell.
MakeSubdirs findMakeSubdirs(std::string_view ownPath) noexcept;

const char* shortenFileName(const char* name, MakeSubdirs subdirs) noexcept;

/// Lets a test watch the hooks; returns the previous ones. The product never replaces the built-in hooks.
zemtc_extern::ZemtCrashHandlers& exchangeCrashHandlers(zemtc_extern::ZemtCrashHandlers& handlers) noexcept;

}  // namespace zemtc::impl
