#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <system_error>
#include <utility>

#include "testserver/socket.hpp"

namespace testserver {
namespace {

int checked(int result, const char* call) {
    if (result < 0) {
        throw std::system_error(errno, std::generic_category(), call);
    }
    return result;
}

template <class Value>
void setOption(int descriptor, int level, int name, const Value& value) {
    checked(::setsockopt(descriptor, level, name, &value, sizeof value), "setsockopt");
}

union Address {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6{};

    std::uint16_t port() const { return ntohs(any.sa_family == AF_INET ? v4.sin_port : v6.sin6_port); }
};

Address addressOf(Loopback loopback, std::uint16_t port) {
    Address address;
    if (loopback == Loopback::IPv4) {
        address.v4 = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    } else {
        address.v6 = {AF_INET6, htons(port), 0, in6addr_loopback, 0};
    }
    return address;
}

int openSocket(Loopback loopback) {
    return checked(::socket(addressOf(loopback, 0).any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0), "socket");
}

/// Returns the port; 0 takes a free one.
std::uint16_t bindTo(int descriptor, Loopback loopback, std::uint16_t port) {
    Address address = addressOf(loopback, port);
    socklen_t size = sizeof address;
    if (port != 0) {
        setOption(descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
    }
    checked(::bind(descriptor, &address.any, size), "bind");
    // For a later listener on the same port, which this socket or the remains of its connections would keep out. Before
    // the bind of any free port it would let two sockets choose the same.
    setOption(descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
    checked(::getsockname(descriptor, &address.any, &size), "getsockname");
    return address.port();
}

Transfer failedTransfer(const char* call) {
    switch (errno) {
    case EAGAIN:
    case ETIMEDOUT: return Transfer::TimedOut;
    case EPIPE: return Transfer::Closed;
    case ECONNRESET: return Transfer::Reset;
    default: throw std::system_error(errno, std::generic_category(), call);
    }
}

}  // namespace

bool isAvailable(Loopback loopback) {
    try {
        const Listener listener(loopback, 0, true, std::chrono::seconds(1));
        return true;
    } catch (const std::system_error& failure) {
        if (failure.code() != std::errc::address_family_not_supported &&
            failure.code() != std::errc::address_not_available) {
            throw;
        }
        return false;
    }
}

Socket Socket::connectTo(Loopback loopback, std::uint16_t port, std::chrono::milliseconds timeLimit) {
    Socket socket(openSocket(loopback), timeLimit);
    const Address address = addressOf(loopback, port);
    checked(::connect(socket.m_descriptor, &address.any, sizeof address), "connect");
    return socket;
}

Socket::Socket(int descriptor, std::chrono::milliseconds timeLimit) : m_descriptor(descriptor) {
    const timeval limit{timeLimit.count() / 1000, timeLimit.count() % 1000 * 1000};
    try {
        setOption(descriptor, SOL_SOCKET, SO_RCVTIMEO, limit);
        setOption(descriptor, SOL_SOCKET, SO_SNDTIMEO, limit);
        setOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1);
    } catch (...) {
        close();
        throw;
    }
}

Socket::Socket(Socket&& other) noexcept : m_descriptor(std::exchange(other.m_descriptor, -1)) {}

Socket::~Socket() {
    close();
}

Transfer Socket::receive(std::span<char> buffer, std::size_t& received) {
    for (received = 0; received < buffer.size();) {
        const ssize_t count = ::recv(m_descriptor, &buffer[received], buffer.size() - received, 0);
        if (count > 0) {
            received += count;
        } else if (count == 0) {
            return Transfer::Closed;
        } else if (errno != EINTR) {
            return failedTransfer("recv");
        }
    }
    return Transfer::Done;
}

Transfer Socket::send(ByteView bytes) {
    while (!bytes.empty()) {
        const ssize_t count = ::send(m_descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0) {
            bytes.remove_prefix(count);
        } else if (errno != EINTR) {
            return failedTransfer("send");
        }
    }
    return Transfer::Done;
}

Transfer Socket::awaitClose(std::chrono::microseconds time) {
    const auto end = std::chrono::steady_clock::now() + time;
    for (auto left = std::chrono::nanoseconds(time); left.count() > 0; left = end - std::chrono::steady_clock::now()) {
        pollfd watched{m_descriptor, POLLRDHUP, 0};
        const timespec limit{left.count() / std::nano::den, left.count() % std::nano::den};
        const int ready = ::ppoll(&watched, 1, &limit, nullptr);
        if (ready > 0) {
            return (watched.revents & POLLERR) != 0 ? Transfer::Reset : Transfer::Closed;
        }
        if (ready < 0 && errno != EINTR) {
            checked(ready, "ppoll");
        }
    }
    return Transfer::TimedOut;
}

bool Socket::isAbandoned() const {
    pollfd watched{m_descriptor, POLLRDHUP, 0};
    return ::poll(&watched, 1, 0) > 0;
}

std::uint16_t Socket::peerPort() const {
    Address address;
    socklen_t size = sizeof address;
    return ::getpeername(m_descriptor, &address.any, &size) == 0 ? address.port() : 0;
}

void Socket::interrupt() {
    const std::lock_guard lock(m_closing);
    if (m_descriptor >= 0) {
        ::shutdown(m_descriptor, SHUT_RDWR);
    }
}

void Socket::close() {
    const std::lock_guard lock(m_closing);
    if (m_descriptor >= 0) {
        ::close(std::exchange(m_descriptor, -1));
    }
}

void Socket::reset() {
    setOption(m_descriptor, SOL_SOCKET, SO_LINGER, linger{1, 0});
    close();
}

ReservedPort::ReservedPort(Loopback loopback)
    : m_socket(openSocket(loopback), std::chrono::seconds(1)), m_number(bindTo(m_socket.m_descriptor, loopback, 0)) {}

Listener::Listener(Loopback loopback, std::uint16_t port, bool acceptsConnections, std::chrono::milliseconds timeLimit)
    : m_socket(openSocket(loopback), timeLimit), m_timeLimit(timeLimit) {
    const int descriptor = m_socket.m_descriptor;
    m_port = bindTo(descriptor, loopback, port);
    checked(::listen(descriptor, acceptsConnections ? SOMAXCONN : 0), "listen");
    if (!acceptsConnections) {
        // A backlog of 0 holds one connection. The listener is readable once that one is in it.
        m_backlogFiller.emplace(Socket::connectTo(loopback, m_port, timeLimit));
        pollfd watched{descriptor, POLLIN, 0};
        checked(::poll(&watched, 1, static_cast<int>(timeLimit.count())), "poll");
    }
}

std::optional<Socket> Listener::accept() {
    while (true) {
        const int descriptor = ::accept4(m_socket.m_descriptor, nullptr, nullptr, SOCK_CLOEXEC);
        if (descriptor < 0 && errno == EINVAL) {
            return std::nullopt;
        }
        if (descriptor >= 0 || (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED)) {
            return Socket(checked(descriptor, "accept"), m_timeLimit);
        }
    }
}

void Listener::close() {
    m_backlogFiller.reset();
    m_socket.close();
}

}  // namespace testserver
