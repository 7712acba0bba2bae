#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "zemt/impl/console.hpp"

namespace zemtc::impl {
namespace {

/// The host process shares the descriptor and may have made it non-blocking.
bool waitUntilWritable(int descriptor) {
    pollfd request{.fd = descriptor, .events = POLLOUT, .revents = 0};
    return ::poll(&request, 1, -1) >= 0 || errno == EINTR;
}

}  // namespace

streamsize writeChars(int descriptor, const char* first, const char* last) {
    const char* next = first;
    while (next != last) {
        const ssize_t written = ::write(descriptor, next, static_cast<std::size_t>(last - next));
        if (written > 0) {
            next += written;
            continue;
        }
        const bool mayRetry = written < 0 && (errno == EINTR || (errno == EAGAIN && waitUntilWritable(descriptor)));
        if (!mayRetry) {
            break;
        }
    }
    return next - first;
}

streamsize readChars(int descriptor, char* buffer, streamsize size) {
    while (true) {
        const ssize_t count = ::read(descriptor, buffer, static_cast<std::size_t>(size));
        if (count >= 0) {
            return count;
        }
        if (errno != EINTR) {
            return 0;
        }
    }
}

}  // namespace zemtc::impl
