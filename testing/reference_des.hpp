// The store's cipher modes over OpenSSL's triple DES, which with three equal keys is single DES.
#pragma once

#include <openssl/evp.h>

#include <cstdint>
#include <memory>
#include <vector>

namespace testing {

/// CBC with a zero vector under a key of 24 bytes. Bytes after the last whole block are XORed with the encryption of
/// that block's ciphertext.
inline std::vector<std::uint8_t> outerCbc(const std::vector<std::uint8_t>& key, const std::vector<std::uint8_t>& input,
                                          bool encrypt = true) {
    const auto run = [&key](bool forwards, const std::uint8_t* from, std::uint8_t* to, std::size_t size) {
        const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
        const std::uint8_t zeros[8] = {};
        int written = 0;
        EVP_CipherInit_ex(context.get(), EVP_des_ede3_cbc(), nullptr, key.data(), zeros, forwards);
        EVP_CIPHER_CTX_set_padding(context.get(), 0);
        EVP_CipherUpdate(context.get(), to, &written, from, static_cast<int>(size));
    };
    const std::size_t whole = input.size() / 8 * 8;
    std::vector<std::uint8_t> output = input;
    run(encrypt, input.data(), output.data(), whole);

    std::uint8_t mask[8] = {};
    run(true, (encrypt ? output : input).data() + whole - 8, mask, 8);
    for (std::size_t i = whole; i < output.size(); ++i) {
        output[i] ^= mask[i - whole];
    }
    return output;
}

/// Encrypts in three passes of single DES, one for each third of the key, the second one backwards.
inline std::vector<std::uint8_t> innerCbc(const std::vector<std::uint8_t>& key, std::vector<std::uint8_t> data) {
    for (int pass = 0; pass < 3; ++pass) {
        std::vector<std::uint8_t> single(24);
        for (int i = 0; i < 24; ++i) {
            single[i] = key[8 * pass + i % 8];
        }
        data = outerCbc(single, data, pass != 1);
    }
    return data;
}

}  // namespace testing
