#pragma once

#include "Crypto/Shared/Ciphers/SymmetricCipherImpl.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OldLayouts.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"

namespace Crypto::Ciphers::OpenSSL {

/// AES-256 or ARIA-256 in either direction. `init` sets the key; each message then takes `setIv`, any `update`s and
/// `final`. Failures are `zemtc::runtime_error`s, also a wrong tag or padding.
class SymmetricCipherImpl final : public Ciphers::SymmetricCipherImpl {
public:
    SymmetricCipherImpl(Type type, Operation operation, Mode mode, bool padding, const Provider::OpenSSL& api);
    ~SymmetricCipherImpl() override;

    std::size_t getRequiredBlockSize() const override;
    std::size_t getRequiredIvLength() const override;
    std::size_t getRequiredKeyLength() const override;

    void init(const std::uint8_t* key, std::size_t keyLength) override;
    void setIv(const std::uint8_t* iv, std::size_t ivLength) override;
    /// Needs room for the input; in CBC for the whole blocks of the input and of what earlier calls held back.
    void update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output,
                std::size_t& outputLength) override;
    /// In GCM the tag, of 1 to 16 bytes, is written when encrypting and checked when decrypting.
    void final(std::uint8_t* output, std::size_t& outputLength, std::uint8_t* tag, std::size_t tagLength) override;

private:
    struct Direction;
    using SizeQuery = int (*)(const EVP_CIPHER*);

    const Direction& direction() const noexcept;
    const EVP_CIPHER* getCipher() const;
    /// Asks `query`, or reads `field` where the library has no such function.
    std::size_t sizeOf(SizeQuery query, int Provider::OldLayouts::Cipher::*field) const;
    void transferTag(std::uint8_t* tag, std::size_t tagLength);
    void requireKey() const;

    const Provider::OpenSSL& m_api;
    Provider::OldLayouts::CipherContext m_oldContext{};   ///< The context before 1.1.
    Provider::Owned<EVP_CIPHER_CTX> m_ownedContext;       ///< The context from 1.1 on.
    EVP_CIPHER_CTX* m_context;                            ///< One of the two.
    mutable Provider::Owned<EVP_CIPHER> m_fetchedCipher;  ///< 3.x only, from the first need on.
    std::size_t m_heldBack = 0;                           ///< Input of this message for which there is no output yet.
    bool m_hasKey = false;
};

}  // namespace Crypto::Ciphers::OpenSSL
