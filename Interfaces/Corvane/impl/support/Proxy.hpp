#pragma once

#include <string_view>

#include "Interfaces/Corvane/impl/support/ProxyInfo.hpp"
#include "Interfaces/Corvane/impl/support/SimpleClientSocket.hpp"

namespace Network {

/// A TCP transport whose remote address is that of an HTTP proxy, a SOCKS5 proxy or a cloud connector. Once the proxy
/// has opened the way to the server, it is the plain transport.
class Proxy final : public SimpleClientSocket {
public:
    using SimpleClientSocket::connect;
    using SimpleClientSocket::SimpleClientSocket;

    /// Connects to the proxy, with the whole limit of `watch`, and shakes hands in what is left of it. `elapsed` may be
    /// null; it is set to the microseconds spent in the network.
    void connect(const zemtc::auto_ptr<Address>& bindAddress, const support::StopWatch& watch,
                 const KeepAliveSettings& keepAlive, const TcpSocketSettings& tcp, const ProxyInfo& proxy,
                 std::string_view host, std::uint16_t port, std::int64_t* elapsed);

    /// Has the connected proxy open the way to `host`, which only the proxy looks up. Throws the proxy errors of
    /// NetworkErrorCodes.hpp and those of the transport; a send or receive time-out when `watch` runs out.
    void doProxyHandshake(const ProxyInfo& proxy, std::string_view host, std::uint16_t port,
                          const support::StopWatch& watch, std::int64_t* elapsed);
};

}  // namespace Network
