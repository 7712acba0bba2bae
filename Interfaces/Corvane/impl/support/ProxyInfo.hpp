#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "zemt/string.hpp"

/// The proxy settings of one connection, for as long as it takes to connect. It copies no text, as user id and password
/// are secrets: the texts of `options` and `password` must outlive it.
class ProxyInfo : public Corvane::RuntimeItem {
public:
    /// `password` must not be null.
    ProxyInfo(const Corvane::RuntimeItem& item, const Corvane::ProxyOptions& options, const char* password) noexcept
        : RuntimeItem(item), m_options(options), m_password(password) {}

    /// Returns the settings as a WebSocket uses them: always HTTP, and without a user id no credentials.
    ProxyInfo forWebSocket() const noexcept;

    bool isProxied() const noexcept { return m_options.usesProxy(); }
    /// HTTP CONNECT, not SOCKS5.
    bool isHTTPProxy() const noexcept { return m_options.proxyHttp; }
    /// Whether a CONNECT request of HTTP carries the credentials, even empty ones.
    bool sendsBasicCredentials() const noexcept { return m_sendsBasicCredentials; }

    const char* getProxyHostname() const noexcept { return m_options.proxyHost; }
    std::uint16_t getProxyPort() const noexcept { return m_options.proxyPort; }
    const char* getProxyUserID() const noexcept { return m_options.proxyUserId; }
    const char* getProxyPassword() const noexcept { return m_password; }

    // What a cloud connector expects. Each is empty when its setting is.

    zemtc::string getProxyTVZLocationBase64() const;
    zemtc::string getProxyRegionBase64() const;
    /// Returns "1." and the location id in Base64, whose halves around its first "." are encoded one by one.
    zemtc::string getProxyTVWAccountBase64() const;

private:
    Corvane::ProxyOptions m_options;
    const char* m_password;
    bool m_sendsBasicCredentials = true;
};
