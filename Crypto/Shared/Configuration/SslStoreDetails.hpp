#pragma once

#include "Crypto/Shared/Common/SecretText.hpp"

namespace Crypto {

/// The names of a key store and a trust store. Each is a file's path or the store's own PEM text.
class SslStoreDetails {
public:
    explicit SslStoreDetails(zemtc::allocator& allocator) noexcept
        : m_keyStoreName(allocator), m_trustStoreName(allocator) {}
    SslStoreDetails(const SslStoreDetails& other, zemtc::allocator& allocator) : SslStoreDetails(allocator) {
        *this = other;
    }

    const char* getKeyStoreName() const noexcept { return m_keyStoreName.c_str(); }
    const char* getTrustStoreName() const noexcept { return m_trustStoreName.c_str(); }

    /// Null empties the name.
    void setKeyStoreName(const char* name) {
        m_keyStoreName.assign(name);
        m_isKeyStoreNamed = true;
    }
    void setTrustStoreName(const char* name) {
        m_trustStoreName.assign(name);
        m_isTrustStoreNamed = true;
    }

    /// Whether the caller chose the store. Such a store must load; a provider's default may be broken.
    bool isKeyStoreNamed() const noexcept { return m_isKeyStoreNamed; }
    bool isTrustStoreNamed() const noexcept { return m_isTrustStoreNamed; }
    void markAsDefaults() noexcept { m_isKeyStoreNamed = m_isTrustStoreNamed = false; }

private:
    SecretText m_keyStoreName;
    SecretText m_trustStoreName;
    bool m_isKeyStoreNamed = false;
    bool m_isTrustStoreNamed = false;
};

}  // namespace Crypto
