// The client's work in a logon by LDAP and by certificate, against libcrypto doing just the cryptography of it.
// Links: talvo_authentication talvo_testserver OpenSSL::Crypto

#include <openssl/rand.h>
#include <openssl/rsa.h>

#include "Authentication/Client/Manager/Manager.hpp"
#include "benchmarks/comparison.hpp"
#include "testing/certificates.hpp"
#include "testserver/ldap.hpp"
#include "testserver/libcrypto.hpp"
#include "testserver/parameters.hpp"

namespace {

using namespace testserver;
using Authentication::MethodType;

/// Runs a logon up to its CONNECT request. `answer` makes the server's data of the client's offer.
template <class Answer>
void logOn(MethodType type, const std::string& keyStore, Answer answer) {
    Authentication::Client::Manager::Initiator logon(zemtc::allocator::global_allocator());
    logon.setLogonName("USER");
    logon.initializeWithMethod(type);
    logon.setPlainVerifier("Secret1");
    logon.setKeyStore(keyStore.data(), keyStore.size(), nullptr, 0);

    const void* output = nullptr;
    std::size_t length = 0;
    auto status = Authentication::Client::EvalStatus::Initial;
    logon.evaluate(nullptr, 0, output, length, status);
    const Parameters offer = decodeParameters({static_cast<const char*>(output), length}).value();
    const Bytes reply = encodeParameters({offer.at(1), answer(offer.at(2))});
    if (!logon.evaluate(reply.data(), reply.size(), output, length, status)) {
        throw std::runtime_error("the logon has failed");
    }
}

auto reading(const std::string& text) {
    return owned(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())), BIO_free);
}

void encryptPassword(const std::string& publicKey) {
    const auto key = owned(PEM_read_bio_PUBKEY(reading(publicKey).get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    unsigned char secret[64];
    unsigned char out[256];
    std::size_t length = sizeof out;
    RAND_bytes(secret, sizeof secret);
    const auto rsa = owned(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY_encrypt_init(rsa.get());
    EVP_PKEY_CTX_set_rsa_padding(rsa.get(), RSA_PKCS1_OAEP_PADDING);
    EVP_PKEY_encrypt(rsa.get(), out, &length, secret, sizeof secret);

    const auto aes = owned(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int written = 0;
    EVP_EncryptInit_ex(aes.get(), EVP_aes_256_cbc(), nullptr, secret, secret + 32);
    EVP_EncryptUpdate(aes.get(), out, &written, secret, 40);
    EVP_EncryptFinal_ex(aes.get(), out + written, &written);
    bench::keep(out);
}

void signNonce(const std::string& keyStore, const Bytes& nonce) {
    const auto in = reading(keyStore);
    const auto key = owned(PEM_read_bio_PrivateKey(in.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    const auto certificate = owned(PEM_read_bio_X509(in.get(), nullptr, nullptr, nullptr), X509_free);
    Bytes data(static_cast<std::size_t>(i2d_X509(certificate.get(), nullptr)), '\0');
    unsigned char* end = roomOf(data);
    i2d_X509(certificate.get(), &end);
    data += nonce;

    unsigned char signature[256];
    std::size_t length = sizeof signature;
    const auto context = owned(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
    EVP_DigestSign(context.get(), signature, &length, bytesOf(data), data.size());
    bench::keep(signature);
}

}  // namespace

void bench::run() {
    useThreadCpuTime();
    const Bytes nonce(64, 'n');
    const std::string publicKey = ldapPublicKey();
    const auto challenge = [&](const Bytes& offer) {
        return encodeParameters({decodeParameters(offer).value().at(0), nonce, publicKey, "\1"});
    };
    compare(
        {"logon by LDAP", "libcrypto"}, [&] { logOn(MethodType::LDAP, "", challenge); },
        [&] { encryptPassword(publicKey); });

    for (const std::string keyType : {"RSA", "P-256"}) {
        const std::string store =
            testing::TestCertificate({.issuer = &testing::testAuthority(), .keyType = keyType}).store();
        compare(
            {"logon by certificate, " + keyType, "libcrypto"},
            [&] { logOn(MethodType::X509, store, [&](const Bytes&) { return Bytes(nonce); }); },
            [&] { signNonce(store, nonce); });
    }
}
