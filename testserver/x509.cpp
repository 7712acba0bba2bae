#include "testserver/x509.hpp"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <algorithm>

#include "testserver/libcrypto.hpp"

namespace testserver {
namespace {

auto keyOf(ByteView certificate) {
    const unsigned char* start = bytesOf(certificate);
    const auto parsed = owned(d2i_X509(nullptr, &start, static_cast<long>(certificate.size())), X509_free);
    return owned(parsed != nullptr ? X509_get_pubkey(parsed.get()) : nullptr, EVP_PKEY_free);
}

bool isEllipticCurve(const EVP_PKEY* key) {
    return EVP_PKEY_get_base_id(key) == EVP_PKEY_EC;
}

/// Null for EdDSA, which hashes by itself.
const EVP_MD* hashFor(const EVP_PKEY* key) {
    if (isEllipticCurve(key)) {
        const int bits = EVP_PKEY_get_bits(key);
        return bits <= 256 ? EVP_sha256() : bits <= 384 ? EVP_sha384() : EVP_sha512();
    }
    return EVP_PKEY_get_base_id(key) == EVP_PKEY_RSA ? EVP_sha256() : nullptr;
}

bool verifies(EVP_PKEY* key, ByteView data, ByteView signature) {
    const auto context = owned(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return EVP_DigestVerifyInit(context.get(), nullptr, hashFor(key), nullptr, key) == 1 &&
           EVP_DigestVerify(context.get(), bytesOf(signature), signature.size(), bytesOf(data), data.size()) == 1;
}

/// `encode` is one of the library's i2d functions.
template <class Object>
Bytes derOf(const Object* object, int (*encode)(const Object*, unsigned char**)) {
    Bytes der(static_cast<std::size_t>(std::max(encode(object, nullptr), 0)), '\0');
    unsigned char* end = roomOf(der);
    encode(object, &end);
    return der;
}

/// Turns r and s, side by side and each as wide as the curve, into DER. Empty when they have another width.
Bytes ecdsaSignatureAsDer(const EVP_PKEY* key, ByteView raw) {
    const int width = (EVP_PKEY_get_bits(key) + 7) / 8;
    if (std::ssize(raw) != std::ptrdiff_t{2} * width) {
        return {};
    }
    const auto signature = owned(ECDSA_SIG_new(), ECDSA_SIG_free);
    ECDSA_SIG_set0(signature.get(), BN_bin2bn(bytesOf(raw), width, nullptr),
                   BN_bin2bn(bytesOf(raw) + width, width, nullptr));
    return derOf(signature.get(), i2d_ECDSA_SIG);
}

/// Empty for a text with padding or any other character that isn't a digit.
Bytes fromBase64Url(ByteView text) {
    constexpr ByteView kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
    Bytes bytes;
    std::size_t bits = 0;
    int count = 0;
    for (const char character : text) {
        const std::size_t digit = kDigits.find(character);
        if (digit == ByteView::npos) {
            return {};
        }
        bits = bits << 6 | digit;
        count += 6;
        if (count >= 8) {
            count -= 8;
            bytes += static_cast<char>(bits >> count);
        }
    }
    return bytes;
}

}  // namespace

Bytes firstCertificateOf(ByteView pem) {
    const auto in = owned(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
    const auto parsed =
        owned(in != nullptr ? PEM_read_bio_X509(in.get(), nullptr, nullptr, nullptr) : nullptr, X509_free);
    return parsed != nullptr ? derOf(parsed.get(), i2d_X509) : Bytes();
}

bool isSignedBy(ByteView certificate, ByteView data, ByteView signature) {
    const auto key = keyOf(certificate);
    return key != nullptr && verifies(key.get(), data, signature);
}

bool isProofOf(ByteView certificate, ByteView proof, std::int32_t connectionId) {
    const auto key = keyOf(certificate);
    const std::size_t firstDot = proof.find('.');
    const std::size_t lastDot = proof.rfind('.');
    if (key == nullptr || firstDot == lastDot) {
        return false;
    }
    const Bytes claims = fromBase64Url(proof.substr(firstDot + 1, lastDot - firstDot - 1));
    const Bytes signature = fromBase64Url(proof.substr(lastDot + 1));
    return claims.find(R"("aud":")" + std::to_string(connectionId) + '"') != Bytes::npos &&
           verifies(key.get(), proof.substr(0, lastDot),
                    isEllipticCurve(key.get()) ? ecdsaSignatureAsDer(key.get(), signature) : signature);
}

}  // namespace testserver
