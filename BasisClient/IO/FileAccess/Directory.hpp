// Creating, testing and removing directories. An `int` result is `SYSRC_OK` or the error number.
#pragma once

#include <cstddef>

#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"
#include "zemt/string_fwd.hpp"

namespace FileAccessClient {

/// Return false when the current directory cannot be read or does not fit. The string takes up to 511 characters and is
/// empty after a failure.
bool getCurrentDirectory(char* buffer, std::size_t size);
bool getCurrentDirectory(zemtc::string& directory);

/// Turns a path that goes out from the current directory into one that stays the same wherever the program goes. Leaves
/// it as it is when the current directory cannot be read. The empty path stays empty.
void makeAbsolute(zemtc::string& path);

/// Whether the path leads to a directory.
bool directoryExists(const char* path);

/// Creates one directory with the rights 0771.
int directoryCreate(const char* path);

/// Creates every directory of the path that is missing. `SYSRC_ALREADY_EXISTS` means that the whole path was there,
/// `ENOTDIR` that something else is in the way, `ENAMETOOLONG` that the path exceeds `PATH_MAX_LENGTH`.
int pathCreate(const char* path);

/// Removes an empty directory.
int directoryRemove(const char* path);

/// Removes a directory with all that it holds. Links are removed and never followed. Returns `SYSRC_PATH_NOT_FOUND`
/// when the path is no directory, and otherwise the result of removing the directory itself, which fails if anything is
/// left.
int directoryRemoveRecursively(const char* path);

}  // namespace FileAccessClient
