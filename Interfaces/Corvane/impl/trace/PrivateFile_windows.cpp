#include <utility>

#include "BasisClient/System/AccessControl_windows.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/trace/PrivateFile.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using Existing = PrivateFile::Existing;

/// Windows leaves the lowest bit of a handle to programs: here it tells that the file is appended to.
constexpr std::intptr_t APPENDING = 1;

HANDLE handleOf(std::intptr_t handle) {
    return reinterpret_cast<HANDLE>(handle & ~APPENDING);
}

/// A failure is not reported: whatever stays in the way is judged when it has been opened.
void clearName(const char* path, Existing existing) {
    const DWORD attributes = ::GetFileAttributesA(path);
    if (attributes == INVALID_FILE_ATTRIBUTES || (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0) {
        return;
    }
    if (existing == Existing::Archive) {
        ::MoveFileExA(path, zemtc::string(path, clientlib_allocator()).append(".archive").c_str(),
                      MOVEFILE_REPLACE_EXISTING);
    } else if (existing == Existing::Remove) {
        ::DeleteFileA(path);
    }
}

}  // namespace

bool PrivateFile::open(const char* path, Existing existing) {
    close();
    clearName(path, existing);

    zemtc::impl::owned_handle file = SystemClient::openOwnerOnlyFile(path);
    if (!file) {
        return false;
    }
    LARGE_INTEGER size{};
    const bool isOnDisk = ::GetFileType(file.get()) == FILE_TYPE_DISK;
    const bool appends = isOnDisk && existing == Existing::Append;
    if (isOnDisk && !(appends ? ::GetFileSizeEx(file.get(), &size) : ::SetEndOfFile(file.get()))) {
        return false;
    }
    m_initialSize = static_cast<std::uint64_t>(size.QuadPart);
    m_handle = reinterpret_cast<std::intptr_t>(file.release()) | (appends ? APPENDING : 0);
    return true;
}

std::size_t PrivateFile::write(std::string_view bytes) noexcept {
    const std::size_t size = bytes.size();
    DWORD count = 0;
    while (
        isOpen() && !bytes.empty() &&
        zemtc::impl::write_piece(handleOf(m_handle), bytes.data(), bytes.size(), (m_handle & APPENDING) != 0, count) &&
        count != 0) {
        bytes.remove_prefix(count);
    }
    return size - bytes.size();
}

bool PrivateFile::close() noexcept {
    return !isOpen() || ::CloseHandle(handleOf(std::exchange(m_handle, NO_HANDLE)));
}

}  // namespace Corvane
