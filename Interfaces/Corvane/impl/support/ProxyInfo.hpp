#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "zemt/string.hpp"

/// The proxy settings of one connection, for as long as it takes to connect.
class ProxyInfo : public Corvane::RuntimeItem {
public:
    /// An empty `host` is no proxy. For a cloud connector `userId` is the login token. `password` is not copied and
    /// must not be null.
    ProxyInfo(const Corvane::RuntimeItem& item, bool isHttp, const zemtc::string& host, std::uint16_t port,
              const zemtc::string& userId, const char* password, const zemtc::string& tvzLocation,
              const zemtc::string& region);

    /// Returns the settings as a WebSocket uses them: always HTTP, and without a user id no credentials.
    ProxyInfo forWebSocket() const;

    bool isProxied() const noexcept { return !m_host.empty(); }
    /// HTTP CONNECT, not SOCKS5.
    bool isHTTPProxy() const noexcept { return m_isHttp; }
    /// Whether a CONNECT request of HTTP carries the credentials, even empty ones.
    bool sendsBasicCredentials() const noexcept { return m_sendsBasicCredentials; }

    const zemtc::string& getProxyHostname() const noexcept { return m_host; }
    std::uint16_t getProxyPort() const noexcept { return m_port; }
    const zemtc::string& getProxyUserID() const noexcept { return m_userId; }
    const char* getProxyPassword() const noexcept { return m_password; }

    // What a cloud connector expects. Each is empty when its setting is.

    zemtc::string getProxyTVZLocationBase64() const;
    zemtc::string getProxyRegionBase64() const;
    /// Returns "1." and the location id in Base64, whose halves around its first "." are encoded one by one.
    zemtc::string getProxyTVWAccountBase64() const;

private:
    bool m_isHttp;
    bool m_sendsBasicCredentials = true;
    zemtc::string m_host;
    std::uint16_t m_port;
    zemtc::string m_userId;
    const char* m_password;
    zemtc::string m_tvzLocation;
    zemtc::string m_region;
};
