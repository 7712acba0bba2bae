#include "BasisClient/System/SystemCalls.hpp"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <type_traits>

#include <sys/wait.h>
#include <unistd.h>

#include "BasisClient/System/ProcessInformation.hpp"

namespace SystemClient::UX {
namespace {

constexpr int MAX_CALLS = 10000;

/// What is worth another try besides EINTR, which always is.
enum class Retry {
    Nothing,
    WithoutErrorNumber,
    ResourceShortage,
};

bool isTransient(Retry rule, int error) {
    return (rule == Retry::WithoutErrorNumber && error == 0) ||
           (rule == Retry::ResourceShortage && (error == EAGAIN || error == ENOMEM));
}

template <class Result>
bool isFailure(Result result) {
    if constexpr (std::is_pointer_v<Result>) {
        return result == MAP_FAILED;
    } else {
        return result == static_cast<Result>(-1);
    }
}

/// `errno` is cleared before each call, so that a stale EINTR cannot pass for the call's own, and put back on success,
/// since callers often trace before they look at it.
template <Retry rule = Retry::WithoutErrorNumber, class Call>
auto repeat(Call call) {
    const int previousError = errno;
    for (int calls = 0;;) {
        errno = 0;
        const auto result = call();
        if (!isFailure(result)) {
            errno = previousError;
            return result;
        }
        if (errno != EINTR) {
            if constexpr (rule == Retry::Nothing) {
                return result;
            } else {
                if (!isTransient(rule, errno) || ++calls == MAX_CALLS) {
                    return result;
                }
                sleep(0);
            }
        }
    }
}

/// Linux releases a descriptor even when closing it is interrupted: a second call could close somebody else's.
template <class Call>
int closeOnce(Call call) {
    const int previousError = errno;
    if (call() != 0 && errno != EINTR) {
        return -1;
    }
    errno = previousError;
    return 0;
}

/// `transfer` gets the number of bytes that are done already.
template <class Transfer>
ssize_t transferAll(std::size_t length, Transfer transfer) {
    std::size_t done = 0;
    while (done < length) {
        const ssize_t moved = transfer(done);
        if (moved < 0) {
            return -1;
        }
        if (moved == 0) {
            break;
        }
        done += static_cast<std::size_t>(moved);
    }
    return static_cast<ssize_t>(done);
}

/// The end of a wait, on the monotonic clock.
class Deadline {
public:
    explicit Deadline(std::uint64_t milliseconds)
        : m_end(now() + static_cast<std::int64_t>(std::min(milliseconds, LONGEST_WAIT)) * 1000) {}

    std::int64_t microsecondsLeft() const { return std::max<std::int64_t>(m_end - now(), 0); }

private:
    static constexpr std::uint64_t LONGEST_WAIT = std::uint64_t{1} << 50;  ///< Some 35,000 years.

    static std::int64_t now() {
        timespec time{};
        ::clock_gettime(CLOCK_MONOTONIC, &time);
        return time.tv_sec * 1'000'000 + time.tv_nsec / 1000;
    }

    std::int64_t m_end;
};

/// Gives 0, which no mapping call accepts, when the rounded length does not fit.
std::size_t roundUpToPages(std::size_t length) {
    const std::size_t pageSize = getSystemPageSize();
    return (length + pageSize - 1) / pageSize * pageSize;
}

}  // namespace

// One call a line reads as the table that it is.
// clang-format off
int access(const char* path, int mode) { return repeat([=] { return ::access(path, mode); }); }
int chdir(const char* path) { return repeat([=] { return ::chdir(path); }); }
int chmod(const char* path, mode_t mode) { return repeat([=] { return ::chmod(path, mode); }); }
int chown(const char* path, uid_t owner, gid_t group) { return repeat([=] { return ::chown(path, owner, group); }); }
int dup2(int from, int to) { return repeat([=] { return ::dup2(from, to); }); }
int execv(const char* path, char* const* arguments) { return repeat([=] { return ::execv(path, arguments); }); }
int execvp(const char* file, char* const* arguments) { return repeat([=] { return ::execvp(file, arguments); }); }
int fchmod(int fd, mode_t mode) { return repeat([=] { return ::fchmod(fd, mode); }); }
int fchown(int fd, uid_t owner, gid_t group) { return repeat([=] { return ::fchown(fd, owner, group); }); }
int fcntl(int fd, int command, void* argument) { return repeat([=] { return ::fcntl(fd, command, argument); }); }
int fdatasync(int fd) { return repeat([=] { return ::fdatasync(fd); }); }
pid_t fork() { return repeat(::fork); }
int fstat(int fd, struct stat* status) { return repeat([=] { return ::fstat(fd, status); }); }
int fsync(int fd) { return repeat([=] { return ::fsync(fd); }); }
int ftrunc(int fd, off_t length) { return repeat([=] { return ::ftruncate(fd, length); }); }
gid_t getegid() { return repeat(::getegid); }
uid_t geteuid() { return repeat(::geteuid); }
gid_t getgid() { return repeat(::getgid); }
pid_t getpid() { return repeat(::getpid); }
pid_t getppid() { return repeat(::getppid); }
pid_t getsid(pid_t process) { return repeat([=] { return ::getsid(process); }); }
uid_t getuid() { return repeat(::getuid); }
int kill(pid_t process, int signal) { return repeat([=] { return ::kill(process, signal); }); }
off_t lseek(int fd, off_t offset, int whence) { return repeat([=] { return ::lseek(fd, offset, whence); }); }
int lstat(const char* path, struct stat* status) { return repeat([=] { return ::lstat(path, status); }); }
int mkdir(const char* path, mode_t mode) { return repeat([=] { return ::mkdir(path, mode); }); }
int mkfifo(const char* path, mode_t mode) { return repeat([=] { return ::mkfifo(path, mode); }); }
int mkstemp(char* pattern) { return repeat([=] { return ::mkstemp(pattern); }); }
int msgget(key_t key, int flags) { return repeat([=] { return ::msgget(key, flags); }); }
int munmap(void* address, std::size_t length) { return repeat([=] { return ::munmap(address, length); }); }
int open(const char* path, int flags, mode_t mode) { return repeat([=] { return ::open(path, flags, mode); }); }
int pipe(int* ends) { return repeat([=] { return ::pipe(ends); }); }
int rename(const char* from, const char* to) { return repeat([=] { return ::rename(from, to); }); }
int rmdir(const char* path) { return repeat([=] { return ::rmdir(path); }); }
int semget(key_t key, int count, int flags) { return repeat([=] { return ::semget(key, count, flags); }); }
int setgid(gid_t group) { return repeat([=] { return ::setgid(group); }); }
int setregid(gid_t real, gid_t effective) { return repeat([=] { return ::setregid(real, effective); }); }
int setreuid(uid_t real, uid_t effective) { return repeat([=] { return ::setreuid(real, effective); }); }
int setuid(uid_t user) { return repeat([=] { return ::setuid(user); }); }
int shmdt(const void* address) { return repeat([=] { return ::shmdt(address); }); }
int shmget(key_t key, std::size_t size, int flags) { return repeat([=] { return ::shmget(key, size, flags); }); }
int stat(const char* path, struct stat* status) { return repeat([=] { return ::stat(path, status); }); }
int statvfs(const char* path, struct statvfs* status) { return repeat([=] { return ::statvfs(path, status); }); }
int truncate(const char* path, off_t length) { return repeat([=] { return ::truncate(path, length); }); }
mode_t umask(mode_t mask) { return repeat([=] { return ::umask(mask); }); }
int unlink(const char* path) { return repeat([=] { return ::unlink(path); }); }
int close(int fd) { return closeOnce([=] { return ::close(fd); }); }
int closedir(DIR* directory) { return closeOnce([=] { return ::closedir(directory); }); }
// clang-format on

int execve(const char* path, char* const* arguments, char* const* environment) {
    return repeat([=] { return ::execve(path, arguments, environment); });
}

int msgctl(int queue, int command, msqid_ds* status) {
    return repeat([=] { return ::msgctl(queue, command, status); });
}

int msgsnd(int queue, const void* message, std::size_t size, int flags) {
    return repeat([=] { return ::msgsnd(queue, message, size, flags); });
}

int openat(int directory, const char* path, int flags, mode_t mode) {
    return repeat([=] { return ::openat(directory, path, flags, mode); });
}

int semctl(int set, int number, int command, SemaphoreArgument argument) {
    return repeat([=] { return ::semctl(set, number, command, argument); });
}

int semop(int set, sembuf* operations, std::size_t count) {
    return repeat([=] { return ::semop(set, operations, count); });
}

void* shmat(int segment, const void* address, int flags) {
    return repeat([=] { return ::shmat(segment, address, flags); });
}

int shmctl(int segment, int command, shmid_ds* status) {
    return repeat([=] { return ::shmctl(segment, command, status); });
}

int unlinkat(int directory, const char* path, int flags) {
    return repeat([=] { return ::unlinkat(directory, path, flags); });
}

pid_t waitpid(pid_t process, int* status, int options) {
    return repeat([=] { return ::waitpid(process, status, options); });
}

int poll(pollfd* descriptors, nfds_t count, int timeoutMilliseconds) {
    if (timeoutMilliseconds <= 0) {
        return repeat([=] { return ::poll(descriptors, count, timeoutMilliseconds); });
    }
    const Deadline deadline(static_cast<std::uint64_t>(timeoutMilliseconds));
    return repeat(
        [&] { return ::poll(descriptors, count, static_cast<int>((deadline.microsecondsLeft() + 999) / 1000)); });
}

ssize_t read(int fd, void* buffer, std::size_t length) {
    return repeat<Retry::ResourceShortage>([=] { return ::read(fd, buffer, length); });
}

ssize_t write(int fd, const void* buffer, std::size_t length) {
    return repeat<Retry::ResourceShortage>([=] { return ::write(fd, buffer, length); });
}

ssize_t readv(int fd, const iovec* pieces, int count) {
    return repeat<Retry::ResourceShortage>([=] { return ::readv(fd, pieces, count); });
}

ssize_t writev(int fd, const iovec* pieces, int count) {
    return repeat<Retry::ResourceShortage>([=] { return ::writev(fd, pieces, count); });
}

ssize_t pread(int fd, void* buffer, std::size_t length, off_t offset) {
    return repeat<Retry::ResourceShortage>([=] { return ::pread(fd, buffer, length, offset); });
}

ssize_t pwrite(int fd, const void* buffer, std::size_t length, off_t offset) {
    return repeat<Retry::ResourceShortage>([=] { return ::pwrite(fd, buffer, length, offset); });
}

ssize_t readFull(int fd, void* buffer, std::size_t length) {
    auto* const bytes = static_cast<char*>(buffer);
    return transferAll(length, [=](std::size_t done) { return read(fd, bytes + done, length - done); });
}

ssize_t writeFull(int fd, const void* buffer, std::size_t length) {
    const auto* const bytes = static_cast<const char*>(buffer);
    return transferAll(length, [=](std::size_t done) { return write(fd, bytes + done, length - done); });
}

ssize_t preadFull(int fd, void* buffer, std::size_t length, off_t offset) {
    auto* const bytes = static_cast<char*>(buffer);
    return transferAll(length, [=](std::size_t done) {
        return pread(fd, bytes + done, length - done, offset + static_cast<off_t>(done));
    });
}

ssize_t pwriteFull(int fd, const void* buffer, std::size_t length, off_t offset) {
    const auto* const bytes = static_cast<const char*>(buffer);
    return transferAll(length, [=](std::size_t done) {
        return pwrite(fd, bytes + done, length - done, offset + static_cast<off_t>(done));
    });
}

void* mmap(void* address, std::size_t length, int protection, int flags, int fd, off_t offset) {
    return repeat<Retry::Nothing>([=] { return ::mmap(address, length, protection, flags, fd, offset); });
}

ssize_t msgrcv(int queue, void* message, std::size_t size, long type, int flags) {
    return repeat<Retry::Nothing>([=] { return ::msgrcv(queue, message, size, type, flags); });
}

int select(int count, fd_set* readable, fd_set* writable, fd_set* exceptional, timeval* timeout) {
    // Linux leaves the rest of the time in `timeout`.
    return repeat<Retry::Nothing>([=] { return ::select(count, readable, writable, exceptional, timeout); });
}

int sleep(unsigned long milliseconds) {
    // Not every system leaves the rest of an interrupted wait in the time-out.
    const Deadline deadline(milliseconds);
    return repeat<Retry::Nothing>([&] {
        const std::int64_t rest = deadline.microsecondsLeft();
        timeval timeout{rest / 1'000'000, rest % 1'000'000};
        return ::select(0, nullptr, nullptr, nullptr, &timeout);
    });
}

char* getcwd(char* buffer, std::size_t size) {
    return ::getcwd(buffer, size);
}

DIR* opendir(const char* path) {
    return ::opendir(path);
}

dirent* readdir(DIR* directory) {
    return ::readdir(directory);
}

int readdir_r(DIR* directory, dirent* record, dirent** result) {
    // The C library has deprecated its own form; `readdir` is just as safe on a stream that one thread owns.
    const int previousError = errno;
    errno = 0;
    const dirent* const next = ::readdir(directory);
    const int error = next == nullptr ? errno : 0;
    errno = previousError;
    *result = nullptr;
    if (next == nullptr) {
        return error;
    }
    const std::size_t nameSize = std::strlen(next->d_name) + 1;
    if (nameSize > sizeof record->d_name) {
        return ENAMETOOLONG;
    }
    std::memcpy(record, next, offsetof(dirent, d_name) + nameSize);
    *result = record;
    return 0;
}

int mprotect(void* address, std::size_t length, int protection) {
    return ::mprotect(address, length, protection);
}

int endmntent(std::FILE* /*table*/) {
    return 0;
}

const char* strerror(int error, char* buffer, std::size_t size) {
    const char* const text = ::strerror_r(error, buffer, size);
    return text != nullptr ? text : "<unknown>";
}

const char* translate_errno(int error, int kind, char* buffer, std::size_t size) {
    if (kind == ERRNO_KIND_IPC_IDENTIFIER) {
        switch (error) {
        case ENOENT: return "ENOENT: identifier does not exist";
        case EEXIST: return "EEXIST: identifier already exists";
        case EINVAL: return "EINVAL: invalid parameter passed";
        case ENOSPC: return "ENOSPC: system imposed limit exceeded";
        default: break;
        }
    }
    return strerror(error, buffer, size);
}

void* allocSystemPagesUncached(std::size_t& length, bool shared) {
    length = roundUpToPages(length);
    const int flags = MAP_ANONYMOUS | (shared ? MAP_SHARED : MAP_PRIVATE);
    void* const pages = mmap(nullptr, length, PROT_READ | PROT_WRITE, flags, -1, 0);
    return pages == MAP_FAILED ? nullptr : pages;
}

bool freeSystemPagesUncached(void* address, std::size_t length) {
    return munmap(address, roundUpToPages(length)) == 0;
}

}  // namespace SystemClient::UX
