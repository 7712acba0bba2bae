#pragma once

#include <cstdint>

namespace Corvane {

class ConnectionURI;
class ConnectProperties;

/// What a connection's properties say about a proxy and a WebSocket. They become the arguments of each session's URI,
/// and both forms are read here: so the socket does what the trace tells.
///
/// The texts are never null. They point into what was read, and are valid until that changes: two of them may hold a
/// token, of which there must be no copy that isn't wiped.
struct ProxyOptions {
    static ProxyOptions read(const ConnectProperties& properties);
    static ProxyOptions read(const ConnectionURI& uri);

    bool usesProxy() const noexcept { return *proxyHost != '\0'; }
    bool usesWebSocket() const noexcept { return *webSocketUrl != '\0'; }

    bool proxyHttp = false;        ///< HTTP CONNECT, not SOCKS5.
    const char* proxyHost = "";    ///< Empty for no proxy.
    std::uint16_t proxyPort = 0;   ///< 0 when the property is no port.
    const char* proxyUserId = "";  ///< For a cloud connector the login token.
    const char* proxyTvwAccount = "";
    const char* proxyRegion = "";
    const char* webSocketUrl = "";           ///< The path of a WebSocket; empty for none.
    std::uint32_t webSocketPingTimeout = 0;  ///< Milliseconds.
};

}  // namespace Corvane
