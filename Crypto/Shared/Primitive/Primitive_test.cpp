// Hashes, HMAC, PBKDF2, SCRAM and Base64, against the standards' vectors and against OpenSSL.
#include <gmock/gmock.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <string>

#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Crypto/Shared/Primitive/HMAC.hpp"
#include "Crypto/Shared/Primitive/Pbkdf2HmacSha256.hpp"
#include "Crypto/Shared/Primitive/SCRAM.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "testing/expect_error.hpp"
#include "testing/printed.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "zemt/string.hpp"

namespace Crypto::Primitive {
namespace {

using testing::messageOf;
using testing::printed;
using Type = MAC::Type;

std::string hex(std::string_view bytes) {
    return printed(ReferenceBuffer(bytes.data(), bytes.size()));
}

std::string pattern(std::size_t size) {
    std::string bytes;
    while (bytes.size() < size) {
        bytes += static_cast<char>(bytes.size() * 37 + size);
    }
    return bytes;
}

const unsigned char* bytesOf(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

/// Ends the message of a hash or an HMAC; what it doesn't write of `room` stays "?".
std::string finish(auto& function, std::size_t room) {
    std::string out(room, '?');
    function.final(out.data(), room);
    return out;
}

std::string digestOf(MAC& hash, std::string_view message) {
    hash.update(message.data(), message.size());
    return finish(hash, hash.getLength());
}

struct Family {
    Type type;
    const EVP_MD* (*openSsl)();
    const char* abc;   ///< RFC 1321, FIPS 180-4
    const char* jefe;  ///< RFC 2202, RFC 4231
};

const Family families[] = {
    {Type::MD5, EVP_md5, "900150983cd24fb0d6963f7d28e17f72", "750c783e6ab0b503eaa86e310a5db738"},
    {Type::SHA1, EVP_sha1, "a9993e364706816aba3e25717850c26c9cd0d89d", "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
    {Type::SHA256, EVP_sha256, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
     "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
};

TEST(Hash, GivesTheVectorsOfTheStandards) {
    for (const Family& family : families) {
        EXPECT_EQ(hex(digestOf(*MAC::create(family.type, getAllocator()), "abc")), family.abc);

        const auto hmac = HMAC::create(family.type, getAllocator());
        hmac->initialize("Jefe", 4);
        hmac->update("what do ya want for nothing?", 28);
        EXPECT_EQ(hex(finish(*hmac, hmac->getLength())), family.jefe);
    }
    for (const Type unknown : {Type{0}, Type{4}}) {
        EXPECT_FALSE(MAC::create(unknown, getAllocator()));
        EXPECT_FALSE(HMAC::create(unknown, getAllocator()));
    }
}

TEST(Hash, AgreesWithOpenSslForAllLengthsAndPieces) {
    for (const Family& family : families) {
        const auto hash = MAC::create(family.type, getAllocator());
        const auto hmac = HMAC::create(family.type, getAllocator());
        std::string expected(hash->getLength(), '\0');
        auto* const out = reinterpret_cast<unsigned char*>(expected.data());

        for (std::size_t size = 0; size <= 260; ++size) {
            const std::string message = pattern(size);
            EVP_Digest(message.data(), size, out, nullptr, family.openSsl(), nullptr);
            for (const std::size_t piece : {1, 55, 64, 65, 130, 260}) {
                hash->initialize();
                for (std::size_t at = 0; at < size; at += piece) {
                    hash->update(message.data() + at, std::min(piece, size - at));
                }
                ASSERT_EQ(finish(*hash, expected.size()), expected) << size << " bytes in pieces of " << piece;
            }

            ::HMAC(family.openSsl(), message.data(), static_cast<int>(size), bytesOf("text"), 4, out, nullptr);
            hmac->initialize(message.data(), size);
            hmac->update("text", 4);
            const std::size_t room = size % 40;
            ASSERT_EQ(finish(*hmac, room), (expected + std::string(40, '?')).substr(0, room)) << "key of " << size;
        }
    }
}

TEST(Hash, EachFunctionEndsAMessageInItsOwnWay) {
    MD5 md5;
    md5.initialize();
    md5.update("abc", 3);
    EXPECT_EQ(hex(finish(md5, 8)), "900150983cd24fb0");
    MD5 neverInitialized;
    EXPECT_EQ(finish(md5, 16), finish(neverInitialized, 16));

    SHA1 sha1;
    sha1.initialize();
    sha1.update("abc", 3);
    EXPECT_EQ(hex(finish(sha1, 8)), "a9993e364706816a");
    EXPECT_EQ(hex(digestOf(sha1, "abc")), families[1].abc);
    sha1.update("far too long", std::size_t{1} << 61);
    EXPECT_EQ(finish(sha1, 4), "????");

    SHA256 sha256;
    sha256.initialize();
    sha256.update("abc", 3);
    EXPECT_EQ(finish(sha256, 31), std::string(31, '?'));
    const FixedSizeBuffer<32> digest(finish(sha256, 32).data(), 32);
    EXPECT_THAT(sha256.chainingValues(), testing::Truly([](auto words) { return std::ranges::count(words, 0U) == 8; }));
    zemtc::string text("old", getAllocator());
    SHA256::getChecksumHex(digest, text, getAllocator());
    EXPECT_EQ(text.view(), families[2].abc);
}

TEST(Hash, IgnoresAndTracesNullInput) {
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    for (const Family& family : families) {
        const auto hash = MAC::create(family.type, getAllocator());
        hash->update(nullptr, 5);
        EXPECT_EQ(hex(digestOf(*hash, "abc")), family.abc);
        EXPECT_THAT(trace.take(), testing::MatchesRegex("Null parameters! input=.*, length=5\n"));
    }
}

TEST(Hash, AnHmacIsWipedWhenItGoesInMidMessage) {
    for (const Family& family : families) {
        testing::WipeCheckingAllocator allocator;
        auto hmac = HMAC::create(family.type, allocator);
        hmac->initialize("key", 3);
        hmac->update("the secret", 10);
        EXPECT_TRUE(allocator.holds("secret"));
        hmac.reset();
        EXPECT_FALSE(allocator.holds("secret"));
    }
}

// ---- PBKDF2

std::string derive(const char* password, const char* salt, std::size_t size, std::size_t rounds) {
    DynamicBuffer key("old content");
    Pbkdf2HmacSha256::getDerivedKey(ReferenceBuffer(password), ReferenceBuffer(salt), size, rounds, key);
    return std::string(key.view());
}

TEST(Pbkdf2, GivesTheVectorsOfRfc7914) {
    EXPECT_EQ(hex(derive("passwd", "salt", 64, 1)),
              "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
              "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783");
    EXPECT_EQ(hex(derive("Password", "NaCl", 33, 80000)),
              "4ddcd8f60b98be21830cee5ef22701f9641a4418d04c0414aeff08876b34ab56a1");
}

TEST(Pbkdf2, AgreesWithOpenSslForEmptyAndLongPasswords) {
    for (const int length : {0, 64, 65}) {
        const std::string password(length, 'p');
        const std::string salt(length + 1, 's');
        std::string expected(70, '\0');
        PKCS5_PBKDF2_HMAC(password.data(), length, bytesOf(salt), length + 1, 3, EVP_sha256(), 70,
                          reinterpret_cast<unsigned char*>(expected.data()));
        EXPECT_EQ(derive(length != 0 ? password.c_str() : nullptr, salt.c_str(), 70, 3), expected);
    }
}

TEST(Pbkdf2, ChecksItsArgumentsInOrder) {
    const auto refusal = [](const char* salt, std::size_t size, std::size_t rounds) {
        return messageOf<zemtc::invalid_argument>([&] { derive("p", salt, size, rounds); });
    };
    EXPECT_EQ(refusal("", 137438953441, 0), "derived key too long: 137438953441 > 137438953440");
    EXPECT_EQ(refusal("", 0, 0), "salt is empty");
    EXPECT_EQ(refusal("s", 0, 0), "rounds must be at least one");
    EXPECT_EQ(refusal("s", 0, 1), "outputSize must be set");
}

// ---- SCRAM

constexpr char salt[] = "0123456789abcdef";

/// The proofs were worked out with another program, for the password "pencil" and the challenges "client" and "server".
void expectProofs(SCRAM& scram, const char* clientProofHex, const char* serverProofHex) {
    std::string client(scram.getLength(), '?');
    std::string server = client;
    ASSERT_EQ(scram.generateClient(client.data(), server.data(), "client", 6, salt, 16, "server", 6, "pencil", 6), 0);
    EXPECT_EQ(hex(client), clientProofHex);
    EXPECT_EQ(hex(server), serverProofHex);

    char storedKey[32];
    char serverKey[32];
    scram.generateVerifier(storedKey, serverKey, salt, 16, "pencil", 6, nullptr);
    const auto verify = [&] {
        std::string proof(scram.getLength(), '?');
        const int result =
            scram.verify(client.data(), proof.data(), "client", 6, salt, 16, "server", 6, storedKey, serverKey);
        return std::pair(result, proof);
    };
    EXPECT_EQ(verify(), std::pair(0, server));
    client.back() ^= 1;
    EXPECT_EQ(verify(), std::pair(-1, std::string(scram.getLength(), '?')));
}

void expectPbkdf2Proofs(Provider::Provider* provider) {
    SCRAMPBKDF2SHA256 scram(provider, 100, getAllocator());
    expectProofs(scram, "476cf8b674d1a3a42a22612413f55e121f26d99bef2f2a40ea5e1887479ec656",
                 "734fba06c3cae9b3a0700b6cecc8ef1e11294b4dbfaab5407d42da35f9d8e1c0");
}

TEST(Scram, GivesProofsWorkedOutApart) {
    expectProofs(*SCRAM::create(Type::MD5, getAllocator()), "5824891dfac8cfb9b1fce90fbc3ca7ca",
                 "291ce11860b63e22206fb884472e66b5");
    expectProofs(*SCRAM::create(Type::SHA1, getAllocator()), "12b29659ceffc90b513363d9df46f35f54a129ca",
                 "c74765a28a9ad94239db0faacd54b97d612abf75");
    expectProofs(*SCRAM::create(Type::SHA256, getAllocator()),
                 "bf83b8afa28a0a8e5f3a5879fd3e2d8f9bc7f659c75d3ee2f2a2ed08c0954c91",
                 "2fa9d0d3feb78c8b58c18e6d1c004e9419fefc3f48a59b5aa0fb9c2bb01103f2");
}

TEST(Scram, FallsBackOnTheBuiltInPbkdf2) {
    struct FailingProvider : Provider::InternalProvider {
        using InternalProvider::InternalProvider;
        void hashKeyUsingPBKDF2WithHmacSHA256(const Buffer&, const Buffer&, std::size_t size, std::size_t,
                                              Buffer& out) override {
            out.size_used(size);
            zemtc::tThrow(zemtc::runtime_error(__FILE__, __LINE__, "broken"));
        }
    } failing(getAllocator());

    testing::RecordedTopics trace{&TRACE_CRYPTO};
    expectPbkdf2Proofs(Provider::Provider::getInstance(Provider::Type::Internal));
    EXPECT_THAT(trace.take(), testing::Not(testing::HasSubstr("Using own")));
    expectPbkdf2Proofs(nullptr);
    EXPECT_THAT(trace.take(), testing::StartsWith("Using own PBKDF2 implementation\n"));
    expectPbkdf2Proofs(&failing);
    EXPECT_THAT(trace.take(), testing::StartsWith("Using Provider PBKDF2 implementation\nPBKDF2 not available: "));
    expectPbkdf2Proofs(Provider::Provider::getInstance());
}

TEST(Scram, RefusesWrongLengthsAndTypes) {
    SCRAMPBKDF2SHA256 scram(1, getAllocator());
    char proof[32] = "untouched";
    const auto generate = [&](std::size_t saltLength, std::size_t secretLength, int action) {
        return scram.generate(proof, nullptr, "a", 1, salt, saltLength, "c", 1, pattern(32).data(), secretLength,
                              SCRAM::ActionType{action});
    };
    EXPECT_EQ(generate(16, 31, 0), -2);
    EXPECT_STREQ(proof, "untouched");
    EXPECT_EQ(generate(16, 32, 0), 0);
    EXPECT_EQ(generate(16, 31, 1), 0);
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { generate(17, 32, 0); }), "SaltLength must be 16 but is 17");
    EXPECT_EQ(messageOf<zemtc::invalid_argument>([] { SCRAM::create(Type{4}, getAllocator()); }),
              "Unsupported hash type: 4");
}

TEST(Scram, KeepsNoKeyAfterAnOperation) {
    testing::WipeCheckingAllocator allocator;
    SCRAM scram(Type::SHA256, allocator);
    char keys[3][32];
    char proof[32];
    scram.generateVerifier(keys[0], keys[1], salt, 16, "pencil", 6, keys[2]);
    scram.generateClient(proof, nullptr, "a", 1, salt, 16, "c", 1, "pencil", 6);
    for (const char* key : keys) {
        EXPECT_FALSE(allocator.holds({key, 32}));
    }
}

// ---- Base64

std::string encoded(std::string_view bytes, bool urlSafe) {
    zemtc::string text("old content", getAllocator());
    Base64::encodeInternal(bytes.data(), bytes.size(), text, urlSafe);
    return std::string(text.view());
}

std::string decoded(std::string_view text) {
    DynamicBuffer bytes("old content");
    Base64::decode(text.data(), text.size(), bytes);
    EXPECT_EQ(bytes.size_reserved(), bytes.size_used());
    return std::string(bytes.view());
}

std::string urlDecoded(std::string_view text) {
    DynamicBuffer bytes;
    Base64::decodeUrl(text.data(), text.size(), bytes, true);
    return {bytes.view().data(), bytes.size_used() + (bytes.get()[bytes.size_used()] != 0)};
}

std::string streamed(void (*code)(const void*, std::size_t, zemtc::ostream&), std::string_view input) {
    testing::Sink sink;
    zemtc::ostream stream(&sink);
    code(input.data(), input.size(), stream);
    return sink.text;
}

TEST(Base64, GivesTheVectorsOfRfc4648) {
    const char* const rows[][3] = {
        {"f", "Zg==", "Zg"},
        {"fo", "Zm8=", "Zm8"},
        {"foo", "Zm9v", "Zm9v"},
        {"foob", "Zm9vYg==", "Zm9vYg"},
        {"fooba", "Zm9vYmE=", "Zm9vYmE"},
        {"foobar", "Zm9vYmFy", "Zm9vYmFy"},
        {"\xFB\xFF", "+/8=", "-_8"},
    };
    for (const auto& [bytes, standard, urlSafe] : rows) {
        EXPECT_EQ(encoded(bytes, false), standard);
        EXPECT_EQ(streamed(Base64::encode, bytes), standard);
        EXPECT_EQ(encoded(bytes, true), urlSafe);
        EXPECT_EQ(decoded(standard), bytes);
        EXPECT_EQ(streamed(Base64::decode, standard), bytes);
        EXPECT_EQ(urlDecoded(urlSafe), bytes);
    }
}

TEST(Base64, AgreesWithOpenSslOverTheWholeAlphabet) {
    const std::string bytes = pattern(1000);
    std::string text(1336, '\0');
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytesOf(bytes), 1000);
    EXPECT_EQ(encoded(bytes, false), text);
    EXPECT_EQ(decoded(text), bytes);
    EXPECT_EQ(urlDecoded(encoded(bytes, true)), bytes);
}

TEST(Base64, EachDecoderHasItsLeniency) {
    EXPECT_EQ(hex(decoded("/=//Zh==")), "fc0fff66");
    EXPECT_EQ(hex(decoded("Zg=v")), "66002f");
    EXPECT_EQ(streamed(Base64::decode, "Zg=!"), "f");
    EXPECT_EQ(urlDecoded("-_8%3D"), "\xFB\xFF");
    EXPECT_EQ(urlDecoded("Zg%3d%3D"), "f");
}

TEST(Base64, RefusesBadText) {
    using zemtc::invalid_argument;
    EXPECT_EQ(messageOf<invalid_argument>([] { decoded({}); }), "input is nullptr");
    EXPECT_EQ(messageOf<invalid_argument>([] { streamed(Base64::encode, {}); }), "input is NULL");
    EXPECT_EQ(messageOf<invalid_argument>([] { encoded("", true); }), "size is 0");
    EXPECT_EQ(messageOf<invalid_argument>([] { urlDecoded(""); }), "size is 0");
    EXPECT_EQ(messageOf<invalid_argument>([] { decoded("Zm9vY"); }), "invalid size: 5");
    EXPECT_EQ(messageOf<invalid_argument>([] { urlDecoded("Zm9vY"); }), "invalid padding");
    for (const char* text : {"Zm 9Zm9v", "Zm9vZm9\n", "\xC3m9v", "Z-_v"}) {
        EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { decoded(text); }), "failed to decode");
        EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { streamed(Base64::decode, text); }), "failed to decode");
    }
    for (const char* text : {"+/8", "Z%3D", "Zm8%3E"}) {
        EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { urlDecoded(text); }), "failed to decode");
    }
}

TEST(Base64, WritesNothingWhenTheSizesDoNotFit) {
    std::uint8_t out[16] = {};
    for (const std::size_t outSize : {0, 2, 6, 10}) {
        EXPECT_EQ(
            messageOf<zemtc::logic_error>([&] { Base64::decodeInternal("Zm9vZm9vZm9v", 12, out, outSize, false); }),
            "out_end - out");
    }
    EXPECT_EQ(messageOf<zemtc::logic_error>([&] { Base64::decodeInternal("Zm9vZ", 5, out, 3, false); }),
              "invalid size: 5");
    EXPECT_THAT(out, testing::Each(0));
}

}  // namespace
}  // namespace Crypto::Primitive
