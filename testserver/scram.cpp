#include "testserver/scram.hpp"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <stdexcept>

#include "testserver/libcrypto.hpp"

namespace testserver {
namespace {

constexpr std::size_t kDigestSize = 32;

/// The digest that `compute` writes; it returns whether it could.
template <class Compute>
Bytes digestBy(Compute compute) {
    Bytes digest(kDigestSize, '\0');
    if (!compute(roomOf(digest))) {
        throw std::runtime_error("libcrypto refused to compute a digest");
    }
    return digest;
}

Bytes sha256(ByteView data) {
    return digestBy([&](unsigned char* out) {
        return EVP_Digest(data.data(), data.size(), out, nullptr, EVP_sha256(), nullptr) == 1;
    });
}

Bytes hmac(ByteView key, ByteView data) {
    return digestBy([&](unsigned char* out) {
        return HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), bytesOf(data), data.size(), out, nullptr) !=
               nullptr;
    });
}

Bytes pbkdf2(ByteView password, ByteView salt, std::uint32_t iterations) {
    return digestBy([&](unsigned char* out) {
        return PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), bytesOf(salt),
                                 static_cast<int>(salt.size()), static_cast<int>(iterations), EVP_sha256(), kDigestSize,
                                 out) == 1;
    });
}

}  // namespace

Verifier::Verifier(ByteView password, ByteView salt, std::optional<std::uint32_t> iterations) {
    const Bytes saltedPassword = iterations ? pbkdf2(password, salt, *iterations) : hmac(password, salt);
    m_storedKey = sha256(sha256(saltedPassword));
    m_serverKey = hmac(saltedPassword, salt);
}

bool Verifier::accepts(ByteView clientProof, const Challenges& challenges) const {
    if (clientProof.size() != kDigestSize) {
        return false;
    }
    Bytes clientKey = hmac(m_storedKey, challenges.salt + challenges.server + challenges.client);
    for (std::size_t index = 0; index < kDigestSize; ++index) {
        clientKey[index] = static_cast<char>(clientKey[index] ^ clientProof[index]);
    }
    return CRYPTO_memcmp(sha256(clientKey).data(), m_storedKey.data(), kDigestSize) == 0;
}

Bytes Verifier::serverProof(const Challenges& challenges) const {
    return hmac(m_serverKey, challenges.client + challenges.salt + challenges.server);
}

}  // namespace testserver
