// Shutting a socket down doesn't end a call that waits on it here. So the sockets never block, and every wait is made
// of short ones, between which it looks whether it was interrupted.
#include <winsock2.h>
#include <ws2tcpip.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "testserver/socket.hpp"

namespace testserver {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kSlice(5);
constexpr std::size_t kLargestPiece = 64 * 1024;  // Windows takes a piece whole, however little the peer reads

[[noreturn]] void fail(const char* call) {
    throw std::system_error(::WSAGetLastError(), std::system_category(), call);
}

int checked(int result, const char* call) {
    if (result < 0) {
        fail(call);
    }
    return result;
}

template <class Value>
void setOption(int descriptor, int level, int name, const Value& value) {
    checked(::setsockopt(descriptor, level, name, reinterpret_cast<const char*>(&value), sizeof value), "setsockopt");
}

struct Address {
    SOCKADDR_INET inet{};

    Address() = default;
    Address(Loopback loopback, std::uint16_t port) {
        if (loopback == Loopback::IPv4) {
            inet.si_family = AF_INET;
            inet.Ipv4.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        } else {
            inet.si_family = AF_INET6;
            inet.Ipv6.sin6_addr.s6_addr[15] = 1;
        }
        inet.Ipv4.sin_port = htons(port);  // in the same place for both families
    }

    sockaddr* get() { return reinterpret_cast<sockaddr*>(&inet); }
    std::uint16_t port() const { return ntohs(inet.Ipv4.sin_port); }
};

int openSocket(Loopback loopback) {
    [[maybe_unused]] static const int started = [] {
        WSADATA data;
        return ::WSAStartup(MAKEWORD(2, 2), &data);
    }();
    return checked(static_cast<int>(::WSASocketW(Address(loopback, 0).inet.si_family, SOCK_STREAM, 0, nullptr, 0,
                                                 WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT)),
                   "socket");
}

/// Returns the port; 0 takes a free one. Sockets share a port only if all have asked for that before their bind, so it
/// must be a port that the caller knows to be its own.
std::uint16_t bindTo(int descriptor, Loopback loopback, std::uint16_t port) {
    Address address(loopback, port);
    int size = sizeof address;
    if (port != 0) {
        setOption(descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
    }
    checked(::bind(descriptor, address.get(), size), "bind");
    checked(::getsockname(descriptor, address.get(), &size), "getsockname");
    return address.port();
}

/// Returns a port that nobody has at this moment.
std::uint16_t freePort(Loopback loopback) {
    return Listener(loopback, 0, true, std::chrono::seconds(1)).port();
}

/// Returns what has happened to the socket, or 0 when `end` has come or the socket is interrupted.
short await(int descriptor, short events, Clock::time_point end, const std::atomic<bool>& interrupted) {
    WSAPOLLFD watched{static_cast<SOCKET>(descriptor), events, 0};
    for (auto now = Clock::now(); now < end && !interrupted; now = Clock::now()) {
        const auto wait = std::min(std::chrono::ceil<std::chrono::milliseconds>(end - now), kSlice);
        if (checked(::WSAPoll(&watched, 1, static_cast<int>(wait.count())), "WSAPoll") > 0) {
            return watched.revents;
        }
    }
    return 0;
}

/// Repeats `step`, which is a `recv` or a `send`, until it has moved `size` bytes.
Transfer transfer(int descriptor, short events, std::chrono::milliseconds timeLimit,
                  const std::atomic<bool>& interrupted, std::size_t size, std::size_t& moved, auto step) {
    for (moved = 0; moved < size;) {
        const int count = interrupted ? 0 : step(static_cast<int>(std::min(size - moved, kLargestPiece)));
        if (count > 0) {
            moved += count;
            continue;
        }
        switch (count == 0 ? WSAESHUTDOWN : ::WSAGetLastError()) {
        case WSAEWOULDBLOCK:
            if (await(descriptor, events, Clock::now() + timeLimit, interrupted) == 0 && !interrupted) {
                return Transfer::TimedOut;
            }
            break;
        case WSAETIMEDOUT: return Transfer::TimedOut;
        case WSAESHUTDOWN:
        case WSAECONNABORTED: return Transfer::Closed;
        case WSAECONNRESET: return Transfer::Reset;
        default: fail(events == POLLIN ? "recv" : "send");
        }
    }
    return Transfer::Done;
}

}  // namespace

bool isAvailable(Loopback loopback) {
    try {
        const Listener listener(loopback, 0, true, std::chrono::seconds(1));
        return true;
    } catch (const std::system_error& failure) {
        if (failure.code().value() != WSAEAFNOSUPPORT && failure.code().value() != WSAEADDRNOTAVAIL) {
            throw;
        }
        return false;
    }
}

Socket Socket::connectTo(Loopback loopback, std::uint16_t port, std::chrono::milliseconds timeLimit) {
    Socket socket(openSocket(loopback), timeLimit);
    Address address(loopback, port);
    if (::connect(socket.m_descriptor, address.get(), sizeof address) != 0) {
        int error = ::WSAGetLastError();
        if (error == WSAEWOULDBLOCK) {
            int size = sizeof error;
            error = WSAETIMEDOUT;
            if (await(socket.m_descriptor, POLLOUT, Clock::now() + timeLimit, socket.m_interrupted) != 0) {
                checked(::getsockopt(socket.m_descriptor, SOL_SOCKET, SO_ERROR, reinterpret_cast<char*>(&error), &size),
                        "getsockopt");
            }
        }
        if (error != 0) {
            throw std::system_error(error, std::system_category(), "connect");
        }
    }
    return socket;
}

Socket::Socket(int descriptor, std::chrono::milliseconds timeLimit) : m_descriptor(descriptor), m_timeLimit(timeLimit) {
    try {
        u_long on = 1;
        checked(::ioctlsocket(descriptor, FIONBIO, &on), "ioctlsocket");
        setOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1);
    } catch (...) {
        close();
        throw;
    }
}

Socket::Socket(Socket&& other) noexcept
    : m_descriptor(std::exchange(other.m_descriptor, -1)),
      m_timeLimit(other.m_timeLimit),
      m_interrupted(other.m_interrupted.load()) {}

Socket::~Socket() {
    close();
}

Transfer Socket::receive(std::span<char> buffer, std::size_t& received) {
    return transfer(m_descriptor, POLLIN, m_timeLimit, m_interrupted, buffer.size(), received,
                    [&](int piece) { return ::recv(m_descriptor, &buffer[received], piece, 0); });
}

Transfer Socket::send(ByteView bytes) {
    std::size_t sent = 0;
    return transfer(m_descriptor, POLLOUT, m_timeLimit, m_interrupted, bytes.size(), sent,
                    [&](int piece) { return ::send(m_descriptor, &bytes[sent], piece, 0); });
}

Transfer Socket::awaitClose(std::chrono::microseconds time) {
    const short events = await(m_descriptor, 0, Clock::now() + time, m_interrupted);
    if (events == 0) {
        return m_interrupted ? Transfer::Closed : Transfer::TimedOut;
    }
    return (events & POLLERR) != 0 ? Transfer::Reset : Transfer::Closed;
}

bool Socket::isAbandoned() const {
    WSAPOLLFD watched{static_cast<SOCKET>(m_descriptor), 0, 0};
    return m_interrupted || ::WSAPoll(&watched, 1, 0) > 0;
}

std::uint16_t Socket::peerPort() const {
    Address address;
    int size = sizeof address;
    return ::getpeername(m_descriptor, address.get(), &size) == 0 ? address.port() : 0;
}

void Socket::interrupt() {
    const std::lock_guard lock(m_closing);
    m_interrupted = true;
    if (m_descriptor >= 0) {
        ::shutdown(m_descriptor, SD_SEND);
    }
}

void Socket::close() {
    const std::lock_guard lock(m_closing);
    if (m_descriptor >= 0) {
        ::closesocket(std::exchange(m_descriptor, -1));
    }
}

void Socket::reset() {
    setOption(m_descriptor, SOL_SOCKET, SO_LINGER, linger{1, 0});
    close();
}

ReservedPort::ReservedPort(Loopback loopback)
    : m_socket(openSocket(loopback), std::chrono::seconds(1)),
      m_number(bindTo(m_socket.m_descriptor, loopback, freePort(loopback))) {}

Listener::Listener(Loopback loopback, std::uint16_t port, bool acceptsConnections, std::chrono::milliseconds timeLimit)
    : m_socket(openSocket(loopback), timeLimit), m_timeLimit(timeLimit) {
    const int descriptor = m_socket.m_descriptor;
    m_port = bindTo(descriptor, loopback, port);
    checked(::listen(descriptor, acceptsConnections ? SOMAXCONN : 0), "listen");
    if (!acceptsConnections) {
        // A backlog of 0 holds one connection. The listener is readable once that one is in it.
        m_backlogFiller.emplace(Socket::connectTo(loopback, m_port, timeLimit));
        await(descriptor, POLLIN, Clock::now() + timeLimit, m_socket.m_interrupted);
    }
}

std::optional<Socket> Listener::accept() {
    while (await(m_socket.m_descriptor, POLLIN, Clock::time_point::max(), m_socket.m_interrupted) != 0) {
        const auto descriptor = static_cast<int>(::accept(m_socket.m_descriptor, nullptr, nullptr));
        if (descriptor >= 0 || (::WSAGetLastError() != WSAEWOULDBLOCK && ::WSAGetLastError() != WSAECONNRESET)) {
            return Socket(checked(descriptor, "accept"), m_timeLimit);
        }
    }
    return std::nullopt;
}

void Listener::close() {
    m_backlogFiller.reset();
    m_socket.close();
}

}  // namespace testserver
