#pragma once

#include <vector>

#include "testserver/peer.hpp"

namespace testserver {

/// The numbers are the methods of SOCKS5.
enum class ProxyKind { Socks = 0, SocksWithPassword = 2, CloudConnector = 0x80, Http = -1 };

struct ProxySettings {
    ProxyKind kind = ProxyKind::Socks;

    /// With a user, only these two are accepted. For a cloud connector they are the token and the second field.
    std::string user = {};
    std::string password = {};
    /// A cloud connector can't tell from a request whether a region follows.
    bool expectsRegion = false;
};

/// A proxy that passes bytes on to the loopback addresses, one by one, and gives its own answers in pieces too. It
/// alone knows the name `kName`, which stands for 127.0.0.1. A test that wants other answers scripts a `Peer`.
class Proxy {
public:
    static constexpr char kName[] = "behind.proxy.test";

    explicit Proxy(ProxySettings settings);

    std::uint16_t port() const { return m_peer.port(); }

    /// All that each client has sent up to the end of its request to connect.
    std::vector<Bytes> handshakes() const;

private:
    class Talk;

    void serve(Socket& client);

    const ProxySettings m_settings;
    mutable std::mutex m_mutex;
    std::vector<Bytes> m_handshakes;
    Peer m_peer;
};

}  // namespace testserver
