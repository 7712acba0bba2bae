#include "BasisClient/IO/FileAccess/Directory.hpp"

#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <memory>
#include <string_view>

#include "BasisClient/IO/FileAccess/Path.hpp"
#include "BasisClient/IO/FileAccess/impl/SystemResult.hpp"
#include "BasisClient/System/FileDescriptor.hpp"
#include "zemt/string.hpp"

namespace FileAccessClient {
namespace {

namespace UX = SystemClient::UX;
using impl::toErrorNumber;

/// Returns `SYSRC_OK` when it created the directory and `SYSRC_ALREADY_EXISTS` when that is there, or the error.
int ensureDirectory(const char* path) {
    if (directoryExists(path)) {
        return SYSRC_ALREADY_EXISTS;
    }
    const int result = directoryCreate(path);
    // Either another process was faster, or something that is no directory has the name.
    return result == EEXIST && !directoryExists(path) ? ENOTDIR : result;
}

/// Empties the directory `name` in `parent`. Every step goes through the descriptor of its directory and follows no
/// link, so it cannot leave the tree, even when entries are exchanged meanwhile. What cannot be removed stays, and
/// makes the removal of its directory fail.
void removeContent(int parent, const char* name) {
    SystemClient::FileDescriptor descriptor(
        UX::openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC, 0));
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(descriptor.isOpen() ? ::fdopendir(descriptor.get()) : nullptr,
                                                     UX::closedir);
    if (!stream) {
        return;
    }
    const int directory = descriptor.release();
    while (const dirent* const entry = UX::readdir(stream.get())) {
        const std::string_view entryName = entry->d_name;
        if (entryName == "." || entryName == "..") {
            continue;
        }
        // Where the file system tells no type, a directory shows by refusing to be unlinked.
        if (entry->d_type == DT_DIR ||
            (UX::unlinkat(directory, entry->d_name, 0) != 0 && entry->d_type == DT_UNKNOWN)) {
            // The kernel layer's `readdir` has one entry for each thread, which the recursion overwrites.
            std::array<char, sizeof entry->d_name> subdirectory{};
            entryName.copy(subdirectory.data(), subdirectory.size() - 1);
            removeContent(directory, subdirectory.data());
            UX::unlinkat(directory, subdirectory.data(), AT_REMOVEDIR);
        }
    }
}

}  // namespace

bool getCurrentDirectory(char* buffer, std::size_t size) {
    return UX::getcwd(buffer, size) != nullptr;
}

bool getCurrentDirectory(zemtc::string& directory) {
    std::array<char, PATH_MAX_LENGTH> buffer{};
    const bool found = getCurrentDirectory(buffer.data(), buffer.size());
    directory = found ? buffer.data() : "";
    return found;
}

void makeAbsolute(zemtc::string& path) {
    std::array<char, PATH_MAX> directory{};
    if (!path.empty() && isRelative(path) && getCurrentDirectory(directory.data(), directory.size())) {
        joinPath(directory.data(), path.c_str(), path);
    }
}

bool directoryExists(const char* path) {
    struct stat status {};
    return UX::stat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

int directoryCreate(const char* path) {
    return toErrorNumber(UX::mkdir(path, 0771));
}

int pathCreate(const char* path) {
    const std::size_t length = ::strnlen(path, PATH_MAX_LENGTH + 1);
    if (length > PATH_MAX_LENGTH) {
        return ENAMETOOLONG;
    }
    std::array<char, PATH_MAX_LENGTH + 1> prefix{};
    int result = SYSRC_ALREADY_EXISTS;
    for (std::size_t end = 1; end <= length; ++end) {
        prefix[end - 1] = path[end - 1];
        if (end == length || path[end] == '/') {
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
    return toErrorNumber(UX::rmdir(path));
}

int directoryRemoveRecursively(const char* path) {
    // Before a trailing "/" the system follows a link, whatever it is told.
    std::string_view name = path;
    while (name.size() > 1 && name.ends_with('/')) {
        name.remove_suffix(1);
    }
    std::array<char, PATH_MAX> root{};
    if (name.size() >= root.size()) {
        return ENAMETOOLONG;
    }
    name.copy(root.data(), name.size());

    struct stat status {};
    if (UX::lstat(root.data(), &status) != 0 || !S_ISDIR(status.st_mode)) {
        return SYSRC_PATH_NOT_FOUND;
    }
    removeContent(AT_FDCWD, root.data());
    return directoryRemove(root.data());
}

}  // namespace FileAccessClient
