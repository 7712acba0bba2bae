// What a client says to a proxy. Each function replaces the content of `request`, which wipes what it has held.
#pragma once

#include <cstdint>
#include <string_view>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Interfaces/Corvane/impl/support/ProxyInfo.hpp"

namespace Network {

/// Whether the text can stand in the first line of an HTTP request: it has neither blanks nor control characters.
bool fitsRequestLine(std::string_view text) noexcept;

/// Throws ERR_NETWORK_INVALID_REMOTE_ADDRESS for a host that is empty, or that would write a request of its own.
void checkHttpTarget(std::string_view host);

/// CONNECT of HTTP (RFC 7231, 4.3.6), with Basic credentials. Throws as `checkHttpTarget`.
void buildHttpConnect(Crypto::DynamicBuffer& request, const ProxyInfo& proxy, std::string_view host,
                      std::uint16_t port);

// SOCKS5 (RFC 1928). A text that is too long for its field throws that field's error.

inline constexpr std::uint8_t SOCKS_VERSION = 5;
/// The first byte of both kinds of credentials, and of the answer to them.
inline constexpr std::uint8_t SOCKS_AUTHENTICATION_VERSION = 1;

enum class SocksMethod : std::uint8_t { None = 0, GssApi = 1, UserPassword = 2, OrvikCloud = 0x80 };
enum class SocksAddressType : std::uint8_t { IPv4 = 1, DomainName = 3, IPv6 = 4 };

/// Offers all four methods.
void buildSocksGreeting(Crypto::DynamicBuffer& request);

/// RFC 1929. The account of a cloud connector takes the place of the user.
void buildSocksUserPassword(Crypto::DynamicBuffer& request, const ProxyInfo& proxy);

/// | bytes |                                                      |
/// | 1     | version                                              |
/// | 4 + n | the login token after its length, big-endian        |
/// | 1 + n | the location id in Base64; without one, the password |
/// | 1 + n | the region in Base64; left out without one           |
void buildSocksOrvikCloud(Crypto::DynamicBuffer& request, const ProxyInfo& proxy);

/// The host goes as a domain name, also when it is an address.
void buildSocksConnect(Crypto::DynamicBuffer& request, std::string_view host, std::uint16_t port);

}  // namespace Network
