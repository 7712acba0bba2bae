#include "testserver/proxy.hpp"

#include <system_error>

namespace testserver {
namespace {

struct Target {
    std::string host;
    std::uint16_t port = 0;
};

std::optional<Socket> connectTo(const Target& target) {
    const bool isIPv4 = target.host == "127.0.0.1" || target.host == Proxy::kName;
    if (!isIPv4 && target.host != "::1") {
        return std::nullopt;
    }
    try {
        return Socket::connectTo(isIPv4 ? Loopback::IPv4 : Loopback::IPv6, target.port, std::chrono::seconds(30));
    } catch (const std::system_error&) {
        return std::nullopt;
    }
}

/// Runs until either side has gone, and then ends the other direction too.
void passOn(Socket& from, Socket& to) {
    char byte = 0;
    for (Transfer state = Transfer::Done; state == Transfer::Done || state == Transfer::TimedOut;) {
        std::size_t received = 0;
        if (state = from.receive({&byte, 1}, received); state == Transfer::Done) {
            state = to.send({&byte, 1});
        }
    }
    from.interrupt();
    to.interrupt();
}

}  // namespace

/// One client's handshake. A client that breaks the rules, or is refused, is dropped by `PeerHasGone`.
class Proxy::Talk {
public:
    Talk(Socket& client, const ProxySettings& settings) : m_client(client), m_settings(settings) {}

    Target readRequest() { return m_settings.kind == ProxyKind::Http ? readHttp() : readSocks(); }
    const Bytes& received() const { return m_received; }

    void answer(bool isConnected) {
        if (m_settings.kind == ProxyKind::Http) {
            sendInPieces(m_client,
                         isConnected ? "HTTP/1.1 200 OK\r\nVia: test\r\n\r\n" : "HTTP/1.1 502 Bad Gateway\r\n\r\n", 9);
        } else {
            sendInPieces(m_client, fromHex(isConnected ? "050000017f0000010438" : "05050001000000000000"), 3);
        }
    }

private:
    Target readHttp() {
        m_received = receiveHttpHeader(m_client);
        const Bytes credentials = toBase64(m_settings.user + ':' + m_settings.password);
        if (!m_settings.user.empty() &&
            m_received.find("\r\nProxy-Authorization: Basic " + credentials + "\r\n") == Bytes::npos) {
            refuse("HTTP/1.1 407 Proxy Authentication Required\r\n\r\n");
        }
        const std::size_t end = m_received.find(" HTTP/1.1\r\n");
        const std::size_t colon = m_received.rfind(':', end);
        if (!m_received.starts_with("CONNECT ") || end == Bytes::npos || colon == Bytes::npos) {
            refuse("HTTP/1.1 400 Bad Request\r\n\r\n");
        }
        const std::string host = m_received.substr(8, colon - 8);
        return {host == "[::1]" ? "::1"
                : host == "::1" ? ""
                                : host,
                static_cast<std::uint16_t>(std::strtoul(&m_received[colon + 1], nullptr, 10))};
    }

    Target readSocks() {
        expect("05");
        const char method = static_cast<char>(m_settings.kind);
        if (field(1).find(method) == Bytes::npos) {
            refuse(fromHex("05ff"));
        }
        sendInPieces(m_client, Bytes{5, method});
        if (m_settings.kind != ProxyKind::Socks) {
            checkCredentials();
        }
        expect("05010003");
        return {field(1), static_cast<std::uint16_t>(number(2))};
    }

    void checkCredentials() {
        expect("01");
        const Bytes user = field(m_settings.kind == ProxyKind::CloudConnector ? 4 : 1);
        const Bytes password = field(1);
        if (m_settings.expectsRegion) {
            field(1);
        }
        if (!m_settings.user.empty() && (user != m_settings.user || password != m_settings.password)) {
            refuse(fromHex("0101"));
        }
        sendInPieces(m_client, fromHex("0100"));
    }

    Bytes read(std::size_t count) {
        Bytes bytes = receiveExactly(m_client, count);
        m_received += bytes;
        return bytes;
    }

    std::size_t number(std::size_t width) { return fromBigEndian(read(width)); }
    Bytes field(std::size_t widthOfLength) { return read(number(widthOfLength)); }

    void expect(std::string_view hex) {
        if (toHex(read(hex.size() / 2)) != hex) {
            throw PeerHasGone();
        }
    }

    [[noreturn]] void refuse(ByteView answer) {
        sendAll(m_client, answer);
        throw PeerHasGone();
    }

    Socket& m_client;
    const ProxySettings& m_settings;
    Bytes m_received;
};

Proxy::Proxy(ProxySettings settings)
    : m_settings(std::move(settings)), m_peer([this](Socket& client) { serve(client); }) {}

std::vector<Bytes> Proxy::handshakes() const {
    const std::lock_guard lock(m_mutex);
    return m_handshakes;
}

void Proxy::serve(Socket& client) {
    Talk talk(client, m_settings);
    std::optional<Socket> server = connectTo(talk.readRequest());
    {
        const std::lock_guard lock(m_mutex);
        m_handshakes.push_back(talk.received());
    }
    talk.answer(server.has_value());
    if (server) {
        const std::jthread back([&] { passOn(*server, client); });
        passOn(client, *server);
    }
}

}  // namespace testserver
