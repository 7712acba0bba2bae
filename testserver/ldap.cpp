#include "testserver/ldap.hpp"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <stdexcept>

#include "testserver/libcrypto.hpp"

namespace testserver {
namespace {

constexpr std::size_t kModulusBits = 2048;
constexpr std::size_t kAesKeySize = 32;
constexpr std::size_t kAesBlockSize = 16;

EVP_PKEY* rsaKey() {
    static EVP_PKEY* const key = EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", kModulusBits);
    if (key == nullptr) {
        throw std::runtime_error("libcrypto refused to make an RSA key");
    }
    return key;
}

template <class Write>
std::string textBy(Write write) {
    const auto out = owned(BIO_new(BIO_s_mem()), BIO_free);
    if (out == nullptr || write(out.get()) != 1) {
        throw std::runtime_error("libcrypto refused to write a key");
    }
    char* text = nullptr;
    const auto size = static_cast<std::size_t>(BIO_get_mem_data(out.get(), &text));
    return {text, size};
}

std::optional<Bytes> decryptRsa(ByteView block) {
    const auto context = owned(EVP_PKEY_CTX_new(rsaKey(), nullptr), EVP_PKEY_CTX_free);
    Bytes plain(kModulusBits / 8, '\0');
    std::size_t size = plain.size();
    if (block.size() != size || EVP_PKEY_decrypt_init(context.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) != 1 ||
        EVP_PKEY_decrypt(context.get(), roomOf(plain), &size, bytesOf(block), block.size()) != 1) {
        return std::nullopt;
    }
    return plain.substr(0, size);
}

std::optional<Bytes> decryptAes(ByteView key, ByteView iv, ByteView block) {
    const auto context = owned(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    Bytes plain(block.size() + kAesBlockSize, '\0');
    int first = 0;
    int last = 0;
    if (EVP_DecryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, bytesOf(key), bytesOf(iv)) != 1 ||
        EVP_DecryptUpdate(context.get(), roomOf(plain), &first, bytesOf(block), static_cast<int>(block.size())) != 1 ||
        EVP_DecryptFinal_ex(context.get(), roomOf(plain) + first, &last) != 1) {
        return std::nullopt;
    }
    return plain.substr(0, static_cast<std::size_t>(first) + static_cast<std::size_t>(last));
}

}  // namespace

std::string ldapPublicKey() {
    return textBy([](BIO* out) { return PEM_write_bio_PUBKEY(out, rsaKey()); });
}

std::string ldapPrivateKey() {
    return textBy(
        [](BIO* out) { return PEM_write_bio_PrivateKey(out, rsaKey(), nullptr, nullptr, 0, nullptr, nullptr); });
}

std::optional<Bytes> decryptLdapPassword(ByteView keyBlock, ByteView passwordBlock, ByteView serverNonce) {
    const std::optional<Bytes> key = decryptRsa(keyBlock);
    if (!key || serverNonce.size() < kAesBlockSize || key->size() != kAesKeySize + serverNonce.size() ||
        !key->ends_with(serverNonce)) {
        return std::nullopt;
    }
    const std::optional<Bytes> plain = decryptAes(*key, serverNonce, passwordBlock);
    const Bytes ending = '\0' + Bytes(serverNonce);
    if (!plain || !plain->ends_with(ending)) {
        return std::nullopt;
    }
    return plain->substr(0, plain->size() - ending.size());
}

}  // namespace testserver
