// Digests, HMAC and PBKDF2 are held against OpenSSL, the encoders against RFC 4648 and cases worked out by hand.
#include "kernel/krn/ha/ha.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <cstring>
#include <string>

#include "kernel/krn/ha/haxxenc.h"
#include "testing/hex.hpp"

namespace {

using testing::toHex;

const struct {
    unsigned id;
    const EVP_MD* (*reference)();
    int (*hmac)(const void*, size_t, const void*, size_t, uint8_t*);
} DIGESTS[] = {
    {42241, EVP_md5, haHMACAll_MD5},       {42242, EVP_sha1, haHMACAll_SHA1},     {42243, EVP_sha256, haHMACAll_SHA256},
    {42244, EVP_sha512, haHMACAll_SHA512}, {42245, EVP_sha384, haHMACAll_SHA384},
};

std::basic_string<uint8_t> someBytes(size_t length) {
    std::basic_string<uint8_t> bytes;
    for (size_t i = 0; i < length; ++i) {
        bytes += static_cast<uint8_t>(i * 131 + length);
    }
    return bytes;
}

TEST(Digest, AgreesWithTheReferenceAtEveryLengthAndInPieces) {
    for (const auto& digest : DIGESTS) {
        for (size_t length = 0; length < 400; ++length) {
            const auto message = someBytes(length);
            uint8_t expected[64];
            unsigned size = 0;
            EVP_Digest(message.data(), length, expected, &size, digest.reference(), nullptr);

            haContext context;
            const size_t first = length % 7 * length / 7;
            ASSERT_EQ(haInit(&context, digest.id), 0);
            ASSERT_EQ(haUpdate(&context, message.data(), first), 0);
            ASSERT_EQ(haUpdate(&context, message.data() + first, length - first), 0);
            ASSERT_EQ(haFinal(&context), 0);
            ASSERT_EQ(toHex(context.digest, context.digestLength), toHex(expected, size)) << digest.id << " " << length;
        }
    }
}

TEST(Digest, ComesWithItsTexts) {
    haContext context;
    ASSERT_EQ(haHashAll(&context, "123456789", 9, 49952, 1, 1), 0);
    EXPECT_EQ(toHex(context.digest, context.digestLength), "CB F4 39 26");
    EXPECT_STREQ(context.hexDigest, "CBF43926");
    EXPECT_STREQ(context.base64Digest, "y/Q5Jg==");

    ASSERT_EQ(haHashAll(&context, "abc", 3, HA_SHA512, 1, 1), 0);
    EXPECT_EQ(context.hexDigestLength, 128u);
    EXPECT_EQ(context.base64DigestLength, 88u);

    char text[16];
    EXPECT_EQ(std::string(text, haHexEncodeBlob("\x01\xAB\x02\xCD", 4, text, 2)), "01AB 02CD ");
}

TEST(Digest, RefusesMisuse) {
    haContext context;
    EXPECT_EQ(haInit(nullptr, HA_MD5), 1);
    EXPECT_EQ(haInit(&context, 42246), 4);
    EXPECT_EQ(haUpdate(&context, "a", 1), 4);
    EXPECT_EQ(haUpdate(nullptr, nullptr, 0), 0);
    EXPECT_EQ(haHashAll(&context, nullptr, 1, HA_MD5, 0, 0), 1);

    haBlockState state;
    uint8_t first[20];
    uint8_t second[20];
    haSHA1Reset(&state);
    ASSERT_EQ(haSHA1Result(&state, first), 0);
    ASSERT_EQ(haSHA1Result(&state, second), 0);
    EXPECT_EQ(toHex(first, 20), toHex(second, 20));
    EXPECT_EQ(haSHA1Input(&state, "a", 1), 3);

    haSHA1Reset(&state);
    state.bitCountLow = UINT64_MAX - 7;
    EXPECT_EQ(haSHA1Input(&state, "a", 1), 1);
    haSHA512Reset(&state);
    state.bitCountLow = UINT64_MAX - 7;
    EXPECT_EQ(haSHA512Input(&state, "a", 1), 0);
}

TEST(Digest, IsFoundByName) {
    const std::pair<std::string, unsigned> names[] = {
        {"sha-256", 42243}, {"SHA256 ", 0}, {"Md-5", 42241}, {"crc32", 49952}, {"SHA384", 42245},
        {"SHA--1", 0},      {"S-HA1", 0},   {"SHA", 0},      {"", 0},
    };
    for (const auto& [name, id] : names) {
        EXPECT_EQ(haGetAlgorithm(name.data(), name.size()), id) << name;
    }
    EXPECT_STREQ(haGetAlgorithmName(42244), "SHA512");
    EXPECT_EQ(haGetAlgorithmName(0), nullptr);
}

TEST(Hmac, AgreesWithTheReferenceForKeysAroundTheBlockLength) {
    const auto message = someBytes(150);
    for (const auto& digest : DIGESTS) {
        for (const int keyLength : {1, 63, 64, 65, 128, 129}) {
            const auto key = someBytes(keyLength);
            uint8_t expected[64];
            uint8_t actual[64];
            unsigned size = 0;
            HMAC(digest.reference(), key.data(), keyLength, message.data(), message.size(), expected, &size);
            ASSERT_EQ(digest.hmac(message.data(), message.size(), key.data(), key.size(), actual), 0);
            EXPECT_EQ(toHex(actual, size), toHex(expected, size)) << digest.id << " " << keyLength;
        }
    }
}

TEST(Hmac, NeedsAKeyAndLeavesNoTraceOfIt) {
    haContext context;
    EXPECT_EQ(haHMACInit(HA_SHA1, "", 0, &context), 1);
    EXPECT_EQ(haHMACAll(HA_SHA1, "", 0, "key", 3, 0, 0, &context), 1);

    ASSERT_EQ(haHMACAll(HA_SHA256, "data", 4, "AAAAAAAA", 8, 1, 0, &context), 0);
    const std::string memory(reinterpret_cast<const char*>(&context), sizeof context);
    for (const char pad : {0x00, 0x36, 0x5C}) {
        EXPECT_EQ(memory.find(std::string(8, 'A' ^ pad)), std::string::npos);
    }
}

TEST(Pbkdf2, AgreesWithTheReference) {
    const auto salt = someBytes(11);
    for (const auto& digest : DIGESTS) {
        for (const int iterations : {0, 1, 2, 50}) {
            uint8_t expected[150];
            uint8_t actual[150];
            PKCS5_PBKDF2_HMAC("password", 8, salt.data(), 11, std::max(iterations, 1), digest.reference(), 150,
                              expected);
            ASSERT_EQ(haPBKDF2(digest.id, "password", 8, salt.data(), 11, iterations, 150, actual), 0);
            EXPECT_EQ(toHex(actual, 150), toHex(expected, 150)) << digest.id << " " << iterations;
        }
    }
    uint8_t output[1];
    EXPECT_EQ(haPBKDF2(HA_SHA1, "p", 1, "s", 1, 1, 0, output), 2);
    EXPECT_EQ(haPBKDF2(HA_SHA1, "p", 1, "s", 1, 1, 65535 * 20 + 1, output), 2);
    EXPECT_EQ(haPBKDF2(HA_SHA1, "p", 1, "", 0, 1, 1, output), 1);
}

TEST(Base64, EncodesIntoExactlyTheRoomItNeeds) {
    const struct {
        std::string data;
        int type;
        size_t lineLength;
        std::string text;
    } cases[] = {
        {"f", 1, 0, "Zg=="},
        {"fo", 3, 0, "Zm8="},
        {"foobar", 1, 0, "Zm9vYmFy"},
        {"\xFB\xFF", 1, 0, "+/8="},
        {"\xFB\xFF", 4, 0, "-_8="},
        {"abc", 1, 4, "YWJj\r\n"},
        {"abca", 1, 8, "YWJjYQ==\r\n"},
        {"abcabcabc", 1, 5, "YWJjYWJj\r\nYWJj\r\n"},
    };
    for (const auto& c : cases) {
        std::string text(c.text.size(), '?');
        size_t written = 0;
        const auto encode = [&](size_t capacity) {
            return haEncBase64SB(c.data.data(), c.data.size(), c.type, c.lineLength, "\r\n", text.data(), capacity,
                                 &written);
        };
        EXPECT_EQ(encode(text.size() - 1), -3) << c.text;
        EXPECT_EQ(encode(text.size()), 0);
        EXPECT_EQ(text, c.text);
        EXPECT_EQ(written, text.size());
    }
    char text[8];
    size_t written;
    EXPECT_EQ(haEncBase64SB("a", 1, 1, 4, nullptr, text, 8, &written), -1);
    EXPECT_EQ(haEncBase64SB("a", 1, 5, 0, nullptr, text, 8, &written), -2);
    EXPECT_EQ(haEncBase64UC("a", 1, 4, 0, nullptr, text, 8, &written), -2);
}

TEST(Decoders, FollowTheirFlagsAndTellWhereTheyStopped) {
    const struct {
        decltype(&haDecBase64SB) decode;
        int type;
        unsigned flags;
        std::string text;
        int rc;
        std::string data;
        std::string rest;
    } cases[] = {
        {haDecBase64SB, 1, 0, "Zm9vYmE=", 0, "fooba", ""},
        {haDecBase64UC, 6, 0, "-_8=", 0, "\xFB\xFF", ""},
        {haDecBase64UC, 5, 0, "-_8=", -4, "", "-_8="},
        {haDecBase64SB, 1, 0, "YWJjY Q==", -4, "abc", "Y Q=="},
        {haDecBase64SB, 1, 1, " YWJj\r\nY Q=\t=\n", 0, "abca", ""},
        {haDecBase64SB, 1, 1, "YW*Jj", -4, "", "YW*Jj"},
        {haDecBase64SB, 1, 2, "YW*Jj", -4, "", "YW*Jj"},
        {haDecBase64SB, 1, 3, "YW*Jj", 0, "abc", ""},
        {haDecBase64SB, 1, 1, "YQ", -5, "", "YQ"},
        {haDecBase64SB, 1, 4, "YQ", -5, "", "YQ"},
        {haDecBase64SB, 1, 5, "YQ", 0, "a", ""},
        {haDecBase64SB, 1, 5, "YWJjY", -5, "abc", "Y"},
        {haDecBase64SB, 1, 0, "YQ==YQ==", -4, "a", "YQ=="},
        {haDecBase64SB, 1, 1, "YQ==YQ==", 0, "a", "YQ=="},
        {haDecBase64SB, 1, 1, "YQ=Q", -4, "", "YQ=Q"},
        {haDecBase64SB, 1, 0, "YWJjYWJj", -3, "abc", "YWJj"},
        {haDecBase64SB, 7, 0, "", -2, "", ""},
        {haDecBase16SB, 7, 0, "4a6B", 0, "Jk", ""},
        {haDecBase16UC, 9, 1, "4 a 6B", 0, "Jk", ""},
        {haDecBase16SB, 8, 5, "4a6", -5, "J", "6"},
        {haDecBase16SB, 8, 0, "4a==", -4, "J", "=="},
        {haDecBase16SB, 9, 0, "", -2, "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text + " with flags " + std::to_string(c.flags));
        char data[5];
        size_t written = 0;
        const char* stop = "";
        EXPECT_EQ(c.decode(c.text.data(), c.text.size(), c.type, c.flags, data, sizeof data, &written, &stop), c.rc);
        EXPECT_EQ(std::string(data, written), c.data);
        EXPECT_EQ(stop, c.rest);
    }
}

}  // namespace
