#pragma once

#include "Crypto/Shared/Ciphers/SymmetricCipherImpl.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"

namespace Crypto::Ciphers::MSCrypto {

/// AES-256 in CBC mode over CryptoAPI, in either direction. `init` sets the key; each message then takes `setIv`, any
/// `update`s and `final`. A wrong length of key or IV is a `zemtc::invalid_argument`; other failures, also a wrong
/// padding, are `zemtc::runtime_error`s.
class SymmetricCipherImpl final : public Ciphers::SymmetricCipherImpl {
public:
    SymmetricCipherImpl(Operation operation, bool padding, const Provider::MSCryptoAPI& api);

    std::size_t getRequiredBlockSize() const override { return BLOCK_SIZE; }
    std::size_t getRequiredIvLength() const override { return BLOCK_SIZE; }
    std::size_t getRequiredKeyLength() const override { return KEY_SIZE; }

    void init(const std::uint8_t* key, std::size_t keyLength) override;
    void setIv(const std::uint8_t* iv, std::size_t ivLength) override;
    /// Holds back what is no whole block, and when decrypting also the last block, which may have the padding.
    void update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output,
                std::size_t& outputLength) override;
    /// The tag is not used.
    void final(std::uint8_t* output, std::size_t& outputLength, std::uint8_t* tag, std::size_t tagLength) override;

private:
    static constexpr std::size_t BLOCK_SIZE = 16;
    static constexpr std::size_t KEY_SIZE = 32;
    using TwoBlocks = FixedSizeBuffer<2 * BLOCK_SIZE, true>;

    void requireKey() const;
    Provider::MSCrypto::OwnedKey copyOf(const Provider::MSCrypto::OwnedKey& key) const;
    /// Encrypts or decrypts in place. `room` is what the result may take.
    void transform(Buffer& bytes, bool isFinal, std::size_t room) const;
    void finishEncryption(TwoBlocks& last, std::size_t room) const;
    void finishDecryption(TwoBlocks& last) const;

    const Provider::MSCryptoAPI& m_api;
    Provider::MSCrypto::OwnedContext m_context;
    /// With its padding mode; empty before `init`. Each message uses a copy: without padding its chain never ends, and
    /// Windows would go on with it, whatever IV comes next.
    Provider::MSCrypto::OwnedKey m_key;
    Provider::MSCrypto::OwnedKey m_chain;  ///< The copy for the current message.
    TwoBlocks m_pending;                   ///< Input for which there is no output yet.
};

}  // namespace Crypto::Ciphers::MSCrypto
