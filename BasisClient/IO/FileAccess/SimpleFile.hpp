// Files by path and by descriptor. Unless said otherwise an `int` result is `SYSRC_OK` or the error number. No shared
// state; nothing throws.
//
// The locks belong to the process: they keep other processes out, not other descriptors of this one, and closing ANY
// descriptor of a file drops them. The operations that take a path therefore never open it just to look at it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "BasisClient/IO/FileAccess/FileAccessTypes.hpp"

namespace FileAccessClient {

/// The process's file-creation mask at the time when the library was loaded.
extern const int UMASK;

/// The permission bits that `UMASK` lets a new file have.
int getAllowedOpenFileAccessRights();

/// Returns the descriptor, or `INVALID_FILE_DESCRIPTOR` with the reason in `errno`. A new file gets the nine low bits
/// of `accessRights`, so never pass -1. A writer takes the file's exclusive lock unless `flags` holds `MULTI_WRITERS`;
/// when another process has it, `lockFailed` is set and the file is left untouched.
int fileOpen(const char* path, Mode mode, int accessRights, int flags, bool& lockFailed);
int fileClose(int fd);

/// One transfer, which may be short. Return the bytes moved, or -1.
std::int64_t fileRead(int fd, void* buffer, std::size_t length);
std::int64_t fileWrite(int fd, const void* buffer, std::size_t length);

int fileSync(int fd);
int fileDataSync(int fd);

/// What `forceFileSync` returns when it gives up; `errno` has the reason.
inline constexpr int FORCE_SYNC_FAILED = 500;
/// As `fileSync`, with up to four tries while the system is merely busy. Returns 0 or `FORCE_SYNC_FAILED`.
int forceFileSync(int fd);

int fileResize(int fd, std::uint64_t size);
int fileRename(const char* from, const char* to);
int fileDelete(const char* path);

/// Lock or unlock the whole file, without waiting.
int fileLock(int fd, bool lock, bool exclusive);
int fileLockExclusive(int fd);
int fileUnlock(int fd);

/// Copies under the destination's writer lock; a new destination gets the rights 0664. With `exclusive` it must not
/// exist. With `append` its content stays in front, and it must not be the source. With `sync` the data has reached the
/// disk. `SYSRC_OK` means that every byte was written.
int fileCopy(const char* source, const char* destination, bool exclusive, bool append, bool sync);

/// Whether the path leads to a regular file.
bool fileExists(const char* path);

/// In bytes; -1 on failure. `errno` is 0 unless the call failed.
std::int64_t fileSize(const char* path);
std::int64_t fileSize(int fd);

/// Whole seconds in milliseconds since 1970, on the local clock or in UTC; 0 on failure. `errno` is 0 unless the call
/// failed.
std::uint64_t fileModificationTime(const char* path);
std::uint64_t fileModificationTime(int fd);
std::uint64_t fileModificationTimeUTC(const char* path);
std::uint64_t fileModificationTimeUTC(int fd);

/// The bytes that an unprivileged user may still fill on the path's file system; -1 on failure.
std::int64_t freeSpace(const char* path);
/// The number of the device that holds the file; -1 on failure.
std::int64_t getDeviceID(const char* path);

/// The nine permission bits; -1 on failure.
int getPermissions(const char* path);
int setPermissions(const char* path, int rights);

/// Take away or give the owner's right to write; the rights of group and others stay. The flag tells the former state.
int makeReadOnly(const char* path, bool& wasWritable);
int makeWritable(const char* path, bool& wasReadOnly);

}  // namespace FileAccessClient
