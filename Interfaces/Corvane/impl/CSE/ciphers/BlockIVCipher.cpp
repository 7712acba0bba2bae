#include "Interfaces/Corvane/impl/CSE/ciphers/BlockIVCipher.hpp"

#include <algorithm>
#include <utility>

#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Primitive/MAC.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/CryptoLibrary.hpp"

namespace Corvane::ClientEncryption {
namespace {

const std::uint8_t* bytesOf(const char* data) noexcept {
    return reinterpret_cast<const std::uint8_t*>(data);
}

}  // namespace

BlockIVCipher::BlockIVCipher(Crypto::Ciphers::Type type, Padding padding, zemtc::smart_ptr<CipherKey> key,
                             CipherModeEnum mode, EncryptionTypeEnum encryptionType, zemtc::allocator& allocator)
    : IVCipher(mode),
      m_padding(padding),
      m_encryptionType(encryptionType),
      m_key(std::move(key)),
      m_allocator(allocator) {
    using Crypto::Ciphers::Operation;
    if (!m_key || m_key->bytes().size() != KEY_LENGTH) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_KEY());
    }
    requireCryptoLibrary().createSymmetricCipher(
        m_cipher, type, Crypto::Ciphers::Mode::CBC,
        mode == CipherModeEnum::Decrypt ? Operation::Decrypt : Operation::Encrypt, padding == Padding::ByProvider);
    m_cipher->init(bytesOf(m_key->bytes().data()), KEY_LENGTH);
}

zemtc::smart_ptr<CipherIV> BlockIVCipher::generateIV(const char* data, std::size_t length) {
    return m_encryptionType == EncryptionTypeEnum::Deterministic ? generateDeterministicIV(data, length)
                                                                 : generateRandomIV();
}

zemtc::smart_ptr<CipherIV> BlockIVCipher::generateRandomIV() const {
    char bytes[BLOCK_LENGTH];
    requireCryptoLibrary().getRandomBytes(reinterpret_cast<std::uint8_t*>(bytes), sizeof bytes);
    return zemtc::make_smart<CipherIV>(m_allocator, bytes, sizeof bytes);
}

zemtc::smart_ptr<CipherIV> BlockIVCipher::generateDeterministicIV(const char* data, std::size_t length) const {
    using Crypto::Primitive::SHA256;
    Crypto::FixedSizeBuffer<SHA256::LENGTH, true> digest;
    SHA256 hash;
    hash.initialize();
    hash.update(m_key->bytes().data(), KEY_LENGTH);
    hash.update(data, length);
    hash.final(digest.get_nc(), SHA256::LENGTH);
    return zemtc::make_smart<CipherIV>(m_allocator, digest.view().data(), BLOCK_LENGTH);
}

zemtc::auto_ptr<char> BlockIVCipher::execute(const char* data, std::size_t length, std::size_t& outputLength) {
    assertValidIV(getCipherIV());
    outputLength = 0;
    if (length > INT32_MAX || (data == nullptr && length != 0)) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_INPUT());
    }
    const std::size_t prefix = shouldPrependIVToOutput() ? BLOCK_LENGTH : 0;
    const std::size_t room = (length / BLOCK_LENGTH + 1) * BLOCK_LENGTH;
    zemtc::auto_ptr<char> output = zemtc::make_buffer(m_allocator, prefix + room);
    std::copy_n(getCipherIV()->data(), prefix, output.get());
    try {
        outputLength =
            prefix + run(bytesOf(data), length, reinterpret_cast<std::uint8_t*>(output.get()) + prefix, room);
    } catch (...) {
        InterfacesCommon::secureWipe(output.get(), prefix + room);
        throw;
    }
    return output;
}

std::size_t BlockIVCipher::run(const std::uint8_t* data, std::size_t length, std::uint8_t* out, std::size_t room) {
    if (m_padding == Padding::ByProvider) {
        m_cipher->doAll(ivBytes(), BLOCK_LENGTH, data, length, out, room, nullptr, 0);
        return room;
    }
    return getCipherMode() == CipherModeEnum::Decrypt ? decryptAndUnpad(data, length, out, room)
                                                      : padAndEncrypt(data, length, out, room);
}

// Only the last block is copied. A provider may hold a block back until `final`.
std::size_t BlockIVCipher::padAndEncrypt(const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                                         std::size_t room) {
    const std::size_t rest = length % BLOCK_LENGTH;
    Crypto::FixedSizeBuffer<BLOCK_LENGTH, true> last;
    std::fill_n(last.get_nc(), BLOCK_LENGTH, static_cast<std::uint8_t>(BLOCK_LENGTH - rest));
    std::copy_n(data + (length - rest), rest, last.get_nc());

    m_cipher->setIv(ivBytes(), BLOCK_LENGTH);
    std::size_t written = 0;
    const auto feed = [&](const std::uint8_t* blocks, std::size_t size) {
        std::size_t piece = room - written;
        m_cipher->update(blocks, size, out + written, piece);
        written += piece;
    };
    if (length != rest) {
        feed(data, length - rest);
    }
    feed(last.get(), BLOCK_LENGTH);
    std::size_t heldBack = room - written;
    m_cipher->final(out + written, heldBack, nullptr, 0);
    return written + heldBack;
}

std::size_t BlockIVCipher::decryptAndUnpad(const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                                           std::size_t room) {
    const bool isWholeBlocks = length != 0 && length % BLOCK_LENGTH == 0;
    if (isWholeBlocks) {
        m_cipher->doAll(ivBytes(), BLOCK_LENGTH, data, length, out, room, nullptr, 0);
    }
    if (!isWholeBlocks || out[length - 1] > BLOCK_LENGTH) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_DECRYPTION_FAILED_BAD_PADDING());
    }
    return length - out[length - 1];
}

const std::uint8_t* BlockIVCipher::ivBytes() const noexcept {
    return bytesOf(getCipherIV()->data());
}

}  // namespace Corvane::ClientEncryption
