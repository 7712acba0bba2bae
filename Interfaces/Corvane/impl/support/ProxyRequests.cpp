#include "Interfaces/Corvane/impl/support/ProxyRequests.hpp"

#include <algorithm>
#include <sstream>
#include <string>

#include <Poco/Net/HTTPRequest.h>

#include "Communication/NetworkErrorCodes.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "zemt/ostream.hpp"
#include "zemt/raise.hpp"

namespace Network {
namespace {

using Crypto::DynamicBuffer;

constexpr std::size_t LONGEST_FIELD = 255;
constexpr std::size_t LONGEST_TOKEN = 524288;
constexpr std::uint8_t SOCKS_CONNECT = 1;

/// Appends the lowest byte of each value.
template <class... Values>
void appendBytes(DynamicBuffer& request, Values... values) {
    const std::uint8_t bytes[] = {static_cast<std::uint8_t>(values)...};
    request.append(bytes, sizeof bytes);
}

void appendText(DynamicBuffer& request, std::string_view text) {
    request.append(text.data(), text.size());
}

/// Appends a text after one byte of length.
void appendField(DynamicBuffer& request, std::string_view text, const zemtc::error_code& tooLong) {
    if (text.size() > LONGEST_FIELD) {
        zemtc::raise(tooLong);
    }
    appendBytes(request, text.size());
    appendText(request, text);
}

/// Lets a stream write into a wiping buffer, and keeps nothing itself.
class BufferWriter final : public zemtc::streambuf {
public:
    explicit BufferWriter(DynamicBuffer& buffer) : m_buffer(buffer) {}

private:
    int_type overflow(int_type character) override {
        appendBytes(m_buffer, character);
        return character;
    }

    DynamicBuffer& m_buffer;
};

/// Not by Poco, whose strings would leave copies of the password on the heap.
void appendBasicCredentials(DynamicBuffer& request, const ProxyInfo& proxy) {
    DynamicBuffer credentials(request.getAllocator());
    credentials << proxy.getProxyUserID() << ":" << proxy.getProxyPassword();
    request << "Proxy-Authorization: Basic ";

    // With the room in place no write fails, which the stream would keep to itself.
    request.resize(request.size_used() + (credentials.size_used() + 2) / 3 * 4, /*keepContent=*/true);
    BufferWriter writer(request);
    zemtc::ostream stream(&writer);
    Crypto::Primitive::Base64::encode(credentials.get(), credentials.size_used(), stream);
    request << "\r\n";
}

}  // namespace

bool fitsRequestLine(std::string_view text) noexcept {
    return std::none_of(text.begin(), text.end(), [](unsigned char byte) { return byte <= ' ' || byte == 0x7F; });
}

void checkHttpTarget(std::string_view host) {
    if (host.empty() || !fitsRequestLine(host)) {
        zemtc::raise(Network__ERR_NETWORK_INVALID_REMOTE_ADDRESS());
    }
}

void buildHttpConnect(DynamicBuffer& request, const ProxyInfo& proxy, std::string_view host, std::uint16_t port) {
    using Poco::Net::HTTPRequest;
    checkHttpTarget(host);
    zemtc::string target(proxy.getAllocator());
    CombineAddressStrAndPort(host.data(), host.size(), port, target);

    HTTPRequest header(HTTPRequest::HTTP_CONNECT, std::string(target.view()), HTTPRequest::HTTP_1_1);
    header.setHost(std::string(host), port);
    header.setKeepAlive(true);
    std::ostringstream text;
    text.exceptions(std::ios::badbit);
    header.write(text);

    constexpr std::string_view BLANK_LINE = "\r\n";
    request.clear();
    appendText(request, text.str());
    if (proxy.sendsBasicCredentials()) {
        request.trimBack(BLANK_LINE.size());
        appendBasicCredentials(request, proxy);
        appendText(request, BLANK_LINE);
    }
}

void buildSocksGreeting(DynamicBuffer& request) {
    request.clear();
    appendBytes(request, SOCKS_VERSION, 4, SocksMethod::None, SocksMethod::GssApi, SocksMethod::UserPassword,
                SocksMethod::OrvikCloud);
}

void buildSocksUserPassword(DynamicBuffer& request, const ProxyInfo& proxy) {
    const zemtc::string account = proxy.getProxyTVWAccountBase64();
    request.clear();
    appendBytes(request, SOCKS_AUTHENTICATION_VERSION);
    appendField(request, account.empty() ? proxy.getProxyUserID() : account.view(),
                Network__ERR_NETWORK_PROXY_AUTH_USERPASS_USERLONG());
    appendField(request, proxy.getProxyPassword(), Network__ERR_NETWORK_PROXY_AUTH_USERPASS_PWDLONG());
}

void buildSocksOrvikCloud(DynamicBuffer& request, const ProxyInfo& proxy) {
    const std::string_view token = proxy.getProxyUserID();
    if (token.size() > LONGEST_TOKEN) {
        zemtc::raise(Network__ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_USERLONG());
    }
    request.clear();
    appendBytes(request, SOCKS_AUTHENTICATION_VERSION, 0, token.size() >> 16, token.size() >> 8, token.size());
    appendText(request, token);

    const zemtc::string location = proxy.getProxyTVZLocationBase64();
    appendField(request, location.empty() ? proxy.getProxyPassword() : location.view(),
                Network__ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_PWDLONG());
    if (const zemtc::string region = proxy.getProxyRegionBase64(); !region.empty()) {
        appendField(request, region.view(), Network__ERR_NETWORK_PROXY_AUTH_ORVIKCLOUD_REGIONLONG());
    }
}

void buildSocksConnect(DynamicBuffer& request, std::string_view host, std::uint16_t port) {
    request.clear();
    appendBytes(request, SOCKS_VERSION, SOCKS_CONNECT, 0, SocksAddressType::DomainName);
    appendField(request, host, Network__ERR_NETWORK_PROXY_QUENDA_HOSTNAME_TOO_LONG());
    appendBytes(request, port >> 8, port);
}

}  // namespace Network
