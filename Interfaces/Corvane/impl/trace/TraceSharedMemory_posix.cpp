#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <csignal>

#include "BasisClient/System/FileDescriptor.hpp"
#include "Interfaces/Corvane/impl/trace/TraceSharedMemory.hpp"

namespace Corvane {

bool isProcessDead(std::int32_t processId) noexcept {
    return processId != 0 && ::kill(processId, 0) != 0 && errno == ESRCH;
}

void TraceSharedMemory::underFileLock(const char* lockPath, void (*create)(const char* path), const char* path) {
    // Closing the descriptor releases the lock.
    const SystemClient::FileDescriptor file(
        ::open(lockPath, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK, S_IRUSR | S_IWUSR));
    if (!file.isOpen()) {
        raiseCannotOpen(lockPath);
    }
    struct flock wholeFile {};
    wholeFile.l_type = F_WRLCK;
    wholeFile.l_whence = SEEK_SET;
    while (::fcntl(file.get(), F_SETLKW, &wholeFile) != 0) {
        if (errno != EINTR) {
            raiseCannotOpen(lockPath);
        }
    }
    create(path);
}

}  // namespace Corvane
