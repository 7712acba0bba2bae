#pragma once

#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"
#include "Crypto/Shared/X509/Principal.hpp"

namespace Crypto::X509::MSCrypto {

/// A copy of a certificate's subject or issuer.
class Principal final : public X509::Principal {
public:
    Principal(const CERT_NAME_BLOB& name, zemtc::allocator& allocator);

    Provider::Type getType() const override { return Provider::Type::OpenSSL; }
    /// In the system's code page, not in UTF-8.
    void getName(zemtc::string& name) const override;
    void getName_Latin1(zemtc::string& name) const override { getName(name); }
    /// Of several common names it takes the most specific, which is the last in the encoding.
    zemtc::string getCommonName(zemtc::allocator& allocator) const override;
    /// Returns a `CERT_NAME_BLOB`.
    void* getHandle() const override { return &m_blob; }
    bool operator==(const X509::Principal& other) const override;

private:
    const DynamicBuffer m_der;
    mutable CERT_NAME_BLOB m_blob;  ///< Shows `m_der`, and never changes; Windows takes no constant one.
};

}  // namespace Crypto::X509::MSCrypto
