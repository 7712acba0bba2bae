#pragma once

#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"
#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"
#include "zemt/memory.hpp"

namespace Crypto::Ciphers::MSCrypto {

/// RSA over CNG: OAEP with SHA-1, and signatures of PKCS #1 v1.5. An operation that lacks its key throws
/// `zemtc::logic_error`; other failures are `zemtc::runtime_error`s, and leave the keys as they were.
///
/// A private key that is imported doesn't serve `encrypt` and `verify` before `generatePublicKeyFromPrivateKey`.
class AsymmetricCipher final : public Ciphers::AsymmetricCipher {
public:
    explicit AsymmetricCipher(const Provider::MSCryptoAPI& api);

    /// Returns a cipher with the public or private key of a PEM text. Throws `zemtc::invalid_argument` for another
    /// text.
    static zemtc::auto_ptr<Ciphers::AsymmetricCipher> createForKey(const Buffer& pem, const Provider::MSCryptoAPI& api,
                                                                   zemtc::allocator& allocator);

    void generateKeyPair(std::size_t keySize) override;
    /// Keeps a key of another algorithm, and throws nevertheless.
    void importPublicKey(const Buffer& key) override;
    void importPrivateKey(const Buffer& key) override;
    bool hasPublicKey() const override { return m_publicKey || m_privateKey; }
    bool hasPrivateKey() const override { return static_cast<bool>(m_privateKey); }
    void generatePublicKeyFromPrivateKey() override;
    /// These append to `out`. For an unknown format the first appends nothing, and the second throws.
    void exportPublicKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const override;
    void exportPrivateKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const override;

    /// Throws without a key.
    std::size_t getKeySize() const override;
    zemtc::string getCurveName() const override { return zemtc::string(getAllocator()); }
    /// Not offered.
    zemtc::string getFingerprint() const override;

    void encrypt(const Buffer& input, DynamicBuffer& out) const override;
    void decrypt(const Buffer& input, DynamicBuffer& out) const override;
    void sign(Provider::HashType hashType, const Buffer& data, DynamicBuffer& signature) const override;
    bool verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const override;

private:
    using Key = Provider::MSCrypto::CngKey;

    /// Returns the public key, else the private one.
    const Key& anyKey() const noexcept { return m_publicKey ? m_publicKey : m_privateKey; }
    Key importBlob(const wchar_t* blobType, const Buffer& blob,
                   const char* failure = "BCryptImportKeyPair failed, error:$status$") const;
    Key publicPartOf(const Key& privateKey) const;

    const Provider::MSCryptoAPI& m_api;
    Provider::MSCrypto::CngAlgorithm m_algorithm;
    Key m_privateKey;  ///< Either may be empty.
    Key m_publicKey;
};

}  // namespace Crypto::Ciphers::MSCrypto
