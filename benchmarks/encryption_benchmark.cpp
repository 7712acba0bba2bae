// Links: talvo_client OpenSSL::Crypto
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "Interfaces/Corvane/impl/CSE/ciphers/BlockIVCipher.hpp"
#include "Interfaces/Corvane/impl/CSE/store/KeyStore.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "benchmarks/comparison.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using namespace Corvane;
using namespace Corvane::ClientEncryption;
using bench::keep;

constexpr unsigned char KEY[33] = "0123456789abcdef0123456789abcdef";
constexpr char VALUE[] = "twenty bytes of text";
constexpr int LENGTH = 20;

/// libcrypto with its contexts kept.
class Direct {
public:
    explicit Direct(bool encrypts) {
        EVP_CipherInit_ex(m_cipher.get(), EVP_aes_256_cbc(), nullptr, KEY, nullptr, encrypts);
    }

    void deriveVector(unsigned char* digest) {
        EVP_DigestInit_ex(m_hash.get(), m_sha256.get(), nullptr);
        EVP_DigestUpdate(m_hash.get(), KEY, 32);
        EVP_DigestUpdate(m_hash.get(), VALUE, LENGTH);
        EVP_DigestFinal_ex(m_hash.get(), digest, nullptr);
    }
    void run(const unsigned char* vector, const void* input, int length) {
        unsigned char output[64];
        int written = 0;
        EVP_CipherInit_ex(m_cipher.get(), nullptr, nullptr, nullptr, vector, -1);
        EVP_CipherUpdate(m_cipher.get(), output, &written, static_cast<const unsigned char*>(input), length);
        EVP_CipherFinal_ex(m_cipher.get(), output + written, &written);
        keep(output);
    }

private:
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> m_cipher{EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free};
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> m_hash{EVP_MD_CTX_new(), EVP_MD_CTX_free};
    std::unique_ptr<EVP_MD, decltype(&EVP_MD_free)> m_sha256{EVP_MD_fetch(nullptr, "SHA256", nullptr), EVP_MD_free};
};

zemtc::auto_ptr<char> encrypt(Cipher& cipher) {
    std::size_t length = 0;
    cipher.setIV(cipher.generateIV(VALUE, LENGTH));
    cipher.prependIVToOutput(true);
    return cipher.execute(VALUE, LENGTH, length);
}

void compareValues() {
    zemtc::allocator& allocator = clientlib_allocator();
    const auto key = zemtc::make_smart<CipherKey>(allocator, reinterpret_cast<const char*>(KEY), allocator);
    CipherAES256CBC deterministic(key, CipherModeEnum::Encrypt, EncryptionTypeEnum::Deterministic, allocator);
    CipherAES256CBC random(key, CipherModeEnum::Encrypt, EncryptionTypeEnum::Random, allocator);
    CipherAES256CBC decrypter(key, CipherModeEnum::Decrypt, EncryptionTypeEnum::Random, allocator);
    Direct encrypting(true);
    Direct decrypting(false);
    unsigned char vector[32];

    bench::compare(
        {"deterministic AES value of 20 bytes", "libcrypto", 0.5}, [&] { keep(encrypt(deterministic)); },
        [&] {
            encrypting.deriveVector(vector);
            encrypting.run(vector, VALUE, LENGTH);
        });
    bench::compare(
        {"random AES value of 20 bytes", "libcrypto", 0.7}, [&] { keep(encrypt(random)); },
        [&] {
            RAND_bytes(vector, 16);
            encrypting.run(vector, VALUE, LENGTH);
        });
    const zemtc::auto_ptr<char> stored = encrypt(random);
    bench::compare(
        {"decrypt an AES value of 20 bytes", "libcrypto", 0.5},
        [&] {
            std::size_t length = 0;
            decrypter.setIV(stored.get(), 16);
            keep(decrypter.execute(stored.get() + 16, 32, length));
        },
        [&] { decrypting.run(reinterpret_cast<const unsigned char*>(stored.get()), stored.get() + 16, 32); });
}

void compareStore() {
    constexpr const char* PASSWORD = "Secret123";
    const testing::TemporaryDirectory directory;
    const std::string privateKey(1218, 'k');
    const auto store = CreateKeyStore();
    store->SetFilename(directory.path("store").c_str());
    store->Open(PASSWORD, true);
    store->StoreKey({1}, {.type = KeyStore::KeyType::KeyPair,
                          .algorithm = KeyStore::KeyAlgorithm::RSAOAEP2048,
                          .privateValue = privateKey});
    bench::compare(
        {"open the key store and read a key", "PKCS5_PBKDF2_HMAC", 0.8},
        [&] {
            zemtc::smart_ptr<KeyStore::Key> key;
            store->Close();
            if (failed(store->Open(PASSWORD, true)) || failed(store->GetKey({1}, key, clientlib_allocator()))) {
                std::abort();
            }
        },
        [&] {
            unsigned char key[32];
            keep(PKCS5_PBKDF2_HMAC(PASSWORD, -1, KEY, 16, 25000, EVP_sha256(), sizeof key, key));
        });
}

}  // namespace

void bench::run() {
    ::setenv("SECUDIR", ".", 1);
    compareValues();
    compareStore();
}
