// `select` waits for sockets only, so the counter is a datagram socket on the loopback address that is connected to
// itself. Each count is one datagram.
#include <cstring>

#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/Eventfd.hpp"
#include "Interfaces/Corvane/impl/support/SocketCalls.hpp"
#include "zemt/raise.hpp"

namespace {

namespace SocketCalls = Network::SocketCalls;

[[noreturn]] void fail(const char* call) {
    const zemtc::msgarg_sysrc reason(::WSAGetLastError());
    zemtc::raise(Network__ERR_NETWORK_SYSTEM_CALL_FAILED(), reason, zemtc::msgarg_text("call", call),
                 zemtc::msgarg_text("host", ""));
}

int openConnectedToItself() {
    SocketCalls::CallName ignored{};
    const int socket = SocketCalls::openNonBlocking(AF_INET, SOCK_DGRAM, ignored);
    if (socket == -1) {
        fail("eventfd");
    }
    sockaddr_in own{};
    own.sin_family = AF_INET;
    own.sin_addr.s_addr = ::htonl(INADDR_LOOPBACK);
    auto* const address = reinterpret_cast<sockaddr*>(&own);
    int length = sizeof own;
    if (::bind(socket, address, length) != 0 || ::getsockname(socket, address, &length) != 0 ||
        ::connect(socket, address, length) != 0) {
        SocketCalls::close(socket);
        fail("eventfd");
    }
    return socket;
}

}  // namespace

Eventfd::Eventfd() : m_descriptor(openConnectedToItself()) {}

Eventfd::~Eventfd() {
    SocketCalls::close(m_descriptor);
}

std::int64_t Eventfd::read(void* buffer, std::size_t size) {
    std::uint64_t sum = 0;
    if (size < sizeof sum) {
        ::WSASetLastError(WSAEINVAL);
        fail("read");
    }
    for (std::uint64_t count = 0; ::recv(m_descriptor, reinterpret_cast<char*>(&count), sizeof count, 0) >= 0;) {
        sum += count;
    }
    if (::WSAGetLastError() != WSAEWOULDBLOCK) {
        fail("read");
    }
    if (sum == 0) {
        return -1;
    }
    std::memcpy(buffer, &sum, sizeof sum);
    return sizeof sum;
}

std::int64_t Eventfd::write(const void* data, std::size_t length) {
    constexpr int COUNT_SIZE = sizeof(std::uint64_t);
    ::WSASetLastError(WSAEINVAL);
    if (length < COUNT_SIZE || ::send(m_descriptor, static_cast<const char*>(data), COUNT_SIZE, 0) != COUNT_SIZE) {
        fail("write");
    }
    return COUNT_SIZE;
}
