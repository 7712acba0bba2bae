// Round trips of a `SocketCommunication` over the loopback interface, against bare sockets with the same server.
// Links: talvo_client talvo_testserver

#include <sys/eventfd.h>

#include "BasisClient/System/FileDescriptor.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"
#include "benchmarks/comparison.hpp"
#include "testserver/server.hpp"

namespace {

using testserver::Bytes;
using testserver::ByteView;
namespace at = testserver::at;
using bench::require;

constexpr std::size_t HEADERS_SIZE = 56;

/// Serves as a request and as a reply: neither side looks at more than its length.
Bytes packetOf(std::size_t length) {
    Bytes packet(length, '\0');
    testserver::store<std::uint32_t>(packet, at::varpartLength, length - testserver::kPacketHeaderSize);
    return packet;
}

class BareSocket {
public:
    explicit BareSocket(std::uint16_t port) {
        const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        const int on = 1;
        require(::setsockopt(m_socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) == 0);
        require(::connect(m_socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
        char reply[testserver::kInfoReply.size()];
        blockingRoundTrip(testserver::kInfoRequest, reply, sizeof reply);
    }

    /// The fewest calls possible, for a client that knows the reply's length and needs neither time-out nor abort.
    void blockingRoundTrip(ByteView request, char* reply, std::size_t length) {
        require(::send(m_socket.get(), request.data(), request.size(), MSG_NOSIGNAL) == std::ssize(request));
        for (std::size_t received = 0; received < length;) {
            received += receive(reply + received, length - received, 0);
        }
    }

    /// The calls that the client makes: a probe, and a poll before each transfer.
    void pollingRoundTrip(ByteView request, char* reply, std::size_t length) {
        pollfd probe{m_socket.get(), POLLIN, 0};
        require(::poll(&probe, 1, 0) == 0);
        await(POLLOUT);
        require(::send(m_socket.get(), request.data(), request.size(), MSG_NOSIGNAL | MSG_DONTWAIT) ==
                std::ssize(request));
        std::size_t received = 0;
        for (const std::size_t end : {HEADERS_SIZE, length}) {
            while (received < end) {
                await(POLLIN);
                received += receive(reply + received, end - received, MSG_DONTWAIT);
            }
        }
    }

private:
    void await(short events) {
        pollfd entries[] = {{m_socket.get(), events, 0}, {m_abortEvent.get(), POLLIN, 0}};
        require(::poll(entries, 2, -1) == 1);
    }

    std::size_t receive(char* buffer, std::size_t size, int flags) {
        const ssize_t count = ::recv(m_socket.get(), buffer, size, flags);
        require(count > 0);
        return static_cast<std::size_t>(count);
    }

    SystemClient::FileDescriptor m_socket{::socket(AF_INET, SOCK_STREAM, 0)};
    SystemClient::FileDescriptor m_abortEvent{::eventfd(0, EFD_NONBLOCK)};
};

/// A server with one answer, and a client of each kind.
struct Loop {
    explicit Loop(std::size_t replyLength)
        : server({.timeLimit = std::chrono::minutes(10), .checksRequests = false, .recordsRequests = false}),
          bare(server.port()),
          reply(packetOf(replyLength)) {
        server.always(testserver::When::anyRequest(), testserver::answers(reply));
        link.open(support::NO_TIMEOUT, nullptr);
    }

    void ours() {
        void* buffer = reply.data();
        std::size_t length = 0;
        std::int64_t networkTime = 0;
        link.request(request.data(), request.size(), support::NO_TIMEOUT, networkTime, false);
        link.receive(&buffer, reply.size(), length, support::NO_TIMEOUT, networkTime, allocator);
        require(buffer == reply.data() && length == reply.size());
    }

    void polling() { bare.pollingRoundTrip(request, reply.data(), reply.size()); }
    void blocking() { bare.blockingRoundTrip(request, reply.data(), reply.size()); }

    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    testserver::Server server;
    BareSocket bare;
    Corvane::ConnectionURI uri{("znvq:remote://" + server.address() + "/").c_str(), allocator};
    Corvane::SocketCommunication link{uri, *GetClientRuntime(nullptr, 0), allocator, nullptr, nullptr, nullptr};
    Bytes request = packetOf(100);
    Bytes reply;
};

}  // namespace

void bench::run() {
    Loop large(std::size_t{64} << 20);
    compare(
        {"receive a reply of 64 MB", "blocking recv", 0.8}, [&] { large.ours(); }, [&] { large.blocking(); });

    stayOnThisProcessor();
    Loop small(100);
    compare(
        {"round trip of 100 bytes", "the same system calls", 0.9}, [&] { small.ours(); }, [&] { small.polling(); });
    compare(
        {"round trip of 100 bytes", "a blocking socket"}, [&] { small.ours(); }, [&] { small.blocking(); });
}
