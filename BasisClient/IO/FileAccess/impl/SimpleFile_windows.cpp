// A descriptor is the file's handle, of which Windows uses 32 bits and leaves the lowest to programs: that one tells
// that the file is appended to. The reason of a failure is the thread's last error. Writers keep each other out through
// the sharing mode, also within one process.
#include "BasisClient/IO/FileAccess/SimpleFile.hpp"

#include <optional>

#include "BasisClient/IO/FileAccess/FileLock_windows.h"
#include "BasisClient/IO/FileAccess/impl/SystemResult.hpp"
#include "BasisClient/System/AccessControl_windows.hpp"
#include "BasisClient/System/SystemTime.hpp"
#include "BasisClient/System/impl/FileTime_windows.hpp"
#include "zemt/memory.hpp"

namespace FileAccessClient {
namespace {

using DiagnoseClient::getSystemError;
using impl::errorUnless;
using zemtc::impl::own_file;
using zemtc::impl::owned_handle;
using Status = BY_HANDLE_FILE_INFORMATION;

constexpr int APPENDING = 1;
constexpr int WRITE_RIGHTS = 0222;
constexpr int OWNER_READ_WRITE = 0600;

HANDLE handleOf(int fd) {
    return fd >= 0 ? ::LongToHandle(fd & ~APPENDING) : nullptr;
}

std::optional<Status> statusOf(HANDLE file) {
    Status status;
    return ::GetFileInformationByHandle(file, &status) ? std::optional(status) : std::nullopt;
}

std::optional<Status> statusOf(int fd) {
    return statusOf(handleOf(fd));
}

std::optional<Status> statusOf(const char* path) {
    const owned_handle file = own_file(::CreateFileA(path, 0, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                                     nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr));
    return file ? statusOf(file.get()) : std::nullopt;
}

std::int64_t sizeOf(auto file) {
    const auto status = statusOf(file);
    if (!status) {
        return -1;
    }
    ::SetLastError(0);
    return std::int64_t{status->nFileSizeHigh} << 32 | status->nFileSizeLow;
}

/// A time before 1970 has no value here and counts as a failure.
std::uint64_t modificationTimeOf(auto file, bool local) {
    const auto status = statusOf(file);
    if (!status) {
        return 0;
    }
    std::int64_t seconds = SystemClient::impl::secondsSince1970(status->ftLastWriteTime);
    seconds += local ? SystemClient::timeZoneOffsetAt(seconds) : 0;
    ::SetLastError(seconds < 0 ? ERROR_ARITHMETIC_OVERFLOW : 0);
    return seconds < 0 ? 0 : static_cast<std::uint64_t>(seconds) * 1000;
}

DWORD creationFor(int flags) {
    const bool truncates = (flags & TRUNCATE) != 0;
    if ((flags & MUST_EXIST) != 0) {
        return truncates ? TRUNCATE_EXISTING : OPEN_EXISTING;
    }
    return (flags & CREATE_EXCLUSIVE) != 0 ? CREATE_NEW : truncates ? CREATE_ALWAYS : OPEN_ALWAYS;
}

bool isSameFile(int left, int right) {
    const auto leftStatus = statusOf(left);
    const auto rightStatus = statusOf(right);
    return leftStatus && rightStatus && leftStatus->dwVolumeSerialNumber == rightStatus->dwVolumeSerialNumber &&
           leftStatus->nFileIndexHigh == rightStatus->nFileIndexHigh &&
           leftStatus->nFileIndexLow == rightStatus->nFileIndexLow;
}

/// Copies from the current position of `source` to its end, and counts the bytes in `copied`.
int copyContent(int source, int destination, std::uint64_t& copied) {
    constexpr std::size_t BLOCK_SIZE = 128 * 1024;
    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    const zemtc::auto_ptr<char> block(static_cast<char*>(allocator.allocateNoThrow(BLOCK_SIZE)), allocator);
    if (!block) {
        return ERROR_NOT_ENOUGH_MEMORY;
    }
    for (;;) {
        const std::int64_t length = fileRead(source, block.get(), BLOCK_SIZE);
        if (length <= 0) {
            return errorUnless(length == 0);
        }
        const std::int64_t written = fileWrite(destination, block.get(), static_cast<std::size_t>(length));
        if (written != length) {
            return written < 0 ? getSystemError() : ERROR_WRITE_FAULT;
        }
        copied += static_cast<std::uint64_t>(length);
    }
}

int setReadOnly(const char* path, bool readOnly, bool& wasReadOnly) {
    const DWORD attributes = ::GetFileAttributesA(path);
    if (attributes == INVALID_FILE_ATTRIBUTES) {
        return getSystemError();
    }
    wasReadOnly = (attributes & FILE_ATTRIBUTE_READONLY) != 0;
    return errorUnless(::SetFileAttributesA(
        path, readOnly ? attributes | FILE_ATTRIBUTE_READONLY : attributes & ~DWORD{FILE_ATTRIBUTE_READONLY}));
}

/// What an administrator's elevated process creates belongs to the group of administrators. So the user is named beside
/// the owner, and gets at the file without elevation too.
int closeToOthers(const char* path) {
    SystemClient::Sid user;
    if (user.assignCurrentUser() != nullptr) {
        return getSystemError();
    }
    SystemClient::AccessList list;
    const SystemClient::Sid creatorOwner(WinCreatorOwnerSid);
    if (const DWORD error = SystemClient::makePrivateAccessList({creatorOwner.get(), user.get()}, NO_INHERITANCE, list);
        error != 0) {
        return static_cast<int>(error);
    }
    return static_cast<int>(SystemClient::securityCalls().setNamedSecurityInfo(
        const_cast<char*>(path), SE_FILE_OBJECT, DACL_SECURITY_INFORMATION | PROTECTED_DACL_SECURITY_INFORMATION,
        nullptr, nullptr, list.get(), nullptr));
}

}  // namespace

const int UMASK = 0;

int getAllowedOpenFileAccessRights() {
    return 0777;
}

int fileOpen(const char* path, Mode mode, int /*accessRights*/, int flags, bool& lockFailed) {
    const bool writes = mode != Mode::ReadOnly;
    const bool appends = (flags & APPEND) != 0;
    const DWORD access = GENERIC_READ | (writes ? GENERIC_WRITE : 0) | (appends ? FILE_APPEND_DATA : 0);
    const DWORD sharing = FILE_SHARE_READ | (!writes || (flags & MULTI_WRITERS) != 0 ? FILE_SHARE_WRITE : 0);
    const DWORD attributes =
        FILE_ATTRIBUTE_NORMAL | ((flags & DIRECT) != 0 ? FILE_FLAG_WRITE_THROUGH | FILE_FLAG_NO_BUFFERING : 0);
    const HANDLE file = ::CreateFileA(path, access, sharing, nullptr, creationFor(flags), attributes, nullptr);
    lockFailed = file == INVALID_HANDLE_VALUE && ::GetLastError() == ERROR_SHARING_VIOLATION;
    if (file == INVALID_HANDLE_VALUE) {
        return INVALID_FILE_DESCRIPTOR;
    }
    if (appends) {
        ::SetFilePointer(file, 0, nullptr, FILE_END);
    }
    return ::HandleToLong(file) | (appends ? APPENDING : 0);
}

int fileClose(int fd) {
    return fd >= 0 ? errorUnless(::CloseHandle(handleOf(fd))) : ERROR_INVALID_HANDLE;
}

std::int64_t fileRead(int fd, void* buffer, std::size_t length) {
    DWORD count = 0;
    const bool read = ::ReadFile(handleOf(fd), buffer, zemtc::impl::one_piece(length), &count, nullptr);
    return read || ::GetLastError() == ERROR_HANDLE_EOF ? std::int64_t{count} : -1;
}

std::int64_t fileWrite(int fd, const void* buffer, std::size_t length) {
    DWORD count = 0;
    return zemtc::impl::write_piece(handleOf(fd), buffer, length, (fd & APPENDING) != 0, count) ? std::int64_t{count}
                                                                                                : -1;
}

int fileSync(int fd) {
    return errorUnless(::FlushFileBuffers(handleOf(fd)));
}

int fileDataSync(int fd) {
    return fileSync(fd);
}

int forceFileSync(int fd) {
    return fileSync(fd) == SYSRC_OK ? 0 : FORCE_SYNC_FAILED;
}

int fileResize(int fd, std::uint64_t size) {
    FILE_END_OF_FILE_INFO end{{.QuadPart = static_cast<LONGLONG>(size)}};
    return errorUnless(::SetFileInformationByHandle(handleOf(fd), FileEndOfFileInfo, &end, sizeof end));
}

int fileRename(const char* from, const char* to) {
    return errorUnless(::MoveFileExA(from, to, MOVEFILE_REPLACE_EXISTING));
}

int fileDelete(const char* path) {
    return errorUnless(::DeleteFileA(path));
}

int fileLock(int fd, bool lock, bool exclusive) {
    const DWORD flags = LOCKFILE_FAIL_IMMEDIATELY | (exclusive ? LOCKFILE_EXCLUSIVE_LOCK : 0);
    const DWORD error = lock ? lockWholeFile(handleOf(fd), flags) : unlockWholeFile(handleOf(fd));
    return error != ERROR_NOT_LOCKED ? static_cast<int>(error) : SYSRC_OK;
}

int fileLockExclusive(int fd) {
    return fileLock(fd, true, true);
}

int fileUnlock(int fd) {
    return fileLock(fd, false, false);
}

int fileCopy(const char* source, const char* destination, bool exclusive, bool append, bool sync) {
    bool inUse = false;
    const int from = fileOpen(source, Mode::ReadOnly, 0, MUST_EXIST, inUse);
    const owned_handle sourceOwner(handleOf(from));
    if (!sourceOwner) {
        return getSystemError();
    }
    const Flags flags = (append ? APPEND : NO_FLAGS) | (exclusive ? CREATE_EXCLUSIVE : NO_FLAGS);
    const int to = fileOpen(destination, Mode::WriteOnly, 0, flags, inUse);
    owned_handle destinationOwner(handleOf(to));
    if (!destinationOwner) {
        return getSystemError();
    }
    if (append && isSameFile(from, to)) {
        return ERROR_INVALID_PARAMETER;
    }

    std::uint64_t copied = 0;
    int error = copyContent(from, to, copied);
    if (error == SYSRC_OK && !append && ::GetFileType(handleOf(to)) == FILE_TYPE_DISK) {
        // An old tail goes only now, so that a file that is copied onto itself stays whole.
        error = fileResize(to, copied);
    }
    if (error == SYSRC_OK && sync) {
        error = fileSync(to);
    }
    return error != SYSRC_OK ? error : errorUnless(::CloseHandle(destinationOwner.release()));
}

bool fileExists(const char* path) {
    const DWORD attributes = ::GetFileAttributesA(path);
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY) == 0;
}

std::int64_t fileSize(const char* path) {
    return sizeOf(path);
}

std::int64_t fileSize(int fd) {
    return sizeOf(fd);
}

std::uint64_t fileModificationTime(const char* path) {
    return modificationTimeOf(path, true);
}

std::uint64_t fileModificationTime(int fd) {
    return modificationTimeOf(fd, true);
}

std::uint64_t fileModificationTimeUTC(const char* path) {
    return modificationTimeOf(path, false);
}

std::uint64_t fileModificationTimeUTC(int fd) {
    return modificationTimeOf(fd, false);
}

std::int64_t freeSpace(const char* path) {
    char volume[MAX_PATH + 1];
    ULARGE_INTEGER available;
    return statusOf(path) && ::GetVolumePathNameA(path, volume, sizeof volume) &&
                   ::GetDiskFreeSpaceExA(volume, &available, nullptr, nullptr)
               ? static_cast<std::int64_t>(available.QuadPart)
               : -1;
}

std::int64_t getDeviceID(const char* path) {
    const auto status = statusOf(path);
    return status ? std::int64_t{status->dwVolumeSerialNumber} : -1;
}

/// Tells no more than whether the file is read-only.
int getPermissions(const char* path) {
    const DWORD attributes = ::GetFileAttributesA(path);
    if (attributes == INVALID_FILE_ATTRIBUTES) {
        return -1;
    }
    return ((attributes & FILE_ATTRIBUTE_DIRECTORY) != 0 ? 0555 : 0444) |
           ((attributes & FILE_ATTRIBUTE_READONLY) != 0 ? 0 : WRITE_RIGHTS);
}

/// Rights for the owner alone also replace the file's access list.
int setPermissions(const char* path, int rights) {
    bool wasReadOnly = false;
    const int error = setReadOnly(path, (rights & WRITE_RIGHTS) == 0, wasReadOnly);
    if ((rights & ~OWNER_READ_WRITE) != 0) {
        return error;
    }
    const int listError = closeToOthers(path);
    return error != SYSRC_OK ? error : listError;
}

int makeReadOnly(const char* path, bool& wasWritable) {
    bool wasReadOnly = !wasWritable;
    const int error = setReadOnly(path, true, wasReadOnly);
    wasWritable = !wasReadOnly;
    return error;
}

int makeWritable(const char* path, bool& wasReadOnly) {
    return setReadOnly(path, false, wasReadOnly);
}

}  // namespace FileAccessClient
