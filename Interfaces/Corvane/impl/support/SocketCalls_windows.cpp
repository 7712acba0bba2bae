#include "Interfaces/Corvane/impl/support/SocketCalls.hpp"

#include <algorithm>
#include <span>

#include "BasisClient/System/SystemErrorText.hpp"

namespace Network::SocketCalls {

const CallName POLL{"NonBlockingSocket::poll() ::select()", "select"};

int openNonBlocking(int addressFamily, int type, CallName& failedCall) {
    const SOCKET opened =
        ::WSASocketW(addressFamily, type, 0, nullptr, 0, WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT);
    const auto socket = static_cast<int>(opened);
    if (u_long on = 1; opened != INVALID_SOCKET && ::ioctlsocket(opened, FIONBIO, &on) != 0) {
        failedCall = {"NonBlockingSocket::makeNonBlocking() ::ioctlsocket()", "fcntl"};
        close(socket);
        return -1;
    }
    return socket;
}

void close(int socket) {
    const DWORD error = ::GetLastError();
    ::closesocket(socket);
    ::SetLastError(error);
}

/// A socket that doesn't block takes a copy of everything at once, for which the system has no room when that is much.
std::int64_t send(int socket, const void* data, std::size_t length, int flags) {
    constexpr std::size_t LARGEST_PIECE = std::size_t{1} << 20;
    return ::send(socket, static_cast<const char*>(data), static_cast<int>(std::min(length, LARGEST_PIECE)), flags);
}

int setOption(int socket, int level, int option, const void* value, socklen_t length) {
    return option == NO_SUCH_OPTION ? 0 : ::setsockopt(socket, level, option, static_cast<const char*>(value), length);
}

bool isInProgress(int error) noexcept {
    return error == WSAEWOULDBLOCK;
}

/// Not `gai_strerror`, which has one buffer for all threads here.
void describeLookUp(int result, char* text, std::size_t size) noexcept {
    DiagnoseClient::getSystemErrorMessage(result, text, size);
}

/// Not `WSAPoll`, which misses a failed connect on older systems. `select` shows that in its third set.
int poll(pollfd* entries, std::size_t count, int timeout) {
    fd_set readable{};
    fd_set writable{};
    fd_set failed{};
    for (const pollfd& entry : std::span(entries, count)) {
        if ((entry.events & POLLIN) != 0) {
            FD_SET(entry.fd, &readable);
        }
        if ((entry.events & POLLOUT) != 0) {
            FD_SET(entry.fd, &writable);
        }
        FD_SET(entry.fd, &failed);
    }
    const auto orNull = [](fd_set& set) { return set.fd_count != 0 ? &set : nullptr; };  // an empty set is an error
    timeval limit{timeout / 1000, timeout % 1000 * 1000};
    if (::select(0, orNull(readable), orNull(writable), &failed, timeout >= 0 ? &limit : nullptr) == SOCKET_ERROR) {
        return -1;
    }
    int ready = 0;
    for (pollfd& entry : std::span(entries, count)) {
        entry.revents = static_cast<short>((FD_ISSET(entry.fd, &readable) ? POLLIN : 0) |
                                           (FD_ISSET(entry.fd, &writable) ? POLLOUT : 0) |
                                           (FD_ISSET(entry.fd, &failed) ? POLLERR : 0));
        ready += entry.revents != 0 ? 1 : 0;
    }
    return ready;
}

}  // namespace Network::SocketCalls
