#include <gmock/gmock.h>

#include "Crypto/Shared/ASN1/ElementReference.hpp"
#include "Crypto/Shared/ASN1/Sequence.hpp"
#include "Crypto/Shared/Ciphers/SymmetricCipher.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "testing/expect_error.hpp"
#include "testing/hex.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"
#include "testing/wipe_checking_allocator.hpp"

namespace Crypto::Ciphers {
namespace {

using namespace testing;

// From NIST SP 800-38A, F.2.5.
const auto KEY = fromHex("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4");
const auto IV = fromHex("000102030405060708090a0b0c0d0e0f");
const auto PLAIN = fromHex("6bc1bee22e409f96e93d7e117393172a");
const auto ENCRYPTED = fromHex("f58c4c04d6e5f1ba779eabfb5f7bfbd6");

TEST(SymmetricCipher, GivesTheKnownAnswerMessageAfterMessage) {
    SymmetricCipherEncrypt encrypt(Type::AES256, Mode::CBC, false, KEY.data(), 32);
    encrypt.setIv(IV.data(), 16);
    std::size_t length = 0;
    for (int message = 0; message < 2; ++message) {
        std::vector<std::uint8_t> out(16);
        encrypt.update(PLAIN.data(), 16, out.data(), 16, length);
        encrypt.doFinal(out.data() + length, 0, length);
        EXPECT_EQ(out, ENCRYPTED);
    }

    SymmetricCipherDecrypt decrypt(Type::AES256, Mode::CBC, false, KEY.data(), 32);
    std::vector<std::uint8_t> out(16);
    decrypt.doAll(IV.data(), 16, ENCRYPTED.data(), 16, out.data(), 16, length);
    EXPECT_EQ(out, PLAIN);
}

TEST(SymmetricCipher, KnowsTheLengthsOfEachCipher) {
    const struct {
        CipherSpec spec;
        std::size_t key, block, iv;
    } cases[] = {
        {{Type::AES256, Mode::CBC}, 32, 16, 16},
        {{Type::ARIA256, Mode::CTR}, 32, 16, 16},
        {{Type::ARIA256, Mode::GCM}, 32, 16, 12},
        {{static_cast<Type>(2), Mode::GCM}, 0, 0, 0},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(SymmetricCipher::getKeyLengthFor(each.spec), each.key);
        EXPECT_EQ(SymmetricCipher::getBlockSizeFor(each.spec), each.block);
        EXPECT_EQ(SymmetricCipher::getIvLengthFor(each.spec), each.iv);
    }
}

/// Its ciphers note their calls, and lose a byte of every input.
struct FakeProvider : Provider::InternalProvider {
    struct Cipher : SymmetricCipherImpl {
        explicit Cipher(std::string& log)
            : SymmetricCipherImpl(Type::AES256, Operation::Encrypt, Mode::CBC, true), calls(log) {}

        std::size_t getRequiredBlockSize() const override { return 16; }
        std::size_t getRequiredIvLength() const override { return 16; }
        std::size_t getRequiredKeyLength() const override { return 32; }
        void init(const std::uint8_t*, std::size_t) override { calls += 'K'; }
        void setIv(const std::uint8_t*, std::size_t) override { calls += 'I'; }
        void update(const std::uint8_t*, std::size_t size, std::uint8_t*, std::size_t& length) override {
            calls += 'U';
            length = size - 1;
        }
        void final(std::uint8_t*, std::size_t& length, std::uint8_t*, std::size_t) override {
            calls += 'F';
            length = 0;
        }
        void doAll(const std::uint8_t*, std::size_t, const std::uint8_t*, std::size_t size, std::uint8_t*,
                   std::size_t& length, std::uint8_t*, std::size_t) override {
            calls += 'A';
            length = size - 1;
        }

        std::string& calls;
    };

    FakeProvider() : InternalProvider(getAllocator()) {}

    void createSymmetricCipher(zemtc::auto_ptr<SymmetricCipherImpl>& out, Type, Mode, Operation, bool) override {
        out = zemtc::make_auto<Cipher>(m_allocator, calls);
    }

    std::string calls;
};

/// Makes the calls that the letters stand for. Returns those that reach the implementation, or the error.
std::string outcomeOf(std::string_view script, Mode mode, bool padding) {
    FakeProvider provider;
    SymmetricCipherEncrypt cipher(Type::AES256, mode, padding, &provider);
    std::uint8_t out[16];
    std::size_t length = 0;
    const std::string error = messageOf<zemtc::exception>([&] {
        for (const char call : script) {
            switch (call) {
            case 'K': cipher.setKey(KEY.data(), 32); break;
            case 'k': cipher.setKey(KEY.data(), 31); break;
            case 'I': cipher.setIv(IV.data(), 16); break;
            case 'i': cipher.setIv(IV.data(), 12); break;
            case 'U': cipher.update(PLAIN.data(), 5, out, 16, length); break;
            case 'u': cipher.update(PLAIN.data(), 1, out, 15, length); break;
            case 'F': cipher.doFinal(out, 16, length); break;
            default: cipher.doAll(IV.data(), 16, PLAIN.data(), 5, out, 16, length);
            }
        }
    });
    return error == "nothing was thrown" ? provider.calls : error;
}

TEST(SymmetricCipher, HandsKeyAndIvOverWhenAMessageNeedsThem) {
    const std::pair<const char*, const char*> rows[] = {
        {"KIUUF", "KIUUF"},
        {"IKUFUF", "KIUFKIUF"},
        {"KIUIU", "KIUIU"},
        {"KIUKU", "KIUKIU"},
        {"KAA", "KAA"},
        {"KIUFA", "KIUFKA"},
        {"IU", "no key set"},
        {"A", "no key set"},
        {"KU", "no IV set"},
        {"KIF", "no IV set"},
        {"F", "cipher has not been initialized"},
        {"KIUFF", "cipher has not been initialized"},
        {"k", "invalid key length (expected: 32, got: 31)"},
        {"i", "Initialization vector with wrong length (expected: 16, got: 12)"},
        {"KIu", "Output buffer too small (inputLen: 1, spaceForPadding: 15, outputSize: 15)"},
    };
    for (const auto& [script, outcome] : rows) {
        EXPECT_EQ(outcomeOf(script, Mode::CBC, true), outcome) << script;
    }
    EXPECT_EQ(outcomeOf("KIu", Mode::CTR, true), "KIU");
}

TEST(SymmetricCipher, WithoutPaddingAsManyBytesMustComeOutAsWentIn) {
    EXPECT_EQ(outcomeOf("KIUUF", Mode::CBC, false),
              "Though padding is not allowed, inputLengthTotal and outputLengthTotal differ (inputLengthTotal: 10, "
              "outputLengthTotal: 8)");
    EXPECT_EQ(outcomeOf("KA", Mode::CBC, false),
              "Though padding is not allowed, inputLen and outputSize differ (inputLen: 5, outputSize: 4)");
}

TEST(SymmetricCipher, WipesItsKey) {
    WipeCheckingAllocator allocator;
    zemtc::make_auto<SymmetricCipherEncrypt>(allocator, Type::AES256, Mode::CBC, true, KEY.data(), KEY.size());
    EXPECT_FALSE(allocator.holds(ReferenceBuffer(KEY.data(), 8).view()));
}

/// The RSA key of the textbooks, with the modulus 3233.
DynamicBuffer keyTooShortToSign() {
    ASN1::Sequence numbers(getAllocator());
    for (const char* const number : {"00", "0ca1", "11", "0ac1", "3d", "35", "35", "31", "26"}) {
        const auto bytes = fromHex(number);
        numbers.addInteger(ReferenceBuffer(bytes.data(), bytes.size()), true);
    }
    DynamicBuffer der;
    numbers.writeTo(der);
    zemtc::string text(getAllocator());
    Primitive::Base64::encodeInternal(der.get(), der.size_used(), text, false);
    const std::string label = "RSA PRIVATE KEY-----\n";
    const std::string pem = "-----BEGIN " + label + text.c_str() + "\n-----END " + label;
    return {getAllocator(), pem.data(), pem.size()};
}

TEST(AsymmetricCipher, SaysWhichStepShowsThatKeysAreNoPair) {
    Provider::Provider& provider = *Provider::Provider::getInstance(Provider::Type::OpenSSL);
    ASSERT_TRUE(provider.initialize());
    const auto newKeys = [&](Provider::SignType type, std::size_t size) {
        const auto cipher = provider.createAsymmetricCipher(type);
        cipher->generateKeyPair(size);
        std::pair<DynamicBuffer, DynamicBuffer> keys;
        cipher->exportPublicKey(Provider::KeyEncodeFormat::X509OrPKCS8, keys.first);
        cipher->exportPrivateKey(Provider::KeyEncodeFormat::X509OrPKCS8, keys.second);
        return keys;
    };
    const auto verdict = [&](int type, const Buffer& publicKey, const Buffer& privateKey) {
        return reportOf(
            [&] { AsymmetricCipher::validateKeyPair(provider, AsymmetricCipher::Type{type}, publicKey, privateKey); });
    };
    const auto one = newKeys(Provider::SignType::ECDSA, 256);
    const auto other = newKeys(Provider::SignType::ECDSA, 256);
    const auto rsa = newKeys(Provider::SignType::RSA, 2048);
    const ReferenceBuffer garbage("garbage");

    EXPECT_EQ(verdict(2, one.first, one.second), "nothing was thrown");
    EXPECT_EQ(verdict(1, rsa.first, rsa.second), "nothing was thrown");
    EXPECT_THAT(verdict(2, garbage, garbage), EndsWith("301173 Importing the public key failed."));
    EXPECT_THAT(verdict(2, one.first, garbage), EndsWith("301174 Importing the private key failed."));
    EXPECT_THAT(verdict(0, rsa.first, keyTooShortToSign()), EndsWith("301202 The signature creation failed."));
    EXPECT_THAT(verdict(2, one.first, other.second), EndsWith("301175 The validation of the keypair failed."));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && defined(__x86_64__)

TEST(AsymmetricCipher, OpensslAndWeReadEachOthersKeysInDer) {
    const TemporaryDirectory directory;
    const std::string theirs = directory.path("theirs");
    ASSERT_EQ(runCommand("openssl genrsa 2048 | openssl pkey -pubout -outform DER -out " + theirs), "0\n");
    const std::string der = directory.read("theirs");

    // SEQUENCE { SEQUENCE { algorithm, NULL }, BIT STRING { SEQUENCE { modulus, exponent } } }
    const auto childrenOf = [](const Buffer& element) {
        zemtc::vector<ASN1::ElementReference> children(getAllocator());
        ASN1::ElementReference::readMultipleElements(ASN1::ElementReference::readSingleElement(element).getContent(),
                                                     children);
        return children;
    };
    const auto numbers = childrenOf(childrenOf(ReferenceBuffer(der.data(), der.size())).at(1).getContent().sub(1));

    ASN1::Sequence key(getAllocator());
    const auto algorithm = key.addSequence();
    algorithm->addObjectIdentifier("1.2.840.113549.1.1.1");
    algorithm->addNull();
    const auto inner = key.addBitStringWithSequence();
    inner->addInteger(numbers.at(0).getContent().sub(1), true);  // without the byte that keeps it positive
    inner->addInteger(numbers.at(1).getContent(), true);
    DynamicBuffer ours;
    key.writeTo(ours);
    EXPECT_EQ(ours.view(), der);
    EXPECT_THAT(runCommand("openssl asn1parse -inform DER -strparse 19 -in " + directory.write("ours", ours.view())),
                AllOf(StartsWith("0\n"), HasSubstr(":010001")));
}

#endif

}  // namespace
}  // namespace Crypto::Ciphers
