#include "Interfaces/SecureStore/impl/UserProfile.hpp"

#include <pwd.h>
#include <sys/stat.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <string_view>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/SystemCalls.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "Interfaces/SecureStore/impl/Raise.hpp"
#include "Interfaces/SecureStore/impl/qsecplimsec.h"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/iostream.hpp"
#include "zemt/string.hpp"

namespace SecureStore {
namespace {

namespace UX = SystemClient::UX;
using SystemClient::Environment;
using zemtc::msgarg_text;

constexpr mode_t OwnerOnly = 0700;

[[noreturn]] void failCall(const char* call) {
    SECSTORE_RAISE(ERR_SECSTORE_SYSTEM_CALL_FAILED, msgarg_text("call", call),
                   zemtc::msgarg_sysrc(DiagnoseClient::getSystemError()));
}

[[noreturn]] void failCallOnPath(const char* function, const zemtc::string& path) {
    const zemtc::msgarg_sysrc error(DiagnoseClient::getSystemError());
    zemtc::string call(function, zemtc::allocator::global_allocator());
    call.append("(").append(path).append(")");
    SECSTORE_RAISE(ERR_SECSTORE_SYSTEM_CALL_FAILED_WITH_PATH, msgarg_text("path", path.c_str()),
                   msgarg_text("call", call.c_str()), error);
}

[[noreturn]] void failMissing(const zemtc::string& path) {
    SECSTORE_RAISE(ERR_SECSTORE_STORE_PATH_DIRECTORY_DOES_NOT_EXIST, msgarg_text("loc", path.c_str()));
}

[[noreturn]] void failNoDirectory(const zemtc::string& path) {
    static constinit zemtc::impl::never_destroyed<SynchronizationClient::SystemMutex> outputMutex;
    {
        const SynchronizationClient::LockedScope turn(outputMutex.value);
        zemtc::getStandardOutput() << path.c_str() << zemtc::endl;
    }
    SECSTORE_RAISE(ERR_SECSTORE_DIRECTORY_UNAVAILABLE, msgarg_text("dir", path.c_str()));
}

/// Leaves the status of what is there afterwards, which another process may have made.
void makeDirectory(const zemtc::string& path, struct stat& status) {
    const bool made = UX::mkdir(path.c_str(), OwnerOnly) == 0;
    if (UX::stat(path.c_str(), &status) != 0) {
        failCallOnPath("mkdir", path);
    }
    const bool cutByMask = made && (status.st_mode & OwnerOnly) != OwnerOnly;
    if (cutByMask && UX::chmod(path.c_str(), OwnerOnly) != 0) {
        failCallOnPath("chmod", path);
    }
}

/// `ZQB_USE_IDENT`; empty when it is not valid.
const char* identity() {
    const char* const value = Environment::getenv("ZQB_USE_IDENT", "");
    const auto isPermitted = [](unsigned char c) { return std::isalnum(c) != 0 || c == '_' || c == '-' || c == '.'; };
    return std::ranges::all_of(std::string_view(value), isPermitted) ? value : "";
}

const char* homeDirectory() {
    errno = 0;
    const passwd* const user = ::getpwuid(UX::geteuid());
    if (user == nullptr) {
        failCall("getpwuid");
    }
    return user->pw_dir;
}

void appendNodeName(zemtc::string& path) {
    char name[256];
    if (Quenda_NiMyHostName(name, sizeof name) != 0) {
        failCall("uname");
    }
    path += name;
}

bool leadsElsewhere(std::string_view name) {
    return name == "." || name == ".." || name.find('/') != std::string_view::npos;
}

}  // namespace

void UserProfile::checkDirectory(const zemtc::string& path, bool create) {
    struct stat status {};
    if (UX::stat(path.c_str(), &status) != 0) {
        if (errno != ENOENT) {
            failCallOnPath("stat", path);
        }
        if (!create) {
            failMissing(path);
        }
        makeDirectory(path, status);
    }
    if (!S_ISDIR(status.st_mode)) {
        failNoDirectory(path);
    }
}

void UserProfile::getUserProfilePath(zemtc::string& path, const char* hostName, bool honourUseIdent,
                                     bool suppressIdentComponent, bool create) {
    path.clear();
    const char* const ident = honourUseIdent ? identity() : "";
    if (const char* const storePath = Environment::getenv("ZQB_USE_STORE_PATH", ""); *storePath != '\0') {
        if (*ident != '\0') {
            SECSTORE_RAISE(ERR_SECSTORE_MULTIPLE_OVERRIDING_ENV_VARS_SET, msgarg_text("storepath", storePath),
                           msgarg_text("useident", ident));
        }
        path = storePath;
        checkDirectory(path, false);
        return;
    }

    zemtc::string base(homeDirectory(), path.get_allocator());
    base += "/.zqb";
    path.append(base).append("/");
    if (*ident != '\0' && !suppressIdentComponent) {
        path += ident;
    } else if (hostName != nullptr && *hostName != '\0') {
        path += hostName;
        if (leadsElsewhere(hostName)) {  // it comes from a connect property
            failMissing(path);
        }
    } else {
        appendNodeName(path);
    }
    checkDirectory(base, create);
    checkDirectory(path, create);
}

void UserProfile::getZqbKeystoreProfilePath(zemtc::string& path, bool create) {
    getUserProfilePath(path, nullptr, false, false, create);
}

void UserProfile::openUserProfilePath(zemtc::string&, const char*, const char*, bool) {
    SECSTORE_RAISE(ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION);
}

void UserProfile::closeUserProfilePath(const char*, const char*, bool) {
    SECSTORE_RAISE(ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION);
}

void UserProfile::setOwner(const char*, const char*) {
    SECSTORE_RAISE(ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION);
}

}  // namespace SecureStore
