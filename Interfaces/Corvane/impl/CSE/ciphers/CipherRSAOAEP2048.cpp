#include "Interfaces/Corvane/impl/CSE/ciphers/CipherRSAOAEP2048.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/CSE/ciphers/CryptoLibrary.hpp"

namespace Corvane::ClientEncryption {

using Crypto::ReferenceBuffer;

CipherRSAOAEP2048::CipherRSAOAEP2048(const KeyPair* keyPair, CipherModeEnum mode, zemtc::allocator& allocator)
    : StreamCipher(mode), m_allocator(allocator) {
    if (keyPair == nullptr) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_KEY());
    }
    m_cipher = requireCryptoLibrary().createAsymmetricCipher(Crypto::Provider::SignType::RSA);
    if (mode != CipherModeEnum::Decrypt) {
        m_cipher->importPublicKey(ReferenceBuffer(keyPair->getPublicKey().data(), keyPair->getPublicKey().size()));
    } else if (const std::string_view text = keyPair->getPrivateKey(); !text.empty()) {
        m_cipher->importPrivateKey(ReferenceBuffer(text.data(), text.size()));
    }
}

zemtc::auto_ptr<char> CipherRSAOAEP2048::execute(const char* data, std::size_t length, std::size_t& outputLength) {
    const bool decrypts = getCipherMode() == CipherModeEnum::Decrypt;
    outputLength = 0;
    if (data == nullptr || length == 0 ||
        length > (decrypts ? getEncryptedOutputSize() : getMaximumInputMessageSize())) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_INPUT());
    }
    Crypto::DynamicBuffer result(m_allocator);
    if (decrypts) {
        m_cipher->decrypt(ReferenceBuffer(data, length), result);
    } else {
        m_cipher->encrypt(ReferenceBuffer(data, length), result);
    }
    zemtc::auto_ptr<char> output = zemtc::make_buffer(m_allocator, std::max<std::size_t>(result.size_used(), 1));
    std::ranges::copy(result.view(), output.get());
    outputLength = result.size_used();
    return output;
}

}  // namespace Corvane::ClientEncryption
