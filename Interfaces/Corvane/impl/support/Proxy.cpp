#include "Interfaces/Corvane/impl/support/Proxy.hpp"

#include <array>

#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/AddScopeTime.hpp"
#include "Interfaces/Corvane/impl/support/HttpAnswer.hpp"
#include "Interfaces/Corvane/impl/support/ProxyRequests.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "zemt/raise.hpp"

namespace Network {
namespace {

using Corvane::TracerSource;
using InterfacesCommon::TracedCall;

/// The errors of the SOCKS5 reply codes 1 to 8.
constexpr std::array SOCKS_FAILURES = {
    Network__ERR_NETWORK_PROXY_CONNECT_SOCKSSERVER_FAIL,  // 1
    Network__ERR_NETWORK_PROXY_CONNECT_RULESET,           // 2
    Network__ERR_NETWORK_PROXY_CONNECT_NET_UNREACHABLE,   // 3
    Network__ERR_NETWORK_PROXY_CONNECT_HOST_UNREACHABLE,  // 4
    Network__ERR_NETWORK_PROXY_CONNECT_CONN_REFUSED,      // 5
    Network__ERR_NETWORK_PROXY_CONNECT_TTL_EXPIRED,       // 6
    Network__ERR_NETWORK_PROXY_CONNECT_CMD_UNSUPPORTED,   // 7
    Network__ERR_NETWORK_PROXY_CONNECT_BAD_ADDRESS_TYPE,  // 8
};

/// One talk with a proxy, under one time limit. It reads each answer to its end, since a late rest would be taken for
/// the server's first bytes. What comes after the last answer is dropped: the client speaks first.
class Handshake {
public:
    Handshake(SimpleClientSocket& socket, const ProxyInfo& proxy, const support::StopWatch& watch,
              const TracerSource* tracerSource)
        : m_socket(socket),
          m_proxy(proxy),
          m_limit(watch.limit),
          m_deadline(Deadline::of(watch)),
          m_tracerSource(tracerSource),
          m_request(socket.getAllocator()) {}

    void runHttp(std::string_view host, std::uint16_t port);
    void runSocks(std::string_view host, std::uint16_t port);

private:
    int receiveHttpAnswer(zemtc::string& text);
    void receiveMoreOfHeader(zemtc::string& text);

    void authenticate(SocksMethod method);
    bool doProxyUserPassAuthentication();
    bool doProxyOrvikCloudAuthentication();
    bool checkProxyAuthenticationResult();
    void receiveSocksReply();
    void checkSocksVersion(std::uint8_t version) const;

    void sendRequest();
    /// Returns the count, at least 1.
    std::size_t receiveSome(void* buffer, std::size_t size);
    std::array<std::uint8_t, 2> receivePair();
    [[noreturn]] void throwTimeout(const zemtc::error_code& code) const;

    SimpleClientSocket& m_socket;
    const ProxyInfo& m_proxy;
    const std::uint64_t m_limit;
    const Deadline m_deadline;
    const TracerSource* const m_tracerSource;
    Crypto::DynamicBuffer m_request;
};

// ---- HTTP

[[noreturn]] void throwMalformedAnswer(const char* reason) {
    zemtc::raise(Network__ERR_NETWORK_HTTP_PROXY_EXCEPTION(), zemtc::msgarg_text("proxyexc", reason));
}

void Handshake::runHttp(std::string_view host, std::uint16_t port) {
    buildHttpConnect(m_request, m_proxy, host, port);
    sendRequest();
    zemtc::string text(m_socket.getAllocator());
    while (receiveHttpAnswer(text) < 200) {
    }
}

/// Takes one answer from the front of `text`, which it fills as needed. Returns its status, from 100 to 299.
int Handshake::receiveHttpAnswer(zemtc::string& text) {
    constexpr std::size_t NONE = std::string_view::npos;
    std::size_t searched = 0;
    while (text.view().find('\n', searched) == NONE) {
        searched = text.size();
        receiveMoreOfHeader(text);
    }
    const Corvane::HttpStatus status = Corvane::readHttpStatus(text.view().substr(0, text.view().find('\n') + 1));
    if (status.isMalformed) {
        throwMalformedAnswer(status.text.c_str());
    }
    if (status.number < 100 || status.number > 299) {
        zemtc::raise(Network__ERR_NETWORK_HTTP_PROXY_CONNECT_FAIL(),
                     zemtc::msgarg_text("proxyrc", status.text.c_str()));
    }

    std::size_t end = Corvane::findEndOfHttpHeader(text.view(), 0);
    while (end >= Corvane::LONGEST_HTTP_HEADER) {
        searched = text.size();
        receiveMoreOfHeader(text);
        end = Corvane::findEndOfHttpHeader(text.view(), searched);
    }
    text.erase(0, end);
    return status.number;
}

void Handshake::receiveMoreOfHeader(zemtc::string& text) {
    if (text.size() >= Corvane::LONGEST_HTTP_HEADER) {
        throwMalformedAnswer("Header too long");
    }
    char piece[4096];
    text.append(piece, receiveSome(piece, sizeof piece));
}

// ---- SOCKS5

void Handshake::runSocks(std::string_view host, std::uint16_t port) {
    buildSocksGreeting(m_request);
    sendRequest();
    const auto [version, method] = receivePair();
    checkSocksVersion(version);
    authenticate(static_cast<SocksMethod>(method));

    buildSocksConnect(m_request, host, port);
    sendRequest();
    receiveSocksReply();
}

void Handshake::authenticate(SocksMethod method) {
    switch (method) {
    case SocksMethod::None: return;
    case SocksMethod::UserPassword:
        if (!doProxyUserPassAuthentication()) {
            zemtc::raise(Network__ERR_NETWORK_PROXY_AUTH_USERPASS_REJECT());
        }
        return;
    case SocksMethod::OrvikCloud:
        if (!doProxyOrvikCloudAuthentication()) {
            zemtc::raise(Network__ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_REJECT());
        }
        return;
    default:
        zemtc::raise(Network__ERR_NETWORK_PROXY_AUTH_UNSUPPORTED(),
                     zemtc::message_argument("mode", static_cast<int>(method)));
    }
}

bool Handshake::doProxyUserPassAuthentication() {
    buildSocksUserPassword(m_request, m_proxy);
    sendRequest();
    return checkProxyAuthenticationResult();
}

bool Handshake::doProxyOrvikCloudAuthentication() {
    buildSocksOrvikCloud(m_request, m_proxy);
    sendRequest();
    return checkProxyAuthenticationResult();
}

bool Handshake::checkProxyAuthenticationResult() {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientSocket::checkAuthenticationResult", &m_socket);
    const auto [version, status] = receivePair();
    if (version == SOCKS_AUTHENTICATION_VERSION && status == 0) {
        TRACE_LINE(m_tracerSource, DISTRIBUTION_INFO, "Proxy authentication succeeded");
        return true;
    }
    TRACE_LINE(
        m_tracerSource, DISTRIBUTION_INFO,
        "Failed authentication proxy response - version is " << int{version} << " and the response is " << int{status});
    return false;
}

/// The reply: version, code, a reserved byte, the type of an address, the address, and two bytes of a port.
void Handshake::receiveSocksReply() {
    constexpr std::size_t HEAD = 4;
    constexpr std::size_t PORT = 2;
    std::uint8_t reply[HEAD + 1 + 255 + PORT];
    std::size_t received = 0;
    const auto receiveAtLeast = [&](std::size_t length) {
        while (received < length) {
            received += receiveSome(reply + received, sizeof reply - received);
        }
    };

    receiveAtLeast(2);
    checkSocksVersion(reply[0]);
    if (const std::size_t code = reply[1]; code > SOCKS_FAILURES.size()) {
        zemtc::raise(Network__ERR_NETWORK_PROXY_CONNECT_FAIL(), zemtc::message_argument("proxyrc", int{reply[1]}));
    } else if (code != 0) {
        zemtc::raise(SOCKS_FAILURES[code - 1]());
    }

    receiveAtLeast(HEAD);
    switch (static_cast<SocksAddressType>(reply[HEAD - 1])) {
    case SocksAddressType::IPv4: receiveAtLeast(HEAD + 4 + PORT); break;
    case SocksAddressType::IPv6: receiveAtLeast(HEAD + 16 + PORT); break;
    case SocksAddressType::DomainName:
        receiveAtLeast(HEAD + 1);
        receiveAtLeast(HEAD + 1 + reply[HEAD] + PORT);
        break;
    default: break;  // its length is unknown
    }
}

void Handshake::checkSocksVersion(std::uint8_t version) const {
    if (version != SOCKS_VERSION) {
        zemtc::raise(Network__ERR_NETWORK_PROXY_NOTSOCKSV5(), zemtc::msgarg_text("host", m_proxy.getProxyHostname()),
                     zemtc::message_argument("port", int{m_proxy.getProxyPort()}));
    }
}

// ---- The calls of the transport. The deadline is tested first: a proxy that floods never makes a call wait.

void Handshake::sendRequest() {
    m_socket.checkDropped();
    for (std::string_view rest = m_request.view(); !rest.empty();) {
        if (m_deadline.hasPassed()) {
            throwTimeout(Network__ERR_NETWORK_SEND_TIMEOUT());
        }
        rest.remove_prefix(m_socket.sendSome(rest.data(), rest.size(), m_deadline, m_socket.getAbortEvent()));
    }
    m_request.clear(/*release=*/true);
}

std::size_t Handshake::receiveSome(void* buffer, std::size_t size) {
    const std::size_t count =
        m_deadline.hasPassed() ? 0 : m_socket.receiveSome(buffer, size, m_deadline, m_socket.getAbortEvent());
    if (count == 0) {
        throwTimeout(Network__ERR_NETWORK_RECV_TIMEOUT());
    }
    return count;
}

std::array<std::uint8_t, 2> Handshake::receivePair() {
    std::array<std::uint8_t, 2> pair{};
    if (receiveSome(pair.data(), pair.size()) == 1) {
        receiveSome(&pair[1], 1);
    }
    return pair;
}

void Handshake::throwTimeout(const zemtc::error_code& code) const {
    zemtc::exception error = zemtc::make_error(code, zemtc::message_argument("timeout", m_limit));
    m_socket.addHostToException(error);
    zemtc::tThrow(error);
}

}  // namespace

void Proxy::connect(const zemtc::auto_ptr<Address>& bindAddress, const support::StopWatch& watch,
                    const KeepAliveSettings& keepAlive, const TcpSocketSettings& tcp, const ProxyInfo& proxy,
                    std::string_view host, std::uint16_t port, std::int64_t* elapsed) {
    if (proxy.isHTTPProxy()) {
        checkHttpTarget(host);
    }
    if (elapsed != nullptr) {
        *elapsed = 0;
    }
    connect(bindAddress, watch.hasLimit() ? static_cast<std::uint32_t>(watch.limit) : support::NO_TIMEOUT, keepAlive,
            tcp, elapsed);
    doProxyHandshake(proxy, host, port, watch, elapsed);
}

void Proxy::doProxyHandshake(const ProxyInfo& proxy, std::string_view host, std::uint16_t port,
                             const support::StopWatch& watch, std::int64_t* elapsed) {
    const AddScopeTime time(elapsed);
    Handshake handshake(*this, proxy, watch, getTracerSource());
    if (proxy.isHTTPProxy()) {
        handshake.runHttp(host, port);
    } else {
        handshake.runSocks(host, port);
    }
    TRACE_LINE(getTracerSource(), DISTRIBUTION_INFO,
               "Using " << (proxy.isHTTPProxy() ? "HTTP" : "SOCKS") << " proxy to connect to " << host << ':' << port);
}

}  // namespace Network
