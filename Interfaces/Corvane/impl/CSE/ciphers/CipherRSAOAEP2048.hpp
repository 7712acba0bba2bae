#pragma once

#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Keys.hpp"

namespace Corvane::ClientEncryption {

/// A cipher without blocks and vectors.
class StreamCipher : public Cipher {
public:
    virtual std::size_t getEncryptedOutputSize() const = 0;
    virtual std::size_t getMaximumInputMessageSize() const = 0;

protected:
    using Cipher::Cipher;
};

/// Wraps and unwraps column keys: RSA with OAEP padding over SHA-1, without a label.
class CipherRSAOAEP2048 final : public StreamCipher {
public:
    /// Takes over the half of the pair that the mode needs; without that half every `execute` fails. Throws error
    /// 200606 for null, as `requireCryptoLibrary` does, and what the provider throws for a text that is no key.
    CipherRSAOAEP2048(const KeyPair* keyPair, CipherModeEnum mode, zemtc::allocator& allocator);

    /// Throws error 200609 for input that is empty or too long.
    zemtc::auto_ptr<char> execute(const char* data, std::size_t length, std::size_t& outputLength) override;

    CipherTypeEnum getCipherType() const override { return CipherTypeEnum::RSA; }
    zemtc::allocator& allocator() const override { return m_allocator; }
    std::size_t getEncryptedOutputSize() const override { return m_cipher->getKeySize() / 8; }
    std::size_t getMaximumInputMessageSize() const override { return 7620; }

private:
    zemtc::allocator& m_allocator;
    zemtc::auto_ptr<Crypto::Ciphers::AsymmetricCipher> m_cipher;
};

}  // namespace Corvane::ClientEncryption
