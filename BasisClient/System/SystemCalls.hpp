// Thin wrappers of the POSIX calls, with the calls' own arguments and results. They repeat what only failed for the
// moment, and a call that succeeds leaves `errno` as it was. Only the operating system's own files include this.
#pragma once

#include <cstddef>

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/msg.h>
#include <sys/select.h>
#include <sys/sem.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/types.h>
#include <sys/uio.h>

#include <cstdio>

namespace SystemClient::UX {

static_assert(sizeof(off_t) == 8, "file offsets have 64 bits");

// Repeated after EINTR, and up to 10,000 calls in all when they fail without an error number.

int access(const char* path, int mode);
int chdir(const char* path);
int chmod(const char* path, mode_t mode);
int chown(const char* path, uid_t owner, gid_t group);
int dup2(int from, int to);
int execv(const char* path, char* const* arguments);
int execve(const char* path, char* const* arguments, char* const* environment);
int execvp(const char* file, char* const* arguments);
int fchmod(int fd, mode_t mode);
int fchown(int fd, uid_t owner, gid_t group);
int fcntl(int fd, int command, void* argument);
int fdatasync(int fd);
pid_t fork();
int fstat(int fd, struct stat* status);
int fsync(int fd);
int ftrunc(int fd, off_t length);
gid_t getegid();
uid_t geteuid();
gid_t getgid();
pid_t getpid();
pid_t getppid();
pid_t getsid(pid_t process);
uid_t getuid();
int kill(pid_t process, int signal);
off_t lseek(int fd, off_t offset, int whence);
int lstat(const char* path, struct stat* status);
int mkdir(const char* path, mode_t mode);
int mkfifo(const char* path, mode_t mode);
int mkstemp(char* pattern);
int msgctl(int queue, int command, msqid_ds* status);
int msgget(key_t key, int flags);
int msgsnd(int queue, const void* message, std::size_t size, int flags);
int munmap(void* address, std::size_t length);
int open(const char* path, int flags, mode_t mode);
int openat(int directory, const char* path, int flags, mode_t mode);
int pipe(int* ends);
int rename(const char* from, const char* to);
int rmdir(const char* path);
int semget(key_t key, int count, int flags);
int semop(int set, sembuf* operations, std::size_t count);
int setgid(gid_t group);
int setregid(gid_t real, gid_t effective);
int setreuid(uid_t real, uid_t effective);
int setuid(uid_t user);
void* shmat(int segment, const void* address, int flags);
int shmctl(int segment, int command, shmid_ds* status);
int shmdt(const void* address);
int shmget(key_t key, std::size_t size, int flags);
int stat(const char* path, struct stat* status);
int statvfs(const char* path, struct statvfs* status);
int truncate(const char* path, off_t length);
mode_t umask(mode_t mask);
int unlink(const char* path);
int unlinkat(int directory, const char* path, int flags);
pid_t waitpid(pid_t process, int* status, int options);

/// The fourth argument of `semctl`, which POSIX leaves to the caller to define.
union SemaphoreArgument {
    int value;
    semid_ds* status;
    unsigned short* values;
};
int semctl(int set, int number, int command, SemaphoreArgument argument = {});

/// Goes on with the rest of the time-out after an interruption.
int poll(pollfd* descriptors, nfds_t count, int timeoutMilliseconds);

/// Called once: an interrupted call has released the descriptor all the same and counts as success.
int close(int fd);
int closedir(DIR* directory);

// Repeated after EINTR, and up to 10,000 calls in all after EAGAIN or ENOMEM.

ssize_t read(int fd, void* buffer, std::size_t length);
ssize_t write(int fd, const void* buffer, std::size_t length);
ssize_t readv(int fd, const iovec* pieces, int count);
ssize_t writev(int fd, const iovec* pieces, int count);
ssize_t pread(int fd, void* buffer, std::size_t length, off_t offset);
ssize_t pwrite(int fd, const void* buffer, std::size_t length, off_t offset);

/// Transfer until all is done or a transfer moves nothing (the end of the file). Return the bytes moved, or -1.
ssize_t readFull(int fd, void* buffer, std::size_t length);
ssize_t writeFull(int fd, const void* buffer, std::size_t length);
ssize_t preadFull(int fd, void* buffer, std::size_t length, off_t offset);
ssize_t pwriteFull(int fd, const void* buffer, std::size_t length, off_t offset);

// Repeated after EINTR.

void* mmap(void* address, std::size_t length, int protection, int flags, int fd, off_t offset);
ssize_t msgrcv(int queue, void* message, std::size_t size, long type, int flags);
int select(int count, fd_set* readable, fd_set* writable, fd_set* exceptional, timeval* timeout);

/// Sleeps the whole time, whatever signals arrive. Returns the result of `select`.
int sleep(unsigned long milliseconds);

// Never repeated.

char* getcwd(char* buffer, std::size_t size);
DIR* opendir(const char* path);
/// The record is valid until the thread reads any directory again: the kernel layer keeps one for each thread.
dirent* readdir(DIR* directory);
/// Copies the next record to `record`; `*result` is `record`, or null at the end. Returns 0 or the error number.
int readdir_r(DIR* directory, dirent* record, dirent** result);
int mprotect(void* address, std::size_t length, int protection);

/// Does nothing and returns 0.
int endmntent(std::FILE* table);

/// The text of an error number, either in `buffer` or in constant memory; "<unknown>" when the system has none.
const char* strerror(int error, char* buffer, std::size_t size);

/// The `kind` of `translate_errno` that has its own texts for the errors of IPC identifiers.
inline constexpr int ERRNO_KIND_IPC_IDENTIFIER = 1;
const char* translate_errno(int error, int kind, char* buffer, std::size_t size);

/// Maps anonymous, writable pages and rounds `length` up to what was mapped. Returns null on failure.
void* allocSystemPagesUncached(std::size_t& length, bool shared);
/// Unmaps what `allocSystemPagesUncached` gave. Returns true on success.
bool freeSystemPagesUncached(void* address, std::size_t length);

}  // namespace SystemClient::UX
