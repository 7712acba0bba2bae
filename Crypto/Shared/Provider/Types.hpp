// The enumerations of the provider interface and their texts. Needs nothing else of the crypto code.
#pragma once

#include <cstdint>

namespace Crypto::Provider {

enum class Type : std::int32_t {
    OpenSSL = 0,
    Ferrocrypt = 1,
    Internal = 2,
    None = 3,  ///< No provider has been chosen.
};

enum class HashType : std::int32_t {
    MD5 = 0,
    SHA1 = 1,
    SHA256 = 2,
    SHA384 = 3,
    SHA512 = 4,
    SHA3_256 = 5,
    SHA3_384 = 6,
    SHA3_512 = 7,
};

enum class SignType : std::int32_t {
    RSA = 0,
    DSA = 1,
    ECDSA = 2,
    EdDSA25519 = 3,
    EdDSA448 = 4,
};

enum class KDFType : std::int32_t {
    KDF1 = 0,  ///< Over SHA-1.
    KDF2 = 1,  ///< Over SHA-256.
};

enum class Feature : std::int32_t {
    MD5 = 0,
    SHA1 = 1,
    SHA3 = 2,
    PBKDF2 = 3,
    DSA = 4,
    RSA = 5,
    ECDSA = 6,
    ARIA = 7,
    TLS13 = 8,
    EdDSA25519 = 9,
    EdDSA448 = 10,
    SSLKeyLogFile = 11,
};

/// How a key is exported. The OpenSSL provider knows only the first two.
enum class KeyEncodeFormat : std::int32_t {
    PKCS1 = 1,
    X509OrPKCS8 = 2,  ///< SubjectPublicKeyInfo for a public key, PKCS#8 for a private one.
    Format3 = 3,
    Format4 = 4,
};

/// Static texts; "<unknown>" for a value that has none.
const char* Type_tostring(Type type) noexcept;
const char* HashType_tostring(HashType type) noexcept;
const char* SignType_tostring(SignType type) noexcept;

/// Without regard to case. An unknown text gives `None`.
Type Type_fromstring(const char* text) noexcept;
/// Without regard to case. An unknown text gives `RSA`.
SignType SignType_fromstring(const char* text) noexcept;

/// Whether a signature of this type can be made and verified piece by piece.
constexpr bool SignTypeSupportsStreaming(SignType type) noexcept {
    return type != SignType::EdDSA25519 && type != SignType::EdDSA448;
}

}  // namespace Crypto::Provider
