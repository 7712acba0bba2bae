#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Provider/Types.hpp"

namespace Crypto::Provider {
class Provider;
}

namespace Crypto::Ciphers {

/// A provider's public key, private key or key pair. Keys are imported and exported as PEM text. Failures are
/// exceptions.
class AsymmetricCipher : zemtc::non_copyable {
public:
    /// Numbered as `Provider::SignType`.
    enum class Type : std::int32_t { RSA = 0, ECDSA = 2, EdDSA25519 = 3, EdDSA448 = 4 };

    /// Returns a static text; "<unknown>" for a value that has none.
    static const char* Type_tostring(Type type) noexcept;

    /// Signs a text with the private key and verifies it with the public one. Throws a `Crypto::Exception` that says
    /// which step has failed unless they are a pair. An unknown type counts as RSA.
    static void validateKeyPair(Provider::Provider& provider, Type type, const Buffer& publicKey,
                                const Buffer& privateKey);

    virtual ~AsymmetricCipher() = default;

    virtual void generateKeyPair(std::size_t keySize) = 0;
    virtual void importPublicKey(const Buffer& key) = 0;
    virtual void importPrivateKey(const Buffer& key) = 0;
    virtual bool hasPublicKey() const = 0;
    virtual bool hasPrivateKey() const = 0;
    virtual void generatePublicKeyFromPrivateKey() = 0;
    virtual void exportPublicKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const = 0;
    virtual void exportPrivateKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const = 0;

    /// In bits; 0 without a key.
    virtual std::size_t getKeySize() const = 0;
    virtual zemtc::string getCurveName() const = 0;
    virtual zemtc::string getFingerprint() const = 0;

    virtual void encrypt(const Buffer& input, DynamicBuffer& out) const = 0;
    virtual void decrypt(const Buffer& input, DynamicBuffer& out) const = 0;
    virtual void sign(Provider::HashType hashType, const Buffer& data, DynamicBuffer& signature) const = 0;
    virtual bool verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const = 0;

protected:
    explicit AsymmetricCipher(Type type) noexcept : m_type(type) {}

    const Type m_type;
};

}  // namespace Crypto::Ciphers
