// All stores lie in one tree: "<all users' profile>\.zqb\<identity or computer name>\<the user's SID>". Everybody may
// read and create there, so the last directory has an access list of its own, and its owner is checked.
#include "Interfaces/SecureStore/impl/UserProfile.hpp"

#include <optional>

#include "BasisClient/System/AccessControl_windows.hpp"
#include "Interfaces/SecureStore/impl/ErrorCodes.hpp"
#include "Interfaces/SecureStore/impl/UserProfileRules.hpp"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace SecureStore {
namespace {

using namespace impl;
using SystemClient::securityCalls;
using SystemClient::Sid;
using zemtc::impl::locally_allocated;

void check(bool succeeded, const char* call) {
    if (!succeeded) {
        failCall(call);
    }
}

/// For the calls that return their error.
void checkResult(DWORD error, const char* call) {
    if (error != 0) {
        failCall(call, static_cast<int>(error));
    }
}

// ---- Users

Sid currentUser() {
    Sid user;
    if (const char* const failedCall = user.assignCurrentUser()) {
        failCall(failedCall);
    }
    return user;
}

Sid userNamed(const char* name) {
    Sid user;
    DWORD size = SECURITY_MAX_SID_SIZE;
    char domain[1024];
    DWORD domainSize = sizeof domain;
    SID_NAME_USE type = SidTypeUnknown;
    check(::LookupAccountNameA(nullptr, name, user.get(), &size, domain, &domainSize, &type), "LookupAccountName");
    if (type != SidTypeUser && type != SidTypeWellKnownGroup) {
        failCall("LookupAccountName", ERROR_NONE_MAPPED);
    }
    return user;
}

/// Throws unless the caller is that user or an administrator.
Sid storeUser(const char* name) {
    const Sid caller = currentUser();
    if (name == nullptr || *name == '\0') {
        return caller;
    }
    const Sid user = userNamed(name);
    BOOL isAdministrator = FALSE;
    if (!::EqualSid(user.get(), caller.get()) &&
        !(::CheckTokenMembership(nullptr, Sid(WinBuiltinAdministratorsSid).get(), &isAdministrator) &&
          isAdministrator)) {
        zemtc::raise(SecureStore__ERR_SECSTORE_MUST_BE_ADMIN());
    }
    return user;
}

void appendText(zemtc::string& path, const Sid& user) {
    char* text = nullptr;
    check(::ConvertSidToStringSidA(user.get(), &text), "ConvertSidToStringSid");
    const locally_allocated<char*> owner(text);
    path += text;
}

// ---- Directories

/// With a `user`, a new directory and the files in it are closed to others.
void checkDirectoryOf(const Sid* user, const zemtc::string& path, bool create) {
    DWORD attributes = ::GetFileAttributesA(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES) {
        if (::GetLastError() != ERROR_FILE_NOT_FOUND) {
            failCallOnPath("CreateFile", path);
        }
        if (!create) {
            failMissing(path);
        }
        std::optional<SystemClient::PrivateAttributes> access;
        if (user != nullptr) {
            check(access.emplace(user->get(), SUB_CONTAINERS_AND_OBJECTS_INHERIT).get() != nullptr, "SetEntriesInAcl");
        }
        const bool made = securityCalls().createDirectory(path.c_str(), access ? access->get() : nullptr);
        const DWORD error = made ? 0 : ::GetLastError();
        attributes = ::GetFileAttributesA(path.c_str());  // another process may have made it
        if (attributes == INVALID_FILE_ATTRIBUTES) {
            failCallOnPath("CreateDirectory", path, static_cast<int>(error));
        }
    }
    if ((attributes & FILE_ATTRIBUTE_DIRECTORY) == 0) {
        failNoDirectory(path);
    }
}

/// Goes down the three levels, and returns the store's user.
Sid resolve(zemtc::string& path, const char* userName, const char* ident, bool create) {
    char text[MAX_PATH + 1];
    const DWORD length = ::GetEnvironmentVariableA("ALLUSERSPROFILE", text, sizeof text);
    if (length == 0 || length >= sizeof text) {
        failCall("GetEnvironmentVariable", length != 0 ? ERROR_INSUFFICIENT_BUFFER : ERROR_ENVVAR_NOT_FOUND);
    }
    path.assign(text).append("\\.zqb");
    checkDirectoryOf(nullptr, path, create);

    DWORD size = sizeof text;
    check(::GetComputerNameA(text, &size), "GetComputerName");
    const Sid user = storeUser(userName);
    path.append("\\").append(*ident != '\0' ? ident : text);
    checkDirectoryOf(nullptr, path, create);

    appendText(path.append("\\"), user);
    checkDirectoryOf(&user, path, create);
    return user;
}

// ---- Owners

void enableOwnerPrivileges() {
    HANDLE opened = nullptr;
    check(::OpenProcessToken(::GetCurrentProcess(), TOKEN_ADJUST_PRIVILEGES, &opened), "OpenProcessToken");
    const zemtc::impl::owned_handle token(opened);
    for (const char* const name :
         {"SeTakeOwnershipPrivilege", "SeSecurityPrivilege", "SeBackupPrivilege", "SeRestorePrivilege"}) {
        TOKEN_PRIVILEGES wanted{1, {{{}, SE_PRIVILEGE_ENABLED}}};
        check(::LookupPrivilegeValueA(nullptr, name, &wanted.Privileges[0].Luid), "LookupPrivilegeValue");
        const bool adjusted = ::AdjustTokenPrivileges(token.get(), FALSE, &wanted, 0, nullptr, nullptr);
        if (const DWORD error = ::GetLastError(); !adjusted || error == ERROR_NOT_ALL_ASSIGNED) {
            zemtc::raise(SecureStore__ERR_SECSTORE_SYSTEM_CALL_FAILED_REQ_PRIV(),
                         zemtc::msgarg_text("call", "AdjustTokenPrivileges"), zemtc::msgarg_text("priv", name),
                         zemtc::msgarg_sysrc(static_cast<int>(error)));
        }
    }
}

void makeOwner(const char* path, const Sid& user) {
    SECURITY_DESCRIPTOR descriptor;
    check(::InitializeSecurityDescriptor(&descriptor, SECURITY_DESCRIPTOR_REVISION), "InitializeSecurityDescriptor");
    check(::SetSecurityDescriptorOwner(&descriptor, user.get(), FALSE), "SetSecurityDescriptorOwner");
    check(::IsValidSecurityDescriptor(&descriptor), "IsValidSecurityDescriptor");
    check(securityCalls().setFileSecurity(path, OWNER_SECURITY_INFORMATION, &descriptor), "SetFileSecurity");
}

void grantModifyAccess(const char* path, const char* userName) {
    constexpr DWORD MODIFY = 0x1301BF;
    ACL* present = nullptr;
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    checkResult(securityCalls().getNamedSecurityInfo(path, SE_FILE_OBJECT, DACL_SECURITY_INFORMATION, nullptr, nullptr,
                                                     &present, nullptr, &descriptor),
                "GetNamedSecurityInfo");
    const locally_allocated<void*> holdsPresent(descriptor);

    EXPLICIT_ACCESS_A entry;
    ::BuildExplicitAccessWithNameA(&entry, const_cast<char*>(userName), MODIFY, GRANT_ACCESS, NO_INHERITANCE);
    ACL* merged = nullptr;
    checkResult(::SetEntriesInAclA(1, &entry, present, &merged), "SetEntriesInAcl");
    const SystemClient::AccessList holdsMerged(merged);
    checkResult(securityCalls().setNamedSecurityInfo(const_cast<char*>(path), SE_FILE_OBJECT, DACL_SECURITY_INFORMATION,
                                                     nullptr, nullptr, merged, nullptr),
                "SetNamedSecurityInfo");
}

}  // namespace

void UserProfile::checkDirectory(const zemtc::string& path, bool create) {
    checkDirectoryOf(nullptr, path, create);
}

void UserProfile::getUserProfilePath(zemtc::string& path, const char* /*hostName*/, bool honourUseIdent,
                                     bool suppressIdentComponent, bool create) {
    path.clear();
    const char* const ident = honourUseIdent ? identity() : "";
    if (!takeStorePathOverride(path, ident)) {
        const Sid user = resolve(path, nullptr, suppressIdentComponent ? "" : ident, create);
        // Somebody else may have made the directory first, to plant a store.
        checkResult(SystemClient::checkOwner(path.c_str(), user), "GetNamedSecurityInfo");
    }
}

void UserProfile::openUserProfilePath(zemtc::string& path, const char* userName, const char* /*hostName*/,
                                      bool honourUseIdent) {
    const char* const ident = honourUseIdent ? identity() : "";
    if (!takeStorePathOverride(path, ident)) {
        resolve(path, userName, ident, true);
        makeOwner(path.c_str(), currentUser());
    }
}

void UserProfile::closeUserProfilePath(const char* userName, const char* /*hostName*/, bool honourUseIdent) {
    zemtc::string path(zemtc::allocator::global_allocator());
    const char* const ident = honourUseIdent ? identity() : "";
    if (takeStorePathOverride(path, ident)) {
        return;
    }
    resolve(path, userName, ident, true);
    setOwner(path.c_str(), userName);
    for (const char* const name : {"\\Plimsec_ZQB.DAT", "\\Plimsec_ZQB.KEY", "\\Plimsec_ZQB.LOC"}) {
        zemtc::string file = path;
        if (::GetFileAttributesA(file.append(name).c_str()) != INVALID_FILE_ATTRIBUTES) {
            setOwner(file.c_str(), userName);
        }
    }
}

void UserProfile::setOwner(const char* path, const char* userName) {
    userName = userName != nullptr ? userName : "";
    enableOwnerPrivileges();
    DWORD size = 0;
    ::GetFileSecurityA(path, OWNER_SECURITY_INFORMATION, nullptr, 0, &size);
    check(size != 0, "GetFileSecurity");
    makeOwner(path, userNamed(userName));
    grantModifyAccess(path, userName);
}

}  // namespace SecureStore
