// The ciphers are held against OpenSSL's DES.
#include "kernel/krn/qsec/qsec.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "kernel/krn/qsec/qsecb64.h"
#include "kernel/krn/qsec/qsecdes.h"
#include "testing/hex.hpp"
#include "testing/reference_des.hpp"

namespace {

using testing::fromHex;
using testing::innerCbc;
using testing::outerCbc;
using Bytes = std::vector<uint8_t>;

Bytes randomBytes(size_t length) {
    static std::mt19937 generator;
    Bytes bytes(length);
    for (uint8_t& byte : bytes) {
        byte = static_cast<uint8_t>(generator());
    }
    return bytes;
}

/// The DES keys with these numbers, one after the other; those that `key` lacks are zeros.
Bytes pick(Bytes key, std::initializer_list<int> numbers) {
    key.resize(24);
    Bytes picked;
    for (const int number : numbers) {
        picked.insert(picked.end(), key.begin() + 8 * number, key.begin() + 8 * number + 8);
    }
    return picked;
}

Bytes pEncrypted(const Bytes& key, Bytes data, const uint8_t* modifier = nullptr) {
    qsecPEncrypt(key.data(), key.size(), data.data(), data.size(), modifier);
    return data;
}

TEST(Des, ChainsSingleBlocksAsInTheExampleOfFips81) {
    qsecdes schedule;
    qsec_setkey(&schedule, fromHex("0123456789abcdef").data());
    std::string text = "Now is the time ";
    auto* const blocks = reinterpret_cast<uint8_t*>(text.data());

    Bytes chain = fromHex("1234567890abcdef");
    do_encode_v1(&schedule, blocks, chain.data());
    do_encode_v1(&schedule, blocks + 8, chain.data());
    EXPECT_EQ(Bytes(blocks, blocks + 16), fromHex("e5c7cdde872bf27c 43e934008c389c0f"));

    chain = fromHex("1234567890abcdef");
    do_decode_v1(&schedule, blocks, chain.data());
    do_decode_v1(&schedule, blocks + 8, chain.data());
    EXPECT_EQ(text, "Now is the time ");
}

TEST(Des, EveryFormAgreesWithTheReferenceAndIsUndone) {
    using Cipher = void (*)(const uint8_t*, size_t, uint8_t*, size_t);
    const Cipher pEncrypt = [](auto... arguments) { qsecPEncrypt(arguments..., nullptr); };
    const Cipher pDecrypt = [](auto... arguments) { qsecPDecrypt(arguments..., nullptr); };

    for (const size_t keyLength : {5, 8, 12, 16, 20, 24, 30}) {
        for (const size_t length : {8, 9, 15, 16, 23, 256}) {
            const Bytes key = randomBytes(keyLength);
            const Bytes plain = randomBytes(length);
            const struct {
                const char* name;
                Cipher encrypt;
                Cipher decrypt;
                Bytes expected;
            } forms[] = {
                {"single", qsecebv1__encode_block_v1, qsecdbv1__decode_block_v1, outerCbc(pick(key, {0, 0, 0}), plain)},
                {"outer", qsecte__t_encryptoC, qsectd__t_decryptoC, outerCbc(pick(key, {0, 1, 0}), plain)},
                {"inner", qsecte__t_encryptiC, qsectd__t_decryptiC, innerCbc(pick(key, {0, 1, 0}), plain)},
                {"three keys", pEncrypt, pDecrypt, innerCbc(pick(key, {0, 1, 2}), plain)},
            };
            for (const auto& form : forms) {
                SCOPED_TRACE(testing::Message() << form.name << ", key " << keyLength << ", length " << length);
                Bytes buffer = plain;
                form.encrypt(key.data(), keyLength, buffer.data(), length);
                EXPECT_EQ(buffer, form.expected);
                form.decrypt(key.data(), keyLength, buffer.data(), length);
                EXPECT_EQ(buffer, plain);
            }
        }
    }
}

TEST(Des, TheNullKeyStandsForTheDefaultKey) {
    const Bytes nullKey(24);
    const Bytes builtIn = fromHex("36e3602f252cec77 8836dad68049aac1 66c7a695d9d5d0a1");
    const Bytes own = randomBytes(24);
    const Bytes plain = randomBytes(32);

    qsecPSetDefaultKey(own.data());
    EXPECT_EQ(pEncrypted(nullKey, plain), innerCbc(own, plain));
    qsecPSetDefaultKey(nullptr);
    EXPECT_EQ(pEncrypted(nullKey, plain), innerCbc(builtIn, plain));
}

TEST(Des, AModifierChangesEightNibblesOfTheKey) {
    const Bytes plain = randomBytes(16);
    EXPECT_EQ(pEncrypted(fromHex("80"), plain, fromHex("24 68 ac e2 46").data()),
              innerCbc(fromHex("80200000000004e0 0000600000080000 060000a00c000000"), plain));
}

TEST(Des, TheDefaultEncodingHasItsFixedKey) {
    const Bytes plain = fromHex("429b6f83149e5d12 03ce6f6d02b01ae6");
    Bytes buffer = plain;
    EXPECT_EQ(qsecedv1_encode_default_v1(buffer.data(), 7), 1);
    EXPECT_EQ(qsecedv1_encode_default_v1(buffer.data(), 16), 0);
    EXPECT_EQ(buffer, fromHex("5bed78b17957b646 ef1268fb3e974bf4"));
    EXPECT_EQ(qsecddv1_decode_default_v1(buffer.data(), 16), 0);
    EXPECT_EQ(buffer, plain);
}

TEST(Base64InPlace, NeedsNoMoreRoomThanTheText) {
    const std::pair<std::string, std::string> cases[] = {
        {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {"foobarfoob", "Zm9vYmFyZm9vYg=="}};
    for (const auto& [data, text] : cases) {
        std::string buffer = data;
        buffer.resize(text.size());
        size_t length = 0;
        EXPECT_EQ(qseceb64_encode_base64(buffer.data(), data.size(), buffer.size(), &length), 0);
        EXPECT_EQ(buffer.substr(0, length), text);
        EXPECT_EQ(qsecdb64_decode_base64(buffer.data(), buffer.size(), &length), 0);
        EXPECT_EQ(buffer.substr(0, length), data);
    }
}

TEST(Base64InPlace, RefusesWhatItCannotDo) {
    char buffer[] = "YW j1234";
    size_t length = 0;
    EXPECT_EQ(qseceb64_encode_base64(buffer, 1, 3, &length), 1);
    EXPECT_EQ(qseceb64_encode_base64(buffer, 0, 8, &length), 2);
    EXPECT_EQ(qseceb64_encode_base64(buffer, 5, 4, &length), 2);
    EXPECT_EQ(qseceb64_encode_base64(buffer, 4, 7, &length), 3);
    EXPECT_EQ(qsecdb64_decode_base64(buffer, 3, &length), 1);
    EXPECT_EQ(qsecdb64_decode_base64(buffer, 4, nullptr), 2);
    EXPECT_EQ(qsecdb64_decode_base64(buffer, 4, &length), 3);

    char ended[] = "YWJj\0***";
    EXPECT_EQ(qsecdb64_decode_base64(ended, 8, &length), 0);
    EXPECT_EQ(std::string(ended, 3), "abc");
    EXPECT_EQ(length, 6u);
}

}  // namespace
