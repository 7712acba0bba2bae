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

ProxyInfo ProxyInfo::forWebSocket() const noexcept {
    ProxyInfo info(*this);
    info.m_options.proxyHttp = true;
    info.m_sendsBasicCredentials = *m_options.proxyUserId != '\0';
    return info;
}

zemtc::string ProxyInfo::getProxyTVZLocationBase64() const {
    return base64Of(m_options.proxyTvwAccount, getAllocator());
}

zemtc::string ProxyInfo::getProxyRegionBase64() const {
    return base64Of(m_options.proxyRegion, getAllocator());
}

zemtc::string ProxyInfo::getProxyTVWAccountBase64() const {
    zemtc::string account(getAllocator());
    const std::string_view id = m_options.proxyTvwAccount;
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
