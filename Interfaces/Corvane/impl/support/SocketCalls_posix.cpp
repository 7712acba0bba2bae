#include "Interfaces/Corvane/impl/support/SocketCalls.hpp"

#include <cerrno>
#include <cstdio>

#include "BasisClient/System/SystemCalls.hpp"

namespace Network::SocketCalls {

const CallName POLL{"NonBlockingSocket::doPoll() ::poll()", "poll"};

int openNonBlocking(int addressFamily, int type, CallName& /*failedCall*/) {
    return ::socket(addressFamily, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
}

void close(int socket) {
    SystemClient::UX::close(socket);
}

std::int64_t send(int socket, const void* data, std::size_t length, int flags) {
    return ::send(socket, data, length, flags);
}

int setOption(int socket, int level, int option, const void* value, socklen_t length) {
    return ::setsockopt(socket, level, option, value, length);
}

bool isInProgress(int error) noexcept {
    return error == EINPROGRESS;
}

void describeLookUp(int result, char* text, std::size_t size) noexcept {
    std::snprintf(text, size, "%s", ::gai_strerror(result));
}

int poll(pollfd* entries, std::size_t count, int timeout) {
    return SystemClient::UX::poll(entries, count, timeout);
}

}  // namespace Network::SocketCalls
