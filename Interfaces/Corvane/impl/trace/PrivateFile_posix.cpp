#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "BasisClient/System/FileDescriptor.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/trace/PrivateFile.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using Existing = PrivateFile::Existing;

constexpr mode_t OWNER_ONLY = S_IRUSR | S_IWUSR;

/// A failure is not reported: whatever stays in the way is judged when it has been opened.
void clearName(const char* path, Existing existing) {
    struct stat status {};
    if (::lstat(path, &status) != 0 || !(S_ISREG(status.st_mode) || S_ISLNK(status.st_mode))) {
        return;
    }
    if (existing == Existing::Archive) {
        static_cast<void>(std::rename(path, zemtc::string(path, clientlib_allocator()).append(".archive").c_str()));
    } else if (existing == Existing::Remove) {
        ::unlink(path);
    }
}

}  // namespace

bool PrivateFile::open(const char* path, Existing existing) {
    close();
    clearName(path, existing);

    // Without O_NONBLOCK a FIFO would wait for its reader.
    int descriptor = -1;
    do {
        descriptor = ::open(path, O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, OWNER_ONLY);
    } while (descriptor < 0 && errno == EINTR);
    SystemClient::FileDescriptor file(descriptor);

    struct stat status {};
    if (!file.isOpen() || ::fstat(descriptor, &status) != 0) {
        return false;
    }
    const bool appends = existing == Existing::Append;
    if (!S_ISCHR(status.st_mode)) {
        if (!S_ISREG(status.st_mode) || status.st_uid != ::geteuid() || status.st_nlink > 1) {
            errno = EPERM;
            return false;
        }
        if (((status.st_mode & ALLPERMS) != OWNER_ONLY && ::fchmod(descriptor, OWNER_ONLY) != 0) ||
            (!appends && status.st_size != 0 && ::ftruncate(descriptor, 0) != 0)) {
            return false;
        }
    }
    if (::fcntl(descriptor, F_SETFL, appends ? O_APPEND : 0) != 0) {
        return false;
    }
    m_initialSize = appends ? static_cast<std::uint64_t>(status.st_size) : 0;
    m_handle = file.release();
    return true;
}

std::size_t PrivateFile::write(std::string_view bytes) noexcept {
    std::size_t written = 0;
    while (written < bytes.size()) {
        const ssize_t count = ::write(static_cast<int>(m_handle), bytes.data() + written, bytes.size() - written);
        if (count > 0) {
            written += static_cast<std::size_t>(count);
        } else if (count == 0 || errno != EINTR) {
            break;
        }
    }
    return written;
}

bool PrivateFile::close() noexcept {
    return !isOpen() || ::close(static_cast<int>(std::exchange(m_handle, NO_HANDLE))) == 0 || errno == EINTR;
}

}  // namespace Corvane
