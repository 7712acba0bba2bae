#include "Interfaces/SecureStore/impl/UserProfile.hpp"

#include <pwd.h>
#include <sys/stat.h>

#include <cerrno>
#include <string_view>

#include "BasisClient/System/SystemCalls.hpp"
#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "Interfaces/SecureStore/impl/UserProfileRules.hpp"
#include "Interfaces/SecureStore/impl/qsecplimsec.h"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace SecureStore {
namespace {

namespace UX = SystemClient::UX;
using namespace impl;

constexpr mode_t OwnerOnly = 0700;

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
    if (takeStorePathOverride(path, ident)) {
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

void UserProfile::openUserProfilePath(zemtc::string&, const char*, const char*, bool) {
    zemtc::raise(SecureStore__ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION());
}

void UserProfile::closeUserProfilePath(const char*, const char*, bool) {
    zemtc::raise(SecureStore__ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION());
}

void UserProfile::setOwner(const char*, const char*) {
    zemtc::raise(SecureStore__ERR_SECSTORE_USE_SUDO_FOR_IMPERSONATION());
}

}  // namespace SecureStore
