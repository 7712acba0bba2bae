// Lets a peer of arbitrary bytes answer the handshake of a proxy or a WebSocket, or send the frames after a proper one.
// The first byte chooses among these, the second says how many bytes arrive at a time.
#include <cstdlib>

#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/Proxy.hpp"
#include "Interfaces/Corvane/impl/support/SimpleClientWebSocket.hpp"
#include "testserver/websocket_stream.hpp"

namespace {

using namespace Network;

enum class Exchange { Socks, Http, WebSocketHandshake, Frames };

struct Input {
    Exchange exchange;
    std::size_t segment;
    std::string bytes;
};

/// Takes whatever is sent, gives the input, and then the end of the stream.
class ScriptedSocket final : public NonBlockingSocket {
public:
    ScriptedSocket(Corvane::Runtime& runtime, int family, Input input)
        : NonBlockingSocket(Corvane::RuntimeItem(runtime), family, nullptr), m_input(std::move(input)) {}

    int connect(const sockaddr* /*address*/, std::uint32_t /*length*/, std::int64_t* /*elapsed*/) override { return 0; }
    int poll(short /*events*/, int /*timeout*/) override { return 1; }
    int poll(short /*events*/, int /*timeout*/, const FileDescriptor& /*abortEvent*/) override { return 1; }
    int getsockname(sockaddr* /*address*/, std::uint32_t* /*length*/) override { return 0; }

    int send(const void* data, int length, int /*flags*/) override {
        if (m_input.exchange == Exchange::Frames && !m_hasAccepted) {
            m_hasAccepted = true;
            m_input.bytes.insert(0, testserver::acceptanceOf(std::string(static_cast<const char*>(data), length)));
        }
        return length;
    }

    int recv(void* buffer, int size, int /*flags*/, const char* /*callName*/) override {
        const std::size_t count =
            m_input.bytes.copy(static_cast<char*>(buffer), std::min<std::size_t>(size, m_input.segment), m_position);
        m_position += count;
        return static_cast<int>(count);
    }

private:
    Input m_input;
    std::size_t m_position = 0;
    bool m_hasAccepted = false;
};

class ScriptedRuntime final : public Corvane::ClientRuntime, Corvane::ClientFactory {
public:
    Corvane::Factory& getFactory() override { return *this; }

    Input input{};

private:
    NonBlockingSocket* createNonBlockingSocket(Runtime& runtime, zemtc::allocator& allocator, int family,
                                               const Corvane::TracerSource* /*source*/) override {
        return zemtc::make_auto<ScriptedSocket>(allocator, runtime, family, input).release();
    }
};

void talk(const Corvane::RuntimeItem& item, const Input& input) {
    zemtc::allocator& allocator = item.getAllocator();
    const zemtc::string host("127.0.0.1", allocator);
    if (input.exchange == Exchange::Socks || input.exchange == Exchange::Http) {
        Proxy proxy(item, zemtc::make_auto<Address>(allocator, item, Address::Resolve::All, host.c_str(), 1, nullptr),
                    false, nullptr, nullptr);
        proxy.connect({}, support::StopWatch(), {}, {},
                      ProxyInfo(item,
                                {.proxyHttp = input.exchange == Exchange::Http,
                                 .proxyHost = host.c_str(),
                                 .proxyPort = 1,
                                 .proxyUserId = "me"},
                                "pw"),
                      "db", 1, nullptr);
        return;
    }
    SimpleClientWebSocket socket(item, 300, 0, nullptr);
    socket.connect(support::StopWatch(), "/", ProxyInfo(item, {}, ""), host, 1, nullptr);
    char piece[77];
    std::int64_t elapsed = 0;
    for (std::size_t received = 0; received <= input.bytes.size();) {
        received += static_cast<std::size_t>(socket.receive(piece, sizeof piece, elapsed));
    }
    std::abort();  // more came out than went in
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    static ScriptedRuntime runtime;
    runtime.input = {static_cast<Exchange>(data[0] % 4), data[1] != 0 ? data[1] : size + 200, {data + 2, data + size}};
    try {
        talk(Corvane::RuntimeItem(runtime), runtime.input);
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        if (error.error_no() / 1000 != 89) {
            std::abort();  // no error of the network layer
        }
    }
    return 0;
}
