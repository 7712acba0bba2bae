// The built-in crypto code beside OpenSSL, both with all that the processor has.
// Links: talvo_crypto OpenSSL::Crypto

#include "Crypto/Shared/Primitive/Base64.hpp"
#include "benchmarks/crypto_comparisons.hpp"
#include "zemt/string.hpp"

void bench::run() {
    using Crypto::Primitive::Base64;

    compareWithOpenSsl("SHA instructions", 0.5);

    constexpr int size = 1500;  // a certificate
    std::vector<unsigned char> bytes(size);
    for (int i = 0; i < size; ++i) {
        bytes[i] = static_cast<unsigned char>(i * 37);
    }
    std::vector<unsigned char> text(size / 3 * 4 + 1);
    const int length = EVP_EncodeBlock(text.data(), bytes.data(), size);
    zemtc::string encoded(Crypto::getAllocator());

    compare(
        {"Base64: decode 1500 bytes", "EVP_DecodeBlock", 2},
        [&] {
            Base64::decodeInternal(text.data(), length, bytes.data(), Base64::calculateDecodedSize(text.data(), length),
                                   false);
        },
        [&] { EVP_DecodeBlock(bytes.data(), text.data(), length); });
    compare(
        {"Base64: encode 1500 bytes", "EVP_EncodeBlock"},
        [&] { Base64::encodeInternal(bytes.data(), size, encoded, false); },
        [&] { EVP_EncodeBlock(text.data(), bytes.data(), size); });
}
