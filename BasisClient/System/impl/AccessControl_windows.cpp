#include "BasisClient/System/AccessControl_windows.hpp"

#include <algorithm>
#include <iterator>

namespace SystemClient {

SecurityCalls& securityCalls() noexcept {
    static SecurityCalls calls;
    return calls;
}

Sid::Sid(WELL_KNOWN_SID_TYPE type) noexcept {
    DWORD size = sizeof m_bytes;
    ::CreateWellKnownSid(type, nullptr, get(), &size);  // fails only for the identifiers of a domain
}

const char* Sid::assignCurrentUser() noexcept {
    HANDLE opened = nullptr;
    if (!::OpenThreadToken(::GetCurrentThread(), TOKEN_QUERY, TRUE, &opened)) {
        if (::GetLastError() != ERROR_NO_TOKEN) {
            return "OpenThreadToken";
        }
        if (!::OpenProcessToken(::GetCurrentProcess(), TOKEN_QUERY, &opened)) {
            return "OpenProcessToken";
        }
    }
    const zemtc::impl::owned_handle token(opened);
    struct {
        TOKEN_USER record;
        std::byte roomForSid[SECURITY_MAX_SID_SIZE];
    } user;
    DWORD size = 0;
    if (!::GetTokenInformation(token.get(), TokenUser, &user, sizeof user, &size) ||
        !::CopySid(sizeof m_bytes, get(), user.record.User.Sid)) {
        return "GetTokenInformation";
    }
    return nullptr;
}

DWORD makePrivateAccessList(std::initializer_list<PSID> users, DWORD inheritance, AccessList& list) noexcept {
    const Sid system(WinLocalSystemSid);
    const Sid administrators(WinBuiltinAdministratorsSid);
    const auto fullAccess = [&](PSID sid, TRUSTEE_TYPE type = TRUSTEE_IS_USER) {
        return EXPLICIT_ACCESS_A{FILE_ALL_ACCESS,
                                 SET_ACCESS,
                                 inheritance,
                                 {nullptr, NO_MULTIPLE_TRUSTEE, TRUSTEE_IS_SID, type, static_cast<char*>(sid)}};
    };
    EXPLICIT_ACCESS_A entries[4];
    EXPLICIT_ACCESS_A* end = std::ranges::transform(users, entries, [&](PSID user) { return fullAccess(user); }).out;
    *end++ = fullAccess(system.get());
    *end++ = fullAccess(administrators.get(), TRUSTEE_IS_GROUP);
    ACL* made = nullptr;
    const DWORD error = ::SetEntriesInAclA(static_cast<ULONG>(end - entries), entries, nullptr, &made);
    list.reset(error == 0 ? made : nullptr);
    return error;
}

PrivateAttributes::PrivateAttributes(PSID user, DWORD inheritance) noexcept {
    if (const DWORD error = makePrivateAccessList({user}, inheritance, m_list); error != 0) {
        ::SetLastError(error);
    } else if (!::InitializeSecurityDescriptor(&m_descriptor, SECURITY_DESCRIPTOR_REVISION) ||
               !::SetSecurityDescriptorDacl(&m_descriptor, TRUE, m_list.get(), FALSE) ||
               !::SetSecurityDescriptorControl(&m_descriptor, SE_DACL_PROTECTED, SE_DACL_PROTECTED)) {
        m_list.reset();
    }
}

namespace {

bool isTrusted(PSID owner, const Sid& user) noexcept {
    const Sid trusted[] = {user, Sid(WinLocalSystemSid), Sid(WinBuiltinAdministratorsSid)};
    return owner != nullptr &&
           std::ranges::any_of(trusted, [&](const Sid& sid) { return ::EqualSid(owner, sid.get()); });
}

/// Judges a file that was there already, and closes it to others. Returns 0 or the system's error.
DWORD takeOver(HANDLE file, const Sid& user, ACL* list) noexcept {
    BY_HANDLE_FILE_INFORMATION status;
    if (!::GetFileInformationByHandle(file, &status)) {
        return ::GetLastError();
    }
    PSID owner = nullptr;
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    if (const DWORD error = ::GetSecurityInfo(file, SE_FILE_OBJECT, OWNER_SECURITY_INFORMATION, &owner, nullptr,
                                              nullptr, nullptr, &descriptor)) {
        return error;
    }
    const zemtc::impl::locally_allocated<void*> holdsOwner(descriptor);
    if ((status.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0 || status.nNumberOfLinks > 1 ||
        !isTrusted(owner, user)) {
        return ERROR_ACCESS_DENIED;
    }
    return ::SetSecurityInfo(file, SE_FILE_OBJECT, DACL_SECURITY_INFORMATION | PROTECTED_DACL_SECURITY_INFORMATION,
                             nullptr, nullptr, list, nullptr);
}

}  // namespace

DWORD checkOwner(const char* path, const Sid& user) noexcept {
    PSID owner = nullptr;
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    if (const DWORD error = securityCalls().getNamedSecurityInfo(path, SE_FILE_OBJECT, OWNER_SECURITY_INFORMATION,
                                                                 &owner, nullptr, nullptr, nullptr, &descriptor)) {
        return error;
    }
    const zemtc::impl::locally_allocated<void*> holdsOwner(descriptor);
    return isTrusted(owner, user) ? 0 : ERROR_ACCESS_DENIED;
}

zemtc::impl::owned_handle openOwnerOnlyFile(const char* path) noexcept {
    Sid user;
    if (user.assignCurrentUser() != nullptr) {
        return nullptr;
    }
    PrivateAttributes attributes(user.get(), NO_INHERITANCE);
    if (attributes.get() == nullptr) {
        return nullptr;
    }
    auto file = zemtc::impl::own_file(::CreateFileA(path, GENERIC_READ | GENERIC_WRITE | WRITE_DAC,
                                                    FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                                    attributes.get(), OPEN_ALWAYS, DISTRUSTFUL_OPENING, nullptr));
    const bool existed = ::GetLastError() == ERROR_ALREADY_EXISTS;
    if (!file || ::GetFileType(file.get()) == FILE_TYPE_CHAR) {
        return file;
    }
    const DWORD error = ::GetFileType(file.get()) != FILE_TYPE_DISK ? ERROR_ACCESS_DENIED
                        : existed                                   ? takeOver(file.get(), user, attributes.list())
                                                                    : 0;
    ::SetLastError(error);
    return error == 0 ? std::move(file) : nullptr;
}

}  // namespace SystemClient
