#pragma once

#include <string_view>

#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Keys.hpp"

namespace Corvane {
class ConnectionItem;
}

namespace Corvane::ClientEncryption {

/// Makes keys, and converts them between their bytes and their texts. Any thread may use it. Nothing throws: a failure
/// returns null or false, with the error on `item`.
class KeyGenerator {
public:
    enum class PEMEncodedKeyEnum : std::int32_t { None = 0, Private = 1, Public = 2 };

    static zemtc::smart_ptr<CipherKey> generateSymmetricKey(CipherEnum algorithm, zemtc::allocator& allocator,
                                                            ConnectionItem& item);
    /// The halves are a SubjectPublicKeyInfo and a PKCS #8 text, each with a NUL at its end.
    static zemtc::smart_ptr<KeyPair> generateAsymmetricKeypair(CipherEnum algorithm, zemtc::allocator& allocator,
                                                               ConnectionItem& item);

    /// Replaces `text` by one line of Base64, which for a key pair is between the PEM lines of its `kind`.
    static bool createEncodedKey(CipherEnum algorithm, std::string_view bytes, Crypto::Buffer& text,
                                 ConnectionItem& item, PEMEncodedKeyEnum kind);
    /// The way back for a key pair. `text` may have any line breaks and blanks, and a NUL at its end.
    static bool getRawKeyBytesFromPemEncodedKey(CipherEnum algorithm, std::string_view text, Crypto::Buffer& bytes,
                                                ConnectionItem& item, PEMEncodedKeyEnum kind);
};

}  // namespace Corvane::ClientEncryption
