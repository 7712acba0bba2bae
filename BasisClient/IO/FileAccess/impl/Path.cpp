#include "BasisClient/IO/FileAccess/Path.hpp"

#include <cstring>
#include <string_view>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/ErrorCodes.hpp"
#include "zemt/ostream.hpp"
#include "zemt/string.hpp"

namespace FileAccessClient {
namespace {

constexpr std::size_t NOT_FOUND = std::string_view::npos;

/// The length of a path, or one more than the limit.
std::size_t limitedLength(const char* path) {
    return ::strnlen(path, PATH_MAX_LENGTH + 1);
}

std::string_view withoutTrailingSeparator(std::string_view path) {
    return path.ends_with('/') ? path.substr(0, path.size() - 1) : path;
}

struct SplitPath {
    std::string_view directory;
    std::string_view name;
};

SplitPath split(std::string_view path) {
    while (path.size() > 1 && path.ends_with('/')) {
        path.remove_suffix(1);
    }
    const std::size_t separator = path.rfind('/');
    if (separator == NOT_FOUND) {
        return {"", path};
    }
    return {path.substr(0, separator != 0 ? separator : 1), path.substr(separator + 1)};
}

/// What is between the two in the joined path.
const char* separatorBetween(std::string_view directory, std::string_view name) {
    if (directory.empty() || name.empty()) {
        return "";
    }
    if (name.starts_with('/')) {
        DiagnoseClient::failAssertion("false", FileAccess__ERR_FILE_GENERIC_ERROR(),
                                      zemtc::msgarg_text("message", "Invalid subpath"));
    }
    return directory.ends_with('/') ? "" : "/";
}

}  // namespace

bool isAbsolute(const char* path) noexcept {
    return *path == '/';
}

bool isAbsolute(const char* path, std::size_t length) noexcept {
    return length != 0 && isAbsolute(path);
}

bool isAbsolute(const zemtc::string& path) noexcept {
    return isAbsolute(path.data(), path.size());
}

bool isRelative(const char* path) noexcept {
    return !isAbsolute(path);
}

bool isRelative(const zemtc::string& path) noexcept {
    return !isAbsolute(path);
}

bool hasPathSeparators(const char* path) noexcept {
    return std::strchr(path, '/') != nullptr;
}

bool equalPath(const zemtc::string& left, const zemtc::string& right) noexcept {
    return withoutTrailingSeparator(left.view()) == withoutTrailingSeparator(right.view());
}

void splitPath(const char* path, std::size_t length, zemtc::ostream& directory, zemtc::ostream& name) {
    if (length > PATH_MAX_LENGTH || directory.fail() || name.fail()) {
        directory.setstate(zemtc::ios_base::failbit);
        name.setstate(zemtc::ios_base::failbit);
    } else if (length != 0) {
        const SplitPath parts = split({path, length});
        directory << parts.directory;
        name << parts.name;
    }
}

void splitPath(const char* path, zemtc::ostream& directory, zemtc::ostream& name) {
    splitPath(path, limitedLength(path), directory, name);
}

void splitPath(const char* path, zemtc::string& directory, zemtc::string& name) {
    // A copy, since the path may be the text of either result.
    const zemtc::string whole(path, directory.get_allocator());
    const SplitPath parts = split(whole.view());
    directory = parts.directory;
    name = parts.name;
}

void joinPath(const char* directory, std::size_t directoryLength, const char* name, std::size_t nameLength,
              zemtc::ostream& result) {
    const std::string_view head(directory, directoryLength);
    const std::string_view tail(name, nameLength);
    const char* const separator = separatorBetween(head, tail);
    if (head.empty() && tail.empty()) {
        result.setstate(zemtc::ios_base::failbit);
    } else {
        result << head << separator << tail;
    }
}

void joinPath(const char* directory, const char* name, zemtc::ostream& result) {
    const std::size_t directoryLength = limitedLength(directory);
    const std::size_t nameLength = limitedLength(name);
    if (directoryLength > PATH_MAX_LENGTH || nameLength > PATH_MAX_LENGTH) {
        result.setstate(zemtc::ios_base::failbit);
    } else {
        joinPath(directory, directoryLength, name, nameLength, result);
    }
}

void joinPath(const zemtc::string& directory, const zemtc::string& name, zemtc::ostream& result) {
    joinPath(directory.data(), directory.size(), name.data(), name.size(), result);
}

void joinPath(const char* directory, std::size_t directoryLength, const char* name, std::size_t nameLength,
              zemtc::string& result) {
    zemtc::string joined(directory, directoryLength, result.get_allocator());
    joined.append(separatorBetween({directory, directoryLength}, {name, nameLength})).append(name, nameLength);
    result = joined;
}

void joinPath(const char* directory, const char* name, zemtc::string& result) {
    joinPath(directory, std::strlen(directory), name, std::strlen(name), result);
}

void joinPath(const zemtc::string& directory, const zemtc::string& name, zemtc::string& result) {
    joinPath(directory.data(), directory.size(), name.data(), name.size(), result);
}

void parseFilePath(const zemtc::string& path, zemtc::string& directory, zemtc::string& fileName,
                   zemtc::string& baseName, zemtc::string& extension) {
    const zemtc::string whole = path;  // NOLINT(performance-unnecessary-copy-initialization): `path` may be a result
    const std::size_t nameStart = whole.view().find_last_of("/\\") + 1;
    const std::string_view name = whole.view().substr(nameStart);
    const std::size_t dot = name.rfind('.');
    directory = whole.view().substr(0, nameStart);
    fileName = name;
    baseName = name.substr(0, dot);
    extension = dot != NOT_FOUND ? name.substr(dot + 1) : "";
}

}  // namespace FileAccessClient
