// The built-in SHA-256, HMAC and PBKDF2 beside OpenSSL's. Two programs run this: one with the processor's SHA
// instructions on both sides, one with them on neither.
#pragma once

#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <memory>
#include <string>
#include <vector>

#include "Crypto/Shared/Primitive/HMAC.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "benchmarks/comparison.hpp"

namespace bench {

/// OpenSSL gets its best case: algorithms fetched and contexts made ahead.
inline void compareWithOpenSsl(const std::string& condition, double goal) {
    using Crypto::Primitive::HMACSHA256;
    using Crypto::Primitive::SHA256;

    const std::unique_ptr<EVP_MD, decltype(&EVP_MD_free)> sha256(EVP_MD_fetch(nullptr, "SHA256", nullptr), EVP_MD_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    const std::unique_ptr<EVP_MAC, decltype(&EVP_MAC_free)> hmac(EVP_MAC_fetch(nullptr, "HMAC", nullptr), EVP_MAC_free);
    const std::unique_ptr<EVP_MAC_CTX, decltype(&EVP_MAC_CTX_free)> mac(EVP_MAC_CTX_new(hmac.get()), EVP_MAC_CTX_free);
    char digestName[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digestName, 0),
                                     OSSL_PARAM_construct_end()};
    EVP_MAC_CTX_set_params(mac.get(), parameters);

    const unsigned char key[32] = {1, 2, 3};
    unsigned char digest[32];
    for (const std::size_t size : {128, 16384}) {
        const std::vector<unsigned char> message(size, 'm');
        const std::string work = " of " + std::to_string(size) + " bytes, " + condition;
        compare(
            {"SHA-256" + work, "OpenSSL", goal},
            [&] {
                SHA256 ours;
                ours.initialize();
                ours.update(message.data(), size);
                ours.final(digest, sizeof digest);
                keep(digest);
            },
            [&] {
                EVP_DigestInit_ex2(hash.get(), sha256.get(), nullptr);
                EVP_DigestUpdate(hash.get(), message.data(), size);
                EVP_DigestFinal_ex(hash.get(), digest, nullptr);
            });
        compare(
            {"HMAC" + work, "OpenSSL", goal},
            [&] {
                HMACSHA256 ours;
                ours.initialize(key, sizeof key);
                ours.update(message.data(), size);
                ours.final(digest, sizeof digest);
                keep(digest);
            },
            [&] {
                std::size_t written = 0;
                EVP_MAC_init(mac.get(), key, sizeof key, nullptr);
                EVP_MAC_update(mac.get(), message.data(), size);
                EVP_MAC_final(mac.get(), digest, &written, sizeof digest);
            });
    }

    auto& provider = *Crypto::Provider::Provider::getInstance(Crypto::Provider::Type::Internal);
    const Crypto::ReferenceBuffer password("password");
    const Crypto::ReferenceBuffer salt(key, 16);
    Crypto::FixedSizeBuffer<32> derived;
    compare(
        {"PBKDF2 of 15000 rounds, " + condition, "OpenSSL", goal},
        [&] { provider.hashKeyUsingPBKDF2WithHmacSHA256(password, salt, 32, 15000, derived); },
        [&] { PKCS5_PBKDF2_HMAC("password", 8, key, 16, 15000, sha256.get(), 32, digest); });
}

}  // namespace bench
