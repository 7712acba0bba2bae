#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"

#include <cstdlib>
#include <utility>

#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "interfaces-common/PropertyText.hpp"

namespace Corvane {
namespace {

std::uint16_t portIn(const char* text) noexcept {
    const long long number = std::strtoll(text, nullptr, 10);
    return std::in_range<std::uint16_t>(number) ? static_cast<std::uint16_t>(number) : 0;
}

/// `find` returns the text of a property, or null. An empty text counts as absent.
template <class Find>
ProxyOptions readWith(const Find& find) {
    const auto textOf = [&find](const char* key, const char* otherwise = "") {
        const char* const text = find(key);
        return text != nullptr && *text != '\0' ? text : otherwise;
    };
    return {
        .proxyHttp = InterfacesCommon::getBoolPropertyValue(textOf("proxyHttp"), false),
        .proxyHost = textOf("proxy_host"),
        .proxyPort = portIn(textOf("proxy_port", "1080")),
        .proxyUserId = textOf("proxy_userId"),
        .proxyTvwAccount = textOf("proxy_tvw_account"),
        .proxyRegion = textOf("proxyRegion"),
        .webSocketUrl = textOf("webSocketUrl"),
        .webSocketPingTimeout = ConnectionURI::numberIn(textOf("webSocketPingTimeout"), 30000),
    };
}

}  // namespace

ProxyOptions ProxyOptions::read(const ConnectProperties& properties) {
    return readWith([&properties](const char* key) { return properties.get(key, nullptr); });
}

ProxyOptions ProxyOptions::read(const ConnectionURI& uri) {
    return readWith([&uri](const char* key) { return uri.getArgument(key); });
}

}  // namespace Corvane
