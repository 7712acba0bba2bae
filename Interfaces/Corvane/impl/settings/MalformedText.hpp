#pragma once

#include <algorithm>
#include <cstddef>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"

namespace Corvane {

/// Whether an `EncodedString` would keep only a part of a name or password. So a wrong password might be right, and
/// without a name the password would count as a token. A negative length, if it isn't the mark for a terminator, is 0.
inline bool isMalformed(const char* text, long long length, EncodedString::Encoding encoding) {
    if (text == nullptr) {
        return false;
    }
    const bool isTerminated = length == EncodedString::ZERO_TERMINATED;
    const auto limit = isTerminated ? support::UC::ZERO_TERMINATED : static_cast<std::size_t>(std::max(length, 0LL));
    const support::UC::StringInfo info = support::UC::stringInfo(encoding, text, limit, /*lengthInBytes=*/true);
    return info.corrupted || (info.exhausted && (encoding == EncodedString::Encoding::UTF8 ||
                                                 encoding == EncodedString::Encoding::CESU8));
}

/// The connect properties of which no part may be used either: it would name another proxy, account or key store.
/// `ConnectProperties` sets the mark when it is given a malformed text for one.
struct WholeProperty {
    const char* key;
    const char* malformedMark;
};
inline constexpr WholeProperty WHOLE_PROPERTIES[] = {
    {"proxy_host", "_malformed_proxy_host"},
    {"proxy_userId", "_malformed_proxy_userId"},
    {"proxy_password", "_malformed_proxy_password"},
    {"proxy_tvw_account", "_malformed_proxy_tvw_account"},
    {"proxyRegion", "_malformed_proxyRegion"},
    {"clientside_encryption_keyStore_fileName", "_malformed_keyStore_fileName"},
};

inline bool isAnyMalformed(const ConnectProperties& properties) {
    return std::any_of(std::begin(WHOLE_PROPERTIES), std::end(WHOLE_PROPERTIES),
                       [&](const auto& each) { return properties.containsProperty(each.malformedMark, false); });
}

}  // namespace Corvane
