#pragma once

#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"

namespace Crypto::Ciphers::OpenSSL {

/// Holds one key at a time; a private one serves as the public one too. Only RSA encrypts, with OAEP over SHA-1.
/// A missing key throws `zemtc::logic_error`.
class AsymmetricCipher final : public Ciphers::AsymmetricCipher {
public:
    AsymmetricCipher(Type type, const Provider::OpenSSL& api) noexcept
        : Ciphers::AsymmetricCipher(type), m_api(api), m_key(nullptr, api.EVP_PKEY_free) {}

    /// Returns a cipher of the key's own type that holds the private or public key of a PEM text.
    static zemtc::auto_ptr<Ciphers::AsymmetricCipher> createForKey(std::string_view pem, const Provider::OpenSSL& api,
                                                                   zemtc::allocator& allocator);

    /// In bits; for ECDSA 256, 384 and 521 (or 528) choose the curve. EdDSA has one size.
    void generateKeyPair(std::size_t keySize) override;
    /// A key of another type throws, and leaves the present one.
    void importPublicKey(const Buffer& key) override;
    void importPrivateKey(const Buffer& key) override;
    bool hasPublicKey() const override { return m_key != nullptr; }
    bool hasPrivateKey() const override { return m_key != nullptr && m_isPrivate; }
    void generatePublicKeyFromPrivateKey() override { requirePrivateKey(); }
    /// The text ends without a zero byte.
    void exportPublicKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const override;
    void exportPrivateKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const override;

    std::size_t getKeySize() const override;
    zemtc::string getCurveName() const override;
    /// Not offered.
    zemtc::string getFingerprint() const override;

    void encrypt(const Buffer& input, DynamicBuffer& out) const override;
    void decrypt(const Buffer& input, DynamicBuffer& out) const override;
    void sign(Provider::HashType hashType, const Buffer& data, DynamicBuffer& signature) const override;
    bool verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const override;

private:
    void importKey(Provider::Owned<EVP_PKEY> key, bool isPrivate);
    EVP_PKEY* requirePublicKey() const;
    EVP_PKEY* requirePrivateKey() const;

    const Provider::OpenSSL& m_api;
    Provider::Owned<EVP_PKEY> m_key;
    bool m_isPrivate = false;
};

}  // namespace Crypto::Ciphers::OpenSSL
