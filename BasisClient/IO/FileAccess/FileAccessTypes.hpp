// What the file operations share. Their results are `SYSRC_OK` or an error number of the operating system.
#pragma once

#include <cstddef>

#include "zemt/iosfwd.hpp"

namespace zemtc {
class exception;
}

namespace FileAccessClient {

inline constexpr int INVALID_FILE_DESCRIPTOR = -1;
inline constexpr std::nullptr_t INVALID_DIR_HANDLE = nullptr;

inline constexpr int SYSRC_OK = 0;
#ifdef _WIN32
inline constexpr int SYSRC_PATH_NOT_FOUND = 3;
inline constexpr int SYSRC_ALREADY_EXISTS = 183;
#else
inline constexpr int SYSRC_PATH_NOT_FOUND = 2;
inline constexpr int SYSRC_ALREADY_EXISTS = 17;
#endif

/// The longest path of the operations that have a limit.
inline constexpr std::size_t PATH_MAX_LENGTH = 512;

enum class Mode {
    ReadOnly = 0,
    WriteOnly = 1,
    ReadWrite = 2,
};

/// How a file is opened; combine with "|".
enum Flags : int {
    NO_FLAGS = 0,
    DIRECT = 0x01,            ///< Past the system's cache.
    MUST_EXIST = 0x02,        ///< Without it a missing file is created.
    CREATE_EXCLUSIVE = 0x04,  ///< Create the file, and fail if it exists.
    TRUNCATE = 0x08,
    APPEND = 0x10,
    MULTI_WRITERS = 0x20,  ///< Do without the writer lock.
};

constexpr Flags operator|(Flags left, Flags right) noexcept {
    return static_cast<Flags>(static_cast<int>(left) | static_cast<int>(right));
}

/// The nine permission bits, for printing: `AccessRights{0640}`.
enum AccessRights : int {
    INVALID_ACCESS_RIGHTS = -1,
};

/// Writes "TRUNCATE|APPEND", or "<none>". `CREATE_EXCLUSIVE` is not shown.
zemtc::ostream& operator<<(zemtc::ostream& stream, Flags flags);
/// Writes "rw-r-----", or "<INVALID>".
zemtc::ostream& operator<<(zemtc::ostream& stream, AccessRights rights);

/// `exception << flags` and `exception << rights` fill `$flags$` and `$accessrights$`.
void add_to_exception(zemtc::exception& error, Flags flags);
void add_to_exception(zemtc::exception& error, AccessRights rights);

}  // namespace FileAccessClient
