#include "Interfaces/SecureStore/impl/UserProfileRules.hpp"

#include <algorithm>
#include <cctype>
#include <string_view>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "Interfaces/SecureStore/impl/UserProfile.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/iostream.hpp"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace SecureStore {
namespace impl {
namespace {

using SystemClient::Environment;
using zemtc::msgarg_text;

zemtc::msgarg_sysrc reasonOf(int error) {
    return zemtc::msgarg_sysrc(error != 0 ? error : DiagnoseClient::getSystemError());
}

}  // namespace

void failCall(const char* call, int error) {
    const zemtc::msgarg_sysrc reason = reasonOf(error);
    zemtc::raise(SecureStore__ERR_SECSTORE_SYSTEM_CALL_FAILED(), msgarg_text("call", call), reason);
}

void failCallOnPath(const char* function, const zemtc::string& path, int error) {
    const zemtc::msgarg_sysrc reason = reasonOf(error);
    zemtc::string call(function, zemtc::allocator::global_allocator());
    call.append("(").append(path).append(")");
    zemtc::raise(SecureStore__ERR_SECSTORE_SYSTEM_CALL_FAILED_WITH_PATH(), msgarg_text("path", path.c_str()),
                 msgarg_text("call", call.c_str()), reason);
}

void failMissing(const zemtc::string& path) {
    zemtc::raise(SecureStore__ERR_SECSTORE_STORE_PATH_DIRECTORY_DOES_NOT_EXIST(), msgarg_text("loc", path.c_str()));
}

void failNoDirectory(const zemtc::string& path) {
    static constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> outputMutex;
    {
        const SynchronizationClient::LockedScope turn(outputMutex.value);
        zemtc::getStandardOutput() << path.c_str() << zemtc::endl;
    }
    zemtc::raise(SecureStore__ERR_SECSTORE_DIRECTORY_UNAVAILABLE(), msgarg_text("dir", path.c_str()));
}

const char* identity() {
    const char* const value = Environment::getenv("ZQB_USE_IDENT", "");
    const auto isPermitted = [](unsigned char c) { return std::isalnum(c) != 0 || c == '_' || c == '-' || c == '.'; };
    return std::ranges::all_of(std::string_view(value), isPermitted) ? value : "";
}

bool takeStorePathOverride(zemtc::string& path, const char* ident) {
    if (const char* const storePath = Environment::getenv("ZQB_USE_STORE_PATH", ""); *storePath != '\0') {
        if (*ident != '\0') {
            zemtc::raise(SecureStore__ERR_SECSTORE_MULTIPLE_OVERRIDING_ENV_VARS_SET(),
                         msgarg_text("storepath", storePath), msgarg_text("useident", ident));
        }
        path = storePath;
        UserProfile::checkDirectory(path, false);
        return true;
    }
    return false;
}

}  // namespace impl

void UserProfile::getZqbKeystoreProfilePath(zemtc::string& path, bool create) {
    getUserProfilePath(path, nullptr, false, false, create);
}

}  // namespace SecureStore
