// Who may use a file or a directory on Windows. Only the operating system's own files include this.
#pragma once

#include <cstddef>
#include <initializer_list>

#include "zemt/impl/windows_handle.hpp"

namespace SystemClient {

/// The calls that read and change owners and access lists. A test may replace entries while no other thread runs.
struct SecurityCalls {
    decltype(&::CreateDirectoryA) createDirectory = ::CreateDirectoryA;
    decltype(&::GetNamedSecurityInfoA) getNamedSecurityInfo = ::GetNamedSecurityInfoA;
    decltype(&::SetNamedSecurityInfoA) setNamedSecurityInfo = ::SetNamedSecurityInfoA;
    decltype(&::SetFileSecurityA) setFileSecurity = ::SetFileSecurityA;
};
SecurityCalls& securityCalls() noexcept;

/// A security identifier, by value.
class Sid {
public:
    Sid() noexcept = default;
    explicit Sid(WELL_KNOWN_SID_TYPE type) noexcept;

    /// For Windows, which takes a pointer to changeable bytes everywhere.
    PSID get() const noexcept { return const_cast<std::byte*>(m_bytes); }

    /// Becomes the user of the calling thread's token, or else of the process's. Returns null, or the name of the call
    /// that failed; the reason is then the thread's last error.
    const char* assignCurrentUser() noexcept;

private:
    alignas(SID) std::byte m_bytes[SECURITY_MAX_SID_SIZE] = {};
};

using AccessList = zemtc::impl::locally_allocated<ACL*>;

/// Makes a list with full access for `users`, two at most, LocalSystem and the administrators. Returns 0 or the
/// system's error.
DWORD makePrivateAccessList(std::initializer_list<PSID> users, DWORD inheritance, AccessList& list) noexcept;

/// What a new file or directory is created with, so that it has that list from its first moment and inherits nothing.
class PrivateAttributes {
public:
    /// `inheritance` says whether what is made inside a directory gets the same list.
    PrivateAttributes(PSID user, DWORD inheritance) noexcept;
    PrivateAttributes(const PrivateAttributes&) = delete;
    PrivateAttributes& operator=(const PrivateAttributes&) = delete;

    /// Null when they could not be made; the constructor has then left the reason as the thread's last error.
    SECURITY_ATTRIBUTES* get() noexcept { return m_list ? &m_attributes : nullptr; }
    ACL* list() const noexcept { return m_list.get(); }

private:
    AccessList m_list;
    SECURITY_DESCRIPTOR m_descriptor{};
    SECURITY_ATTRIBUTES m_attributes{sizeof m_attributes, &m_descriptor, FALSE};
};

/// Returns 0 when `user`, LocalSystem or the administrators own the file or directory, `ERROR_ACCESS_DENIED` when
/// somebody else does, or the error of `GetNamedSecurityInfo`.
DWORD checkOwner(const char* path, const Sid& user) noexcept;

/// For `CreateFile`: no link is followed, and the server of a pipe doesn't get to act as this user.
inline constexpr DWORD DISTRUSTFUL_OPENING =
    FILE_ATTRIBUTE_NORMAL | FILE_FLAG_OPEN_REPARSE_POINT | SECURITY_SQOS_PRESENT | SECURITY_ANONYMOUS;

/// Opens or creates a file for reading and writing, and gives it the private list of the current user. It refuses a
/// reparse point, a pipe, and a file that has a second name or fails `checkOwner`; a character device is taken as it
/// is. Empty on failure, with the reason as the last error.
zemtc::impl::owned_handle openOwnerOnlyFile(const char* path) noexcept;

}  // namespace SystemClient
