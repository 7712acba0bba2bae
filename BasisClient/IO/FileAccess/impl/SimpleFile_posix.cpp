#include "BasisClient/IO/FileAccess/SimpleFile.hpp"

#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <optional>

#include <unistd.h>

#include "BasisClient/IO/FileAccess/impl/SystemResult.hpp"
#include "BasisClient/System/FileDescriptor.hpp"
#include "BasisClient/System/SystemTime.hpp"
#include "zemt/memory.hpp"

namespace FileAccessClient {
namespace {

namespace UX = SystemClient::UX;
using impl::toErrorNumber;
using SystemClient::FileDescriptor;
using Status = struct stat;

constexpr mode_t PERMISSION_BITS = 0777;
constexpr mode_t MODE_BITS = 07777;

std::optional<Status> statusOf(const char* path) {
    Status status{};
    return UX::stat(path, &status) == 0 ? std::optional(status) : std::nullopt;
}

std::optional<Status> statusOf(int fd) {
    Status status{};
    return UX::fstat(fd, &status) == 0 ? std::optional(status) : std::nullopt;
}

std::int64_t sizeOf(auto file) {
    errno = 0;
    const auto status = statusOf(file);
    return status ? status->st_size : -1;
}

/// A time before 1970 has no value here and counts as a failure.
std::uint64_t modificationTimeOf(auto file, bool local) {
    errno = 0;
    const auto status = statusOf(file);
    if (!status) {
        return 0;
    }
    const std::int64_t seconds = status->st_mtime + (local ? SystemClient::timeZoneOffsetAt(status->st_mtime) : 0);
    errno = seconds < 0 ? EOVERFLOW : 0;
    return seconds < 0 ? 0 : static_cast<std::uint64_t>(seconds) * 1000;
}

/// The system call can tell the mask only by changing it, for all threads. So the process's status is asked first, and
/// the call goes through a mask under which a file that is created meanwhile is neither open nor useless.
int readCreationMask() {
    constexpr std::string_view LABEL = "\nUmask:";
    std::array<char, 512> text{};
    const FileDescriptor status(UX::open("/proc/self/status", O_RDONLY | O_CLOEXEC, 0));
    if (status.isOpen() && UX::readFull(status.get(), text.data(), text.size() - 1) > 0) {
        if (const char* const line = std::strstr(text.data(), LABEL.data())) {
            return static_cast<int>(std::strtol(line + LABEL.size(), nullptr, 8));
        }
    }
    const mode_t mask = UX::umask(077);
    UX::umask(mask);
    return static_cast<int>(mask);
}

/// Unlike `UMASK` it is right in other units' static initialisers too.
int creationMask() {
    static const int mask = readCreationMask();
    return mask;
}

int toOpenFlags(Mode mode, int flags) {
    int result = mode == Mode::ReadOnly ? O_RDONLY : mode == Mode::WriteOnly ? O_WRONLY : O_RDWR;
    result |= (flags & MUST_EXIST) != 0 ? 0 : O_CREAT;
    result |= (flags & CREATE_EXCLUSIVE) != 0 ? O_CREAT | O_EXCL : 0;
    result |= (flags & TRUNCATE) != 0 ? O_TRUNC : 0;
    result |= (flags & APPEND) != 0 ? O_APPEND : 0;
    result |= (flags & DIRECT) != 0 ? O_DIRECT : 0;
    return result;
}

/// Devices and pipes have no length and are left alone.
int cutRegularFile(int fd, std::uint64_t size) {
    const auto status = statusOf(fd);
    if (!status) {
        return errno;
    }
    return S_ISREG(status->st_mode) ? fileResize(fd, size) : SYSRC_OK;
}

bool isSameFile(int left, int right) {
    const auto leftStatus = statusOf(left);
    const auto rightStatus = statusOf(right);
    return leftStatus && rightStatus && leftStatus->st_dev == rightStatus->st_dev &&
           leftStatus->st_ino == rightStatus->st_ino;
}

/// Copies from the current position of `source` to its end, and counts the bytes in `copied`.
int copyContent(int source, int destination, std::uint64_t& copied) {
    // The kernel copies fastest, but declines many kinds of file and may take others for empty. Wherever it stops, the
    // plain loop goes on, and finds the true end or the true error.
    constexpr std::size_t KERNEL_BLOCK_SIZE = std::size_t{1} << 30;
    for (ssize_t moved = 0;
         (moved = ::copy_file_range(source, nullptr, destination, nullptr, KERNEL_BLOCK_SIZE, 0)) > 0;) {
        copied += static_cast<std::uint64_t>(moved);
    }

    constexpr std::size_t BLOCK_SIZE = 128 * 1024;
    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    const zemtc::auto_ptr<char> block(static_cast<char*>(allocator.allocateNoThrow(BLOCK_SIZE)), allocator);
    if (!block) {
        return ENOMEM;
    }
    for (;;) {
        const ssize_t length = UX::read(source, block.get(), BLOCK_SIZE);
        if (length == 0) {
            return SYSRC_OK;
        }
        const ssize_t written =
            length > 0 ? UX::writeFull(destination, block.get(), static_cast<std::size_t>(length)) : -1;
        if (written < 0 || written != length) {
            return written < 0 && errno != 0 ? errno : EIO;
        }
        copied += static_cast<std::uint64_t>(length);
    }
}

}  // namespace

const int UMASK = creationMask();

int getAllowedOpenFileAccessRights() {
    return ~creationMask() & static_cast<int>(PERMISSION_BITS);
}

int fileOpen(const char* path, Mode mode, int accessRights, int flags, bool& lockFailed) {
    lockFailed = false;
    const mode_t rights = static_cast<mode_t>(accessRights) & PERMISSION_BITS;
    if (mode == Mode::ReadOnly || (flags & MULTI_WRITERS) != 0) {
        return UX::open(path, toOpenFlags(mode, flags), rights);
    }

    // The lock comes before the truncation: a writer that is refused must not have destroyed the other one's data.
    FileDescriptor file(UX::open(path, toOpenFlags(mode, flags & ~TRUNCATE), rights));
    if (!file.isOpen()) {
        return INVALID_FILE_DESCRIPTOR;
    }
    lockFailed = fileLockExclusive(file.get()) != SYSRC_OK;
    if (lockFailed || ((flags & TRUNCATE) != 0 && cutRegularFile(file.get(), 0) != SYSRC_OK)) {
        return INVALID_FILE_DESCRIPTOR;
    }
    return file.release();
}

int fileClose(int fd) {
    return toErrorNumber(UX::close(fd));
}

std::int64_t fileRead(int fd, void* buffer, std::size_t length) {
    return UX::read(fd, buffer, length);
}

std::int64_t fileWrite(int fd, const void* buffer, std::size_t length) {
    return UX::write(fd, buffer, length);
}

int fileSync(int fd) {
    return toErrorNumber(UX::fsync(fd));
}

int fileDataSync(int fd) {
    return toErrorNumber(UX::fdatasync(fd));
}

int forceFileSync(int fd) {
    constexpr int MAX_TRIES = 4;
    constexpr unsigned long PAUSE_MILLISECONDS = 500;
    for (int tries = 1; UX::fsync(fd) != 0; ++tries) {
        // Never after EIO or ENOSPC: those are reported once, and the next try would succeed although data is lost.
        if ((errno != EINTR && errno != EAGAIN) || tries == MAX_TRIES) {
            return FORCE_SYNC_FAILED;
        }
        UX::sleep(PAUSE_MILLISECONDS);
    }
    return 0;
}

int fileResize(int fd, std::uint64_t size) {
    return toErrorNumber(UX::ftrunc(fd, static_cast<off_t>(size)));
}

int fileRename(const char* from, const char* to) {
    return toErrorNumber(UX::rename(from, to));
}

int fileDelete(const char* path) {
    return toErrorNumber(UX::unlink(path));
}

int fileLock(int fd, bool lock, bool exclusive) {
    struct flock wholeFile {};
    wholeFile.l_type = !lock ? F_UNLCK : exclusive ? F_WRLCK : F_RDLCK;
    wholeFile.l_whence = SEEK_SET;
    return toErrorNumber(UX::fcntl(fd, F_SETLK, &wholeFile));
}

int fileLockExclusive(int fd) {
    return fileLock(fd, true, true);
}

int fileUnlock(int fd) {
    return fileLock(fd, false, false);
}

int fileCopy(const char* source, const char* destination, bool exclusive, bool append, bool sync) {
    const FileDescriptor from(UX::open(source, O_RDONLY | O_CLOEXEC, 0));
    if (!from.isOpen()) {
        return errno;
    }
    bool lockFailed = false;
    const Flags flags = (append ? APPEND : NO_FLAGS) | (exclusive ? CREATE_EXCLUSIVE : NO_FLAGS);
    FileDescriptor to(fileOpen(destination, Mode::WriteOnly, 0664, flags, lockFailed));
    if (!to.isOpen()) {
        return errno;
    }
    if (append && isSameFile(from.get(), to.get())) {
        return EINVAL;
    }

    std::uint64_t copied = 0;
    int error = copyContent(from.get(), to.get(), copied);
    if (error == SYSRC_OK && !append) {
        // An old tail goes only now, so that a file that is copied onto itself stays whole.
        error = cutRegularFile(to.get(), copied);
    }
    if (error == SYSRC_OK && sync) {
        error = toErrorNumber(forceFileSync(to.get()));
    }
    return error != SYSRC_OK ? error : fileClose(to.release());
}

bool fileExists(const char* path) {
    const auto status = statusOf(path);
    return status && S_ISREG(status->st_mode);
}

std::int64_t fileSize(const char* path) {
    return sizeOf(path);
}

std::int64_t fileSize(int fd) {
    return sizeOf(fd);
}

std::uint64_t fileModificationTime(const char* path) {
    return modificationTimeOf(path, true);
}

std::uint64_t fileModificationTime(int fd) {
    return modificationTimeOf(fd, true);
}

std::uint64_t fileModificationTimeUTC(const char* path) {
    return modificationTimeOf(path, false);
}

std::uint64_t fileModificationTimeUTC(int fd) {
    return modificationTimeOf(fd, false);
}

std::int64_t freeSpace(const char* path) {
    struct statvfs status {};
    return UX::statvfs(path, &status) == 0 ? static_cast<std::int64_t>(status.f_bavail * status.f_frsize) : -1;
}

std::int64_t getDeviceID(const char* path) {
    const auto status = statusOf(path);
    return status ? static_cast<std::int64_t>(status->st_dev) : -1;
}

int getPermissions(const char* path) {
    const auto status = statusOf(path);
    return status ? static_cast<int>(status->st_mode & PERMISSION_BITS) : -1;
}

int setPermissions(const char* path, int rights) {
    return toErrorNumber(UX::chmod(path, static_cast<mode_t>(rights) & PERMISSION_BITS));
}

int makeReadOnly(const char* path, bool& wasWritable) {
    const auto status = statusOf(path);
    if (!status) {
        return errno;
    }
    const mode_t mode = status->st_mode & MODE_BITS;
    wasWritable = (mode & S_IWUSR) != 0;
    return wasWritable ? toErrorNumber(UX::chmod(path, (mode & ~mode_t{S_IWUSR}) | S_IRUSR)) : SYSRC_OK;
}

int makeWritable(const char* path, bool& wasReadOnly) {
    const auto status = statusOf(path);
    if (!status) {
        return errno;
    }
    const mode_t mode = status->st_mode & MODE_BITS;
    const mode_t needed = S_ISDIR(status->st_mode) ? S_IWUSR | S_IXUSR : S_IWUSR;
    wasReadOnly = (mode & S_IWUSR) == 0;
    return (mode & needed) == needed ? SYSRC_OK : toErrorNumber(UX::chmod(path, mode | needed | S_IRUSR));
}

}  // namespace FileAccessClient
