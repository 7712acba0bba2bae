#pragma once

#include <cerrno>
#include <utility>

#include "BasisClient/System/SystemCalls.hpp"

namespace SystemClient {

/// Owns a POSIX descriptor, or none (-1). Closing it at the end of the scope leaves `errno` alone, so that the reason
/// of an early return survives. Where the result of closing matters, `release` the descriptor and close it by hand.
class FileDescriptor {
public:
    explicit FileDescriptor(int fd) noexcept : m_fd(fd) {}

    FileDescriptor(const FileDescriptor&) = delete;
    FileDescriptor& operator=(const FileDescriptor&) = delete;

    ~FileDescriptor() {
        if (isOpen()) {
            const int error = errno;
            UX::close(m_fd);
            errno = error;
        }
    }

    bool isOpen() const noexcept { return m_fd >= 0; }
    int get() const noexcept { return m_fd; }
    int release() noexcept { return std::exchange(m_fd, -1); }

private:
    int m_fd;
};

}  // namespace SystemClient
