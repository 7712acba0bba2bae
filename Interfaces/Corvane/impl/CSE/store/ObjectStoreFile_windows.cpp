// The descriptor is the file's handle, as with `FileAccessClient::fileOpen`.
#include "BasisClient/IO/FileAccess/FileLock_windows.h"
#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/AccessControl_windows.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreFile.hpp"

namespace Corvane {

/// A link is opened as itself, and then counts as no regular file.
int ObjectStoreFile::openDescriptor(const char* path, unsigned flags) noexcept {
    SystemClient::Sid user;
    if (user.assignCurrentUser() != nullptr) {
        return -1;
    }
    SystemClient::PrivateAttributes ifNew(user.get(), NO_INHERITANCE);
    if (ifNew.get() == nullptr) {
        return -1;
    }
    const bool writes = (flags & READ_ONLY) == 0;
    const DWORD creation = (flags & REPLACE) != 0 ? CREATE_NEW : (flags & CREATE) != 0 ? OPEN_ALWAYS : OPEN_EXISTING;
    return ::HandleToLong(::CreateFileA(path, GENERIC_READ | (writes ? GENERIC_WRITE : 0),
                                        FILE_SHARE_READ | FILE_SHARE_WRITE, ifNew.get(),
                                        writes ? creation : OPEN_EXISTING, SystemClient::DISTRUSTFUL_OPENING, nullptr));
}

bool ObjectStoreFile::changeLock(bool locked) const noexcept {
    const HANDLE file = ::LongToHandle(m_descriptor);
    return (locked ? lockWholeFile(file, LOCKFILE_EXCLUSIVE_LOCK) : unlockWholeFile(file)) == 0;
}

bool ObjectStoreFile::Position(std::uint64_t offset) noexcept {
    const LARGE_INTEGER position{.QuadPart = static_cast<LONGLONG>(offset)};
    return m_isOkay && check(::SetFilePointerEx(::LongToHandle(m_descriptor), position, nullptr, FILE_BEGIN));
}

bool ObjectStoreFile::Flush() noexcept {
    return m_isOkay && check(FileAccessClient::fileSync(m_descriptor) == 0);
}

// Flushing a file writes its entry in the directory too.
bool ObjectStoreFile::FlushDirectory() {
    return m_isOkay;
}

bool ObjectStoreFile::IsRegularFile() noexcept {
    const HANDLE file = ::LongToHandle(m_descriptor);
    BY_HANDLE_FILE_INFORMATION status;
    return m_isOkay && ::GetFileType(file) == FILE_TYPE_DISK && check(::GetFileInformationByHandle(file, &status)) &&
           (status.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) == 0;
}

bool ObjectStoreFile::IsOwnedByCurrentUser() noexcept {
    return true;
}

}  // namespace Corvane
