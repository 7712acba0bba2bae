#pragma once

#include <string_view>

#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Keys.hpp"
#include "Interfaces/Corvane/impl/CSE/store/KeyStore.hpp"

namespace Corvane {
class ConnectionItem;
}

namespace Corvane::ClientEncryption {

/// Knows the algorithms, and makes their ciphers. Any thread may use it.
class CipherFactory {
public:
    /// Takes "AES-256-CBC", "RSA-OAEP-2048" and "ARIA-256-CBC", in any case.
    static CipherEnum getCipherAlgorithmFromString(std::string_view name) noexcept;
    static CipherEnum getCipherAlgorithmFromKeyStoreSpec(KeyStore::KeyAlgorithm algorithm) noexcept;
    static KeyStore::KeyAlgorithm getKeyStoreAlgorithmFromCipher(CipherEnum algorithm) noexcept;
    /// In bytes; 0 for an unknown algorithm.
    static std::size_t getCipherKeyLength(CipherEnum algorithm) noexcept;

    // Both make the cipher on the allocator of `item`. They return null after recording an error there, and without one
    // for an algorithm that doesn't take such a key.
    static zemtc::smart_ptr<Cipher> getCipher(const KeyPair& keyPair, CipherEnum algorithm, CipherModeEnum mode,
                                              ConnectionItem& item);
    static zemtc::smart_ptr<Cipher> getCipher(const zemtc::smart_ptr<CipherKey>& key, CipherEnum algorithm,
                                              CipherModeEnum mode, EncryptionTypeEnum type, ConnectionItem& item);
};

}  // namespace Corvane::ClientEncryption
