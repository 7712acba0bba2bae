// The ciphers of column values. An encrypted value is
//
//     | initialisation vector (16) | CBC ciphertext of the plain bytes with PKCS #7 padding (16, 32, ...) |
#pragma once

#include "Crypto/Shared/Ciphers/SymmetricCipherImpl.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/IVCipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Keys.hpp"

namespace Corvane::ClientEncryption {

class BlockIVCipher : public IVCipher {
public:
    static constexpr std::size_t BLOCK_LENGTH = 16;
    static constexpr std::size_t KEY_LENGTH = 32;

    /// Throws error 200609 from 2^31 bytes on. AES throws 200610 for a ciphertext that is no whole blocks, or whose
    /// last plain byte is above 16; it doesn't look at the rest of the padding.
    zemtc::auto_ptr<char> execute(const char* data, std::size_t length, std::size_t& outputLength) final;

    /// A deterministic vector is the first half of the SHA-256 of the key and the value.
    zemtc::smart_ptr<CipherIV> generateIV(const char* data, std::size_t length) final;

    CipherTypeEnum getCipherType() const final { return CipherTypeEnum::Block; }
    EncryptionTypeEnum getEncryptionType() const final { return m_encryptionType; }
    zemtc::allocator& allocator() const final { return m_allocator; }
    std::size_t getIVLength() const final { return BLOCK_LENGTH; }
    const zemtc::smart_ptr<CipherKey>& getCipherKey() const noexcept { return m_key; }

protected:
    enum class Padding : bool { Own, ByProvider };

    /// Throws error 200606 unless the key has `KEY_LENGTH` bytes, as `requireCryptoLibrary` does, and what the provider
    /// throws when it lacks the algorithm.
    BlockIVCipher(Crypto::Ciphers::Type type, Padding padding, zemtc::smart_ptr<CipherKey> key, CipherModeEnum mode,
                  EncryptionTypeEnum encryptionType, zemtc::allocator& allocator);

private:
    zemtc::smart_ptr<CipherIV> generateRandomIV() const;
    zemtc::smart_ptr<CipherIV> generateDeterministicIV(const char* data, std::size_t length) const;

    // Each returns the bytes that it has written into the `room` at `out`.
    std::size_t run(const std::uint8_t* data, std::size_t length, std::uint8_t* out, std::size_t room);
    std::size_t padAndEncrypt(const std::uint8_t* data, std::size_t length, std::uint8_t* out, std::size_t room);
    std::size_t decryptAndUnpad(const std::uint8_t* data, std::size_t length, std::uint8_t* out, std::size_t room);
    const std::uint8_t* ivBytes() const noexcept;

    const Padding m_padding;
    const EncryptionTypeEnum m_encryptionType;
    const zemtc::smart_ptr<CipherKey> m_key;
    zemtc::allocator& m_allocator;
    zemtc::auto_ptr<Crypto::Ciphers::SymmetricCipherImpl> m_cipher;  ///< Has the key; each value sets only the vector.
};

class CipherAES256CBC final : public BlockIVCipher {
public:
    CipherAES256CBC(const zemtc::smart_ptr<CipherKey>& key, CipherModeEnum mode, EncryptionTypeEnum encryptionType,
                    zemtc::allocator& allocator)
        : BlockIVCipher(Crypto::Ciphers::Type::AES256, Padding::Own, key, mode, encryptionType, allocator) {}
};

class CipherARIA256CBC final : public BlockIVCipher {
public:
    CipherARIA256CBC(const zemtc::smart_ptr<CipherKey>& key, CipherModeEnum mode, EncryptionTypeEnum encryptionType,
                     zemtc::allocator& allocator)
        : BlockIVCipher(Crypto::Ciphers::Type::ARIA256, Padding::ByProvider, key, mode, encryptionType, allocator) {}
};

}  // namespace Corvane::ClientEncryption
