#include "BasisClient/IO/FileAccess/Directory.hpp"

#include <array>
#include <cstring>
#include <string_view>

#include "BasisClient/IO/FileAccess/DirectoryIterator.hpp"
#include "BasisClient/IO/FileAccess/impl/SystemResult.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace FileAccessClient {
namespace {

using impl::errorUnless;

/// Returns `SYSRC_OK` when it created the directory and `SYSRC_ALREADY_EXISTS` when that is there, or the error.
int ensureDirectory(const char* path) {
    if (directoryExists(path)) {
        return SYSRC_ALREADY_EXISTS;
    }
    const int result = directoryCreate(path);
    // Either another process was faster, or something that is no directory has the name.
    return result == ERROR_ALREADY_EXISTS && !directoryExists(path) ? ERROR_DIRECTORY : result;
}

/// The length of "C:", or of "\\server\share": what is in front of the first directory that can be created.
std::size_t lengthOfRoot(std::string_view path) {
    if (path.find_first_not_of("/\\") == 2) {
        const std::size_t share = path.find_first_of("/\\", 2);
        return std::min(share != path.npos ? path.find_first_of("/\\", share + 1) : share, path.size());
    }
    return path.size() >= 2 && path[1] == ':' ? 2 : 0;
}

/// Empties a directory; false when the path is none, or a link. The directory is held open meanwhile, so that nobody
/// can put a link in its place. What cannot be removed stays, and makes the removal of its directory fail.
bool removeContent(const char* path) {
    const auto held = zemtc::impl::own_file(
        ::CreateFileA(path, FILE_LIST_DIRECTORY | FILE_READ_ATTRIBUTES, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                      OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
    BY_HANDLE_FILE_INFORMATION status;
    if (!held || !::GetFileInformationByHandle(held.get(), &status) ||
        (status.dwFileAttributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT)) !=
            FILE_ATTRIBUTE_DIRECTORY) {
        return false;
    }
    for (DirectoryEntry entry(path); entry.isValid(); entry.findNext()) {
        if (entry.isDirectory()) {
            removeContent(entry.getFullName());
        }
        if (!entry.isLink()) {
            ::SetFileAttributesA(entry.getFullName(), FILE_ATTRIBUTE_NORMAL);  // what is read-only can't be removed
        }
        if (!::DeleteFileA(entry.getFullName())) {
            ::RemoveDirectoryA(entry.getFullName());
        }
    }
    return true;
}

}  // namespace

bool getCurrentDirectory(char* buffer, std::size_t size) {
    const DWORD length = ::GetCurrentDirectoryA(zemtc::impl::one_piece(size), buffer);
    return length != 0 && length <= size;
}

bool getCurrentDirectory(zemtc::string& directory) {
    std::array<char, PATH_MAX_LENGTH> buffer{};
    const bool found = getCurrentDirectory(buffer.data(), buffer.size());
    directory = found ? buffer.data() : "";
    return found;
}

void makeAbsolute(zemtc::string& path) {
    std::array<char, 32768> buffer{};
    const DWORD length = ::GetFullPathNameA(path.c_str(), buffer.size(), buffer.data(), nullptr);
    if (length != 0 && length < buffer.size()) {
        path = buffer.data();
    }
}

bool directoryExists(const char* path) {
    const DWORD attributes = ::GetFileAttributesA(path);
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
}

int directoryCreate(const char* path) {
    return errorUnless(::CreateDirectoryA(path, nullptr));
}

int pathCreate(const char* path) {
    const std::size_t length = ::strnlen(path, PATH_MAX_LENGTH + 1);
    if (length > PATH_MAX_LENGTH) {
        return ERROR_FILENAME_EXCED_RANGE;
    }
    int result = SYSRC_ALREADY_EXISTS;
    for (std::size_t end = lengthOfRoot(path) + 1; end <= length; ++end) {
        if (end == length || path[end] == '/' || path[end] == '\\') {
            std::array<char, PATH_MAX_LENGTH + 1> prefix{};
            std::memcpy(prefix.data(), path, end);
            const int step = ensureDirectory(prefix.data());
            if (step == SYSRC_OK) {
                result = SYSRC_OK;
            } else if (step != SYSRC_ALREADY_EXISTS) {
                return step;
            }
        }
    }
    return result;
}

int directoryRemove(const char* path) {
    return errorUnless(::RemoveDirectoryA(path));
}

int directoryRemoveRecursively(const char* path) {
    return removeContent(path) ? directoryRemove(path) : SYSRC_PATH_NOT_FOUND;
}

}  // namespace FileAccessClient
