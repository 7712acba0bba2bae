// The keys of client-side encryption. They never change, so threads may share them, and they are wiped when they go.
#pragma once

#include <string_view>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Corvane::ClientEncryption {

class Key {
public:
    Key() = default;
    Key(const Key&) = delete;
    Key& operator=(const Key&) = delete;
    virtual ~Key() = default;
};

/// A column encryption key.
class CipherKey final : public Key {
public:
    CipherKey(std::string_view bytes, zemtc::allocator& allocator) : m_bytes(allocator, bytes.data(), bytes.size()) {}

    std::string_view bytes() const noexcept { return m_bytes.view(); }

private:
    const Crypto::DynamicBuffer m_bytes;
};

/// The two halves are PEM texts, which may end in a NUL.
class KeyPair : public Key {
public:
    virtual std::string_view getPublicKey() const noexcept = 0;
    /// Empty for a pair that can only encrypt.
    virtual std::string_view getPrivateKey() const noexcept = 0;
};

/// The constructors copy their texts, and throw error 200606 for an empty one.
class RSAKeyPair final : public KeyPair {
public:
    RSAKeyPair(std::string_view publicKey, zemtc::allocator& allocator)
        : m_publicKey(allocator, assertValidKey(publicKey)), m_privateKey(allocator) {}
    RSAKeyPair(std::string_view publicKey, std::string_view privateKey, zemtc::allocator& allocator)
        : m_publicKey(allocator, assertValidKey(publicKey)), m_privateKey(allocator, assertValidKey(privateKey)) {}

    std::string_view getPublicKey() const noexcept override { return m_publicKey.view(); }
    std::string_view getPrivateKey() const noexcept override { return m_privateKey.view(); }

private:
    static Crypto::ReferenceBuffer assertValidKey(std::string_view text) {
        if (text.empty()) {
            zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_KEY());
        }
        return {text.data(), text.size()};
    }

    const Crypto::DynamicBuffer m_publicKey;
    const Crypto::DynamicBuffer m_privateKey;
};

}  // namespace Corvane::ClientEncryption
