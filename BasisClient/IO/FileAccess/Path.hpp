// Paths as text. Nothing here looks at the file system, and no path is ever cut without a sign.
#pragma once

#include <cstddef>

#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"
#include "zemt/string_fwd.hpp"

namespace FileAccessClient {

/// Whether the path begins with "/".
bool isAbsolute(char const* path) noexcept;
bool isAbsolute(char const* path, std::size_t length) noexcept;
bool isAbsolute(zemtc::string const& path) noexcept;

/// The opposite; the empty path is relative.
bool isRelative(char const* path) noexcept;
bool isRelative(zemtc::string const& path) noexcept;

bool hasPathSeparators(char const* path) noexcept;

/// Whether the texts are the same but for one trailing "/" each. So "/" equals the empty path.
bool equalPath(zemtc::string const& left, zemtc::string const& right) noexcept;

/// Splits at the last "/" that is not trailing: "a/b/" gives "a" and "b", "/usr" gives "/" and "usr", "file" only a
/// name. The stream forms write nothing and set `failbit` on both streams when either has failed already or the path is
/// longer than `PATH_MAX_LENGTH`.
void splitPath(char const* path, std::size_t length, zemtc::ostream& directory, zemtc::ostream& name);
void splitPath(char const* path, zemtc::ostream& directory, zemtc::ostream& name);
void splitPath(char const* path, zemtc::string& directory, zemtc::string& name);

/// Joins the two with one "/" between them; an empty one is left out. A name that begins with "/" after a directory
/// ENDS THE PROCESS: test outside text with `isAbsolute` first.
///
/// The stream forms set `failbit` when both are empty, or when a text without a length exceeds `PATH_MAX_LENGTH`.
void joinPath(char const* directory, std::size_t directoryLength, char const* name, std::size_t nameLength,
              zemtc::ostream& result);
void joinPath(char const* directory, char const* name, zemtc::ostream& result);
void joinPath(zemtc::string const& directory, zemtc::string const& name, zemtc::ostream& result);

/// The string forms have no limit, and `result` may be one of the arguments.
void joinPath(char const* directory, std::size_t directoryLength, char const* name, std::size_t nameLength,
              zemtc::string& result);
void joinPath(char const* directory, char const* name, zemtc::string& result);
void joinPath(zemtc::string const& directory, zemtc::string const& name, zemtc::string& result);

/// "a/b.c.txt" gives "a/", "b.c.txt", "b.c" and "txt". A backslash separates as well.
void parseFilePath(zemtc::string const& path, zemtc::string& directory, zemtc::string& fileName,
                   zemtc::string& baseName, zemtc::string& extension);

}  // namespace FileAccessClient
