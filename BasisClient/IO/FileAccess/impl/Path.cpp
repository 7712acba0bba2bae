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
std::size_t limitedLength(char const* path) {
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
    std::size_t const separator = path.rfind('/');
    if (separator == NOT_FOUND) {
        return {"", path};
    }
    return {path.substr(0, separator != 0 ? separator : 1), path.substr(separator + 1)};
}

/// What stands between the two in the joined path.
char const* separatorBetween(std::string_view directory, std::string_view name) {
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

bool isAbsolute(char const* path) noexcept {
    return *path == '/';
}

bool isAbsolute(char const* path, std::size_t length) noexcept {
    return length != 0 && isAbsolute(path);
}

bool isAbsolute(zemtc::string const& path) noexcept {
    return isAbsolute(path.data(), path.size());
}

bool isRelative(char const* path) noexcept {
    return !isAbsolute(path);
}

bool isRelative(zemtc::string const& path) noexcept {
    return !isAbsolute(path);
}

bool hasPathSeparators(char const* path) noexcept {
    return std::strchr(path, '/') != nullptr;
}

bool equalPath(zemtc::string const& left, zemtc::string const& right) noexcept {
    return withoutTrailingSeparator(left.view()) == withoutTrailingSeparator(right.view());
}

void splitPath(char const* path, std::size_t length, zemtc::ostream& directory, zemtc::ostream& name) {
    if (length > PATH_MAX_LENGTH || directory.fail() || name.fail()) {
        directory.setstate(zemtc::ios_base::failbit);
        name.setstate(zemtc::ios_base::failbit);
    } else if (length != 0) {
        SplitPath const parts = split({path, length});
        directory << parts.directory;
        name << parts.name;
    }
}

void splitPath(char const* path, zemtc::ostream& directory, zemtc::ostream& name) {
    splitPath(path, limitedLength(path), directory, name);
}

void splitPath(char const* path, zemtc::string& directory, zemtc::string& name) {
    // A copy, since the path may be the text of either result.
    zemtc::string const whole(path, directory.get_allocator());
    SplitPath const parts = split(whole.view());
    directory = parts.directory;
    name = parts.name;
}

void joinPath(char const* directory, std::size_t directoryLength, char const* name, std::size_t nameLength,
              zemtc::ostream& result) {
    std::string_view const head(directory, directoryLength);
    std::string_view const tail(name, nameLength);
    char const* const separator = separatorBetween(head, tail);
    if (head.empty() && tail.empty()) {
        result.setstate(zemtc::ios_base::failbit);
    } else {
        result << head << separator << tail;
    }
}

void joinPath(char const* directory, char const* name, zemtc::ostream& result) {
    std::size_t const directoryLength = limitedLength(directory);
    std::size_t const nameLength = limitedLength(name);
    if (directoryLength > PATH_MAX_LENGTH || nameLength > PATH_MAX_LENGTH) {
        result.setstate(zemtc::ios_base::failbit);
    } else {
        joinPath(directory, directoryLength, name, nameLength, result);
    }
}

void joinPath(zemtc::string const& directory, zemtc::string const& name, zemtc::ostream& result) {
    joinPath(directory.data(), directory.size(), name.data(), name.size(), result);
}

void joinPath(char const* directory, std::size_t directoryLength, char const* name, std::size_t nameLength,
              zemtc::string& result) {
    zemtc::string joined(directory, directoryLength, result.get_allocator());
    joined.append(separatorBetween({directory, directoryLength}, {name, nameLength})).append(name, nameLength);
    result = joined;
}

void joinPath(char const* directory, char const* name, zemtc::string& result) {
    joinPath(directory, std::strlen(directory), name, std::strlen(name), result);
}

void joinPath(zemtc::string const& directory, zemtc::string const& name, zemtc::string& result) {
    joinPath(directory.data(), directory.size(), name.data(), name.size(), result);
}

void parseFilePath(zemtc::string const& path, zemtc::string& directory, zemtc::string& fileName,
                   zemtc::string& baseName, zemtc::string& extension) {
    zemtc::string const whole = path;  // NOLINT(performance-unnecessary-copy-initialization): `path` may be a result
    std::size_t const nameStart = whole.view().find_last_of("/\\") + 1;
    std::string_view const name = whole.view().substr(nameStart);
    std::size_t const dot = name.rfind('.');
    directory = whole.view().substr(0, nameStart);
    fileName = name;
    baseName = name.substr(0, dot);
    extension = dot != NOT_FOUND ? name.substr(dot + 1) : "";
}

}  // namespace FileAccessClient
