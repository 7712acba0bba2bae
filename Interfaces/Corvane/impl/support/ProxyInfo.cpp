#include "Interfaces/Corvane/impl/support/ProxyInfo.hpp"

#include <string_view>

#include "Crypto/Shared/Primitive/Base64.hpp"

namespace {

zemtc::string base64Of(std::string_view text, zemtc::allocator& allocator) {
    zemtc::string encoded(allocator);
    if (!text.empty()) {
        Crypto::Primitive::Base64::encodeInternal(text.data(), text.size(), encoded, /*urlSafe=*/false);
    }
    return encoded;
}

}  // namespace

ProxyInfo::ProxyInfo(const Corvane::RuntimeItem& item, bool isHttp, const zemtc::string& host, std::uint16_t port,
                     const zemtc::string& userId, const char* password, const zemtc::string& tvzLocation,
                     const zemtc::string& region)
    : RuntimeItem(item),
      m_isHttp(isHttp),
      m_host(host, getAllocator()),
      m_port(port),
      m_userId(userId, getAllocator()),
      m_password(password),
      m_tvzLocation(tvzLocation, getAllocator()),
      m_region(region, getAllocator()) {}

ProxyInfo ProxyInfo::forWebSocket() const {
    ProxyInfo info(*this);
    info.m_isHttp = true;
    info.m_sendsBasicCredentials = !m_userId.empty();
    return info;
}

zemtc::string ProxyInfo::getProxyTVZLocationBase64() const {
    return base64Of(m_tvzLocation.view(), getAllocator());
}

zemtc::string ProxyInfo::getProxyRegionBase64() const {
    return base64Of(m_region.view(), getAllocator());
}

zemtc::string ProxyInfo::getProxyTVWAccountBase64() const {
    zemtc::string account(getAllocator());
    const std::string_view id = m_tvzLocation.view();
    if (id.empty()) {
        return account;
    }
    const std::size_t dot = id.find('.');
    account.append("1.").append(base64Of(id.substr(0, dot), getAllocator()));
    if (dot != std::string_view::npos && dot + 1 < id.size()) {
        account.append(".").append(base64Of(id.substr(dot + 1), getAllocator()));
    }
    return account;
}
