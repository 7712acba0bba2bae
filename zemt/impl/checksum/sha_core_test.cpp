#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "zemt/impl/checksum/sha1_core.h"
#include "zemt/impl/checksum/sha256_core.h"
#include "zemt/impl/checksum/sha512_core.h"

namespace {

/// The digest of a short message, which is padded here and lies at an odd address.
template <class Word>
std::string digest(void (*init)(Word*), void (*compress)(Word*, const void*, size_t), size_t digestSize,
                   const std::string& message) {
    constexpr size_t blockSize = 16 * sizeof(Word);
    std::string padded = message + '\x80';
    padded.resize((padded.size() + 2 * sizeof(Word) + blockSize - 1) / blockSize * blockSize);
    padded[padded.size() - 2] = static_cast<char>(message.size() * 8 >> 8);
    padded[padded.size() - 1] = static_cast<char>(message.size() * 8);

    Word state[8];
    init(state);
    compress(state, nullptr, 0);
    compress(state, ("?" + padded).data() + 1, padded.size() / blockSize);

    std::string hex;
    for (size_t i = 0; i < digestSize / sizeof(Word); ++i) {
        char text[17];
        std::snprintf(text, sizeof text, "%0*llx", int{2 * sizeof(Word)}, static_cast<unsigned long long>(state[i]));
        hex += text;
    }
    return hex;
}

// The examples of FIPS 180-4 that take two blocks.
const std::string bits448 = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";
const std::string bits896 =
    "abcdefghbcdefghicdefghijdefghijkefghijklfghijklmghijklmn"
    "hijklmnoijklmnopjklmnopqklmnopqrlmnopqrsmnopqrstnopqrstu";

TEST(ShaCore, Sha1WithAndWithoutInstructions) {
    for (auto* compress : {zemt_sha1_compress, zemt_sha1_compress_portable}) {
        EXPECT_EQ(digest(zemt_sha1_init, compress, 20, bits448), "84983e441c3bd26ebaae4aa1f95129e5e54670f1");
    }
}

TEST(ShaCore, Sha256WithAndWithoutInstructions) {
    for (auto* compress : {zemt_sha256_compress, zemt_sha256_compress_portable}) {
        EXPECT_EQ(digest(zemt_sha256_init, compress, 32, bits448),
                  "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1");
    }
}

TEST(ShaCore, Sha384AndSha512) {
    EXPECT_EQ(digest(zemt_sha384_init, zemt_sha512_compress, 48, bits896),
              "09330c33f71147e83d192fc782cd1b4753111b173b3b05d22fa08086e3b0f712fcc7c71a557e2db966c3e9fa91746039");
    EXPECT_EQ(digest(zemt_sha512_init, zemt_sha512_compress, 64, bits896),
              "8e959b75dae313da8cf4f72814fc143f8f7779c6eb9f7fa17299aeadb6889018"
              "501d289e4900f7e4331b99dec4b5433ac7d329eeb6dd26545e96e55b874be909");
}

}  // namespace
