// The WebSocket transport over the loopback interface, against Poco's WebSocket on a socket of its own, without a
// thread.
//
// Links: talvo_client talvo_testserver Poco::Net

#include <Poco/Net/HTTPClientSession.h>
#include <Poco/Net/HTTPRequest.h>
#include <Poco/Net/HTTPResponse.h>
#include <Poco/Net/WebSocket.h>

#include "Interfaces/Corvane/impl/support/SimpleClientWebSocket.hpp"
#include "benchmarks/comparison.hpp"
#include "testserver/websocket_stream.hpp"

namespace {

using namespace testserver;
using bench::require;

constexpr std::size_t FRAME_SIZE = 64 * 1024;
constexpr int REQUEST_SIZE = 100;

/// Answers every request with frames that are ready made, so that its own work counts little.
Peer::Script answering(std::size_t replyLength) {
    Bytes frames;
    for (std::size_t done = 0; done < replyLength; done += FRAME_SIZE) {
        frames += Frame{Frame::Binary, Bytes(std::min(FRAME_SIZE, replyLength - done), 'x')}.bytes();
    }
    return [frames](Socket& client) {
        sendAll(client, acceptanceOf(receiveHttpHeader(client)));
        while (true) {
            receiveExactly(client, 6 + REQUEST_SIZE);
            sendAll(client, frames);
        }
    };
}

/// A server with one answer, and a client of each kind.
struct Loop {
    explicit Loop(std::size_t replyLength)
        : server(answering(replyLength), std::chrono::minutes(10)), reply(replyLength, '\0') {
        socket.connect(support::StopWatch(), "/", ProxyInfo(item, {}, ""),
                       zemtc::string("127.0.0.1", item.getAllocator()), server.port(), nullptr);
    }

    void ours() {
        std::int64_t elapsed = 0;
        socket.send(request, REQUEST_SIZE, elapsed);
        socket.receive(reply.data(), reply.size(), false, elapsed);
    }

    void theirs() {
        bare.sendFrame(request, REQUEST_SIZE, Poco::Net::WebSocket::FRAME_BINARY);
        for (std::size_t received = 0; received < reply.size();) {
            int flags = 0;
            const int count = bare.receiveFrame(&reply[received], static_cast<int>(reply.size() - received), flags);
            require(count > 0);
            received += static_cast<std::size_t>(count);
        }
    }

    Peer server;
    char request[REQUEST_SIZE] = {};
    Bytes reply;

    Corvane::RuntimeItem item{*GetClientRuntime(nullptr, 0)};
    Network::SimpleClientWebSocket socket{item, 1 << 20, 0, nullptr};

    Poco::Net::HTTPClientSession session{"127.0.0.1", server.port()};
    Poco::Net::HTTPRequest upgrade{"GET", "/", "HTTP/1.1"};
    Poco::Net::HTTPResponse response;
    Poco::Net::WebSocket bare{session, upgrade, response};
};

}  // namespace

void bench::run() {
    Loop large(std::size_t{64} << 20);
    compare(
        {"receive 64 MB in frames of 64 KB", "Poco without a thread", 0.6}, [&] { large.ours(); },
        [&] { large.theirs(); });

    stayOnThisProcessor();
    Loop small(100);
    compare(
        {"round trip of 100 bytes", "Poco without a thread", 0.4}, [&] { small.ours(); }, [&] { small.theirs(); });
}
