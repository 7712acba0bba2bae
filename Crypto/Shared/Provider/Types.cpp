#include "Crypto/Shared/Provider/Types.hpp"

#include <cstddef>
#include <span>

#include "BasisClient/StringUtil.hpp"

namespace Crypto::Provider {
namespace {

#ifdef _WIN32
constexpr const char* SYSTEM_PROVIDER_NAME = "mscrypto";
#else
constexpr const char* SYSTEM_PROVIDER_NAME = "openssl";
#endif

// Indexed by value.
constexpr const char* TYPE_NAMES[] = {SYSTEM_PROVIDER_NAME, "ferrocrypt", "internal", "<none>"};
constexpr const char* HASH_TYPE_NAMES[] = {"md5",    "sha1",     "sha256",   "sha384",
                                           "sha512", "sha3-256", "sha3-384", "sha3-512"};
constexpr const char* SIGN_TYPE_NAMES[] = {"rsa", "dsa", "ecdsa", "eddsa25519", "eddsa448"};

using Names = std::span<const char* const>;

template <class Enumeration>
const char* nameOf(Enumeration value, Names names) {
    const auto index = static_cast<std::size_t>(value);
    return index < names.size() ? names[index] : "<unknown>";
}

template <class Enumeration>
Enumeration valueOf(const char* text, Names names, Enumeration fallback) {
    for (std::size_t index = 0; text != nullptr && index < names.size(); ++index) {
        if (BasisClient::strcasecmp(text, names[index]) == 0) {
            return static_cast<Enumeration>(index);
        }
    }
    return fallback;
}

}  // namespace

const char* Type_tostring(Type type) noexcept {
    return nameOf(type, TYPE_NAMES);
}

const char* HashType_tostring(HashType type) noexcept {
    return nameOf(type, HASH_TYPE_NAMES);
}

const char* SignType_tostring(SignType type) noexcept {
    return nameOf(type, SIGN_TYPE_NAMES);
}

Type Type_fromstring(const char* text) noexcept {
    return valueOf(text, TYPE_NAMES, Type::None);
}

SignType SignType_fromstring(const char* text) noexcept {
    return valueOf(text, SIGN_TYPE_NAMES, SignType::RSA);
}

}  // namespace Crypto::Provider
