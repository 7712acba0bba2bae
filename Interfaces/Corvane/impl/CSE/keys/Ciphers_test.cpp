#include <gmock/gmock.h>

#include <numeric>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/KeyGenerator.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/UUID.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "testing/crypto_stand_in.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/hex.hpp"
#include "testing/skip.hpp"

namespace Corvane::ClientEncryption {
namespace {

using namespace std::string_literals;
using testing::HasSubstr;
using Half = KeyGenerator::PEMEncodedKeyEnum;

constexpr auto AES = CipherEnum::AES256CBC;
constexpr auto ARIA = CipherEnum::ARIA256CBC;
constexpr auto RSA = CipherEnum::RSAOAEP2048;

std::string bytes(std::string_view digits) {
    const std::vector<std::uint8_t> values = testing::fromHex(digits);
    return {values.begin(), values.end()};
}

std::string counting(int first, std::size_t size) {
    std::string text(size, 0);
    std::iota(text.begin(), text.end(), static_cast<char>(first));
    return text;
}

template <class Work>
int errorNumberOf(Work work) {
    try {
        work();
    } catch (const zemtc::exception& exception) {
        exception.mark_processed();
        return exception.error_no();
    }
    return 0;
}

class CipherTest : public testing::Test {
protected:
    CipherTest() { SystemClient::Environment::setenv("SECUDIR", ".", true); }

    zemtc::smart_ptr<Cipher> make(CipherEnum algorithm, CipherModeEnum mode,
                                  EncryptionTypeEnum type = EncryptionTypeEnum::Deterministic,
                                  std::size_t keySize = 32) {
        const auto key = zemtc::make_smart<CipherKey>(allocator, counting(0, keySize), allocator);
        return CipherFactory::getCipher(key, algorithm, mode, type, item);
    }
    static std::string execute(Cipher& cipher, std::string_view input) {
        std::size_t length = 0;
        const auto output = cipher.execute(input.data(), input.size(), length);
        return {output.get(), length};
    }
    static std::string encrypt(Cipher& cipher, std::string_view plain) {
        cipher.setIV(cipher.generateIV(plain.data(), plain.size()));
        cipher.prependIVToOutput(true);
        return execute(cipher, plain);
    }
    static std::string decrypt(Cipher& cipher, std::string_view value) {
        cipher.setIV(value.data(), 16);
        return execute(cipher, value.substr(16));
    }
    std::string takeError() {
        std::string text = item.error().getErrorText();
        item.error().clear();
        return text;
    }

    testing::FailingAllocator allocator;
    ConnectionItem item{allocator, nullptr, false, false};
};

// Worked out with the openssl program.
TEST_F(CipherTest, GivesTheKnownAnswers) {
    const auto aes = make(AES, CipherModeEnum::Encrypt);
    EXPECT_EQ(encrypt(*aes, "\x2A\0\0\0"s), bytes("E5DE24F8D9DDF1AE01150380C1010F93 CD2A8D5A54FAE8FECCE3315EC57DBACE"));
    aes->setIV(counting(0xA0, 16).data(), 16);
    EXPECT_EQ(execute(*aes, "\1ab").substr(16), bytes("647707593ECCA44E48F034D80BD4B415"));
    EXPECT_EQ(execute(*aes, "\0"s).substr(16), bytes("2F1FE90AE4107E7BE3CD639432765080"));
#ifdef _WIN32
    EXPECT_FALSE(make(ARIA, CipherModeEnum::Encrypt));
    EXPECT_THAT(takeError(), HasSubstr("Failed to create cipher. "));
#else
    EXPECT_EQ(encrypt(*make(ARIA, CipherModeEnum::Encrypt), "abc"),
              bytes("42FD4A8C529FDB402D577C701B291018 51C42B8F223881F404B5A802310453C3"));
#endif
}

TEST_F(CipherTest, OneCipherServesValuesOfEveryLengthWithTwoAllocations) {
    for (const CipherEnum algorithm : {AES, ARIA}) {
        const auto encrypter = make(algorithm, CipherModeEnum::Encrypt, EncryptionTypeEnum::Random);
        const auto decrypter = make(algorithm, CipherModeEnum::Decrypt);
        for (std::size_t length = 0; encrypter && length < 50; ++length) {
            const std::string plain = counting(0xF0, length);
            const std::size_t before = allocator.allocations();
            const std::string value = encrypt(*encrypter, plain);
            EXPECT_LE(allocator.allocations() - before, 2U);
            EXPECT_EQ(value.size(), 32 + length / 16 * 16);
            EXPECT_NE(value, encrypt(*encrypter, plain));
            EXPECT_NE(errorNumberOf([&] { decrypt(*decrypter, value + "x"); }), 0);
            EXPECT_EQ(decrypt(*decrypter, value), plain);
        }
    }
}

TEST_F(CipherTest, AesJudgesThePaddingByItsLastByte) {
    const auto encrypter = make(AES, CipherModeEnum::Encrypt);
    const auto decrypter = make(AES, CipherModeEnum::Decrypt);
    const auto endingIn = [&](char last) {
        return decrypt(*decrypter, encrypt(*encrypter, std::string(15, 'x') + last).substr(0, 32));
    };
    EXPECT_EQ(endingIn(0).size(), 16U);
    EXPECT_EQ(endingIn(16), "");
    EXPECT_EQ(errorNumberOf([&] { endingIn(17); }), 200610);
    EXPECT_EQ(errorNumberOf([&] { endingIn('\xF0'); }), 200610);
    EXPECT_EQ(errorNumberOf([&] { execute(*decrypter, ""); }), 200610);
    EXPECT_EQ(errorNumberOf([&] { decrypter->setIV("123456789012345", 15); }), 200607);
    EXPECT_FALSE(decrypter->prependIVToOutput(true));
    EXPECT_FALSE(make(AES, CipherModeEnum::Encrypt, EncryptionTypeEnum::Random, 31));
    EXPECT_EQ(takeError(), "Failed to create cipher. The provided Key is NULL or the incorrect size");
}

TEST_F(CipherTest, AKeyPairUnwrapsAfterItsWayThroughTheStoresForm) {
    testing::useCryptoStandIn();
    const auto pair = KeyGenerator::generateAsymmetricKeypair(RSA, allocator, item);
    ASSERT_TRUE(pair);
    EXPECT_TRUE(
        pair->getPrivateKey().ends_with("-----END PRIVATE KEY-----"s + (testing::onWindows ? "" : "\n") + '\0'));
    Crypto::DynamicBuffer raw;
    Crypto::DynamicBuffer text;
    ASSERT_TRUE(KeyGenerator::getRawKeyBytesFromPemEncodedKey(RSA, pair->getPrivateKey(), raw, item, Half::Private));
    ASSERT_TRUE(KeyGenerator::createEncodedKey(RSA, raw.view(), text, item, Half::Private));
    EXPECT_EQ(std::ranges::count(text.view(), '\n'), 3);

    const RSAKeyPair publicOnly(pair->getPublicKey(), allocator);
    const auto wrapper = CipherFactory::getCipher(publicOnly, RSA, CipherModeEnum::Encrypt, item);
    const auto unwrapper =
        CipherFactory::getCipher(RSAKeyPair("unused", text.view(), allocator), RSA, CipherModeEnum::Decrypt, item);
    const std::string wrapped = execute(*wrapper, counting(0, 32));
    EXPECT_EQ(execute(*unwrapper, wrapped), counting(0, 32));
    EXPECT_EQ(errorNumberOf([&] { execute(*unwrapper, wrapped + "x"); }), 200609);
    EXPECT_EQ(errorNumberOf([&] { wrapper->getIVLength(); }), 200608);

    EXPECT_FALSE(KeyGenerator::getRawKeyBytesFromPemEncodedKey(RSA, text.view(), raw, item, Half::Public));
    EXPECT_EQ(takeError(), "Unknown key algorithm specified.");
    ASSERT_TRUE(KeyGenerator::createEncodedKey(AES, "foob", text, item, Half::None));
    EXPECT_EQ(text.view(), "Zm9vYg==");
}

TEST(KeyIds, PrintTheirBytesInOrderAndCountUpAtTheEnd) {
    const UUID id(counting(0, 16).data());
    EXPECT_STREQ(id.getCanonicalString().data(), "00010203-0405-0607-0809-0A0B0C0D0E0F");
    EXPECT_STREQ(id.getHexString().data(), "000102030405060708090A0B0C0D0E0F");
    const UUID first = UUIDGenerator::generateUUID();
    const UUID second = UUIDGenerator::generateUUID();
    EXPECT_LT(first, second);
    EXPECT_EQ(std::string(first.getHexString().data(), 16), std::string(second.getHexString().data(), 16));
}

}  // namespace
}  // namespace Corvane::ClientEncryption
