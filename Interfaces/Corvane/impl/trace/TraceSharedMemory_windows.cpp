#include "BasisClient/IO/FileAccess/FileLock_windows.h"
#include "Interfaces/Corvane/impl/trace/TraceSharedMemory.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace Corvane {

bool isProcessDead(std::int32_t processId) noexcept {
    if (processId == 0) {
        return false;
    }
    const zemtc::impl::owned_handle process(::OpenProcess(SYNCHRONIZE, FALSE, static_cast<DWORD>(processId)));
    return process ? ::WaitForSingleObject(process.get(), 0) == WAIT_OBJECT_0
                   : ::GetLastError() == ERROR_INVALID_PARAMETER;
}

void TraceSharedMemory::underFileLock(const char* lockPath, void (*create)(const char* path), const char* path) {
    // Not `openOwnerOnlyFile`: in another user's profile the file is that user's, and it holds nothing.
    const auto file = zemtc::impl::own_file(
        ::CreateFileA(lockPath, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_ALWAYS,
                      FILE_ATTRIBUTE_NORMAL | FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
    if (!file || lockWholeFile(file.get(), LOCKFILE_EXCLUSIVE_LOCK) != 0) {
        raiseCannotOpen(lockPath);
    }
    const zemtc::impl::owned<HANDLE, unlockWholeFile> locked(file.get());
    create(path);
}

}  // namespace Corvane
