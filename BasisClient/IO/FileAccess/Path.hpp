// Paths as text. Nothing here looks at the file system, and no path is ever cut without a sign.
#pragma once

#include <cstddef>

#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"
#include "zemt/string_fwd.hpp"

namespace FileAccessClient {

/// Whether the path begins with "/".
bool isAbsolute(const char* path) noexcept;
bool isAbsolute(const char* path, std::size_t length) noexcept;
bool isAbsolute(const zemtc::string& path) noexcept;

/// The opposite; the empty path is relative.
bool isRelative(const char* path) noexcept;
bool isRelative(const zemtc::string& path) noexcept;

bool hasPathSeparators(const char* path) noexcept;

/// Whether the texts are the same but for one trailing "/" each. So "/" equals the empty path.
bool equalPath(const zemtc::string& left, const zemtc::string& right) noexcept;

/// Splits at the last "/" that is not trailing: "a/b/" gives "a" and "b", "/usr" gives "/" and "usr", "file" only a
/// name. The stream forms write nothing and set `failbit` on both streams when either has failed already or the path is
/// longer than `PATH_MAX_LENGTH`.
void splitPath(const char* path, std::size_t length, zemtc::ostream& directory, zemtc::ostream& name);
void splitPath(const char* path, zemtc::ostream& directory, zemtc::ostream& name);
void splitPath(const char* path, zemtc::string& directory, zemtc::string& name);

/// Joins the two with one "/" between them; an empty one is left out. A name that begins with "/" after a directory
/// ENDS THE PROCESS: test outside text with `isAbsolute` first.
///
/// The stream forms set `failbit` when both are empty, or when a text without a length exceeds `PATH_MAX_LENGTH`.
void joinPath(const char* directory, std::size_t directoryLength, const char* name, std::size_t nameLength,
              zemtc::ostream& result);
void joinPath(const char* directory, const char* name, zemtc::ostream& result);
void joinPath(const zemtc::string& directory, const zemtc::string& name, zemtc::ostream& result);

/// The string forms have no limit, and `result` may be one of the arguments.
void joinPath(const char* directory, std::size_t directoryLength, const char* name, std::size_t nameLength,
              zemtc::string& result);
void joinPath(const char* directory, const char* name, zemtc::string& result);
void joinPath(const zemtc::string& directory, const zemtc::string& name, zemtc::string& result);

/// "a/b.c.txt" gives "a/", "b.c.txt", "b.c" and "txt". A backslash separates as well.
void parseFilePath(const zemtc::string& path, zemtc::string& directory, zemtc::string& fileName,
                   zemtc::string& baseName, zemtc::string& extension);

}  // namespace FileAccessClient
