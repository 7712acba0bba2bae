#pragma once

#include <utility>

#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"
#include "zemt/memory.hpp"
#include "zemt/string.hpp"

namespace Crypto::Ciphers::Ferrocrypt {

/// A key of provider type 1. It differs from the key of type 0 that it holds only in its texts: an exported one ends in
/// a NUL, and an imported one may do so, and may have its body on one line.
class AsymmetricCipher final : public Ciphers::AsymmetricCipher {
public:
    AsymmetricCipher(Type type, zemtc::auto_ptr<Ciphers::AsymmetricCipher> key) noexcept
        : Ciphers::AsymmetricCipher(type), m_key(std::move(key)) {}

    void importPublicKey(const Buffer& key) override;
    void importPrivateKey(const Buffer& key) override;
    void exportPublicKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const override;
    void exportPrivateKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const override;

    void generateKeyPair(std::size_t keySize) override { m_key->generateKeyPair(keySize); }
    bool hasPublicKey() const override { return m_key->hasPublicKey(); }
    bool hasPrivateKey() const override { return m_key->hasPrivateKey(); }
    void generatePublicKeyFromPrivateKey() override { m_key->generatePublicKeyFromPrivateKey(); }
    std::size_t getKeySize() const override { return m_key->getKeySize(); }
    zemtc::string getCurveName() const override { return m_key->getCurveName(); }
    zemtc::string getFingerprint() const override { return m_key->getFingerprint(); }

    void encrypt(const Buffer& input, DynamicBuffer& out) const override { m_key->encrypt(input, out); }
    void decrypt(const Buffer& input, DynamicBuffer& out) const override { m_key->decrypt(input, out); }
    void sign(Provider::HashType hashType, const Buffer& data, DynamicBuffer& signature) const override {
        m_key->sign(hashType, data, signature);
    }
    bool verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const override {
        return m_key->verify(hashType, data, signature);
    }

private:
    const zemtc::auto_ptr<Ciphers::AsymmetricCipher> m_key;
};

}  // namespace Crypto::Ciphers::Ferrocrypt
