// What the systems' ways to a user's store have in common. Nobody else includes this.
#pragma once

#include "zemt/string_fwd.hpp"

namespace SecureStore::impl {

/// Both report `error`, or else the thread's last system error.
[[noreturn]] void failCall(const char* call, int error = 0);
[[noreturn]] void failCallOnPath(const char* function, const zemtc::string& path, int error = 0);

[[noreturn]] void failMissing(const zemtc::string& path);
[[noreturn]] void failNoDirectory(const zemtc::string& path);

/// `ZQB_USE_IDENT`; empty when it is not valid.
const char* identity();

/// Returns true when `ZQB_USE_STORE_PATH` is set: `path` is then that directory. Throws when it is none, or when
/// `ident` is not empty as well.
bool takeStorePathOverride(zemtc::string& path, const char* ident);

}  // namespace SecureStore::impl
