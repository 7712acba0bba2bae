// The provider, its ciphers and its stores. What is right comes from libcrypto.
#include "testing/system_stores_windows.hpp"

#include <gmock/gmock.h>

#include <array>
#include <cstdio>
#include <thread>

#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/DefaultConfiguration.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "testing/environment.hpp"
#include "testing/expect_error.hpp"
#include "testing/process_end.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/replaced.hpp"
#include "testing/run_command.hpp"

namespace Crypto::Provider {
namespace {

using Ciphers::Operation;
using testing::derOf;
using testing::HasSubstr;
using testing::messageOf;
using testing::Replaced;
using testing::StartsWith;
using testing::TestCertificate;
using testing::trustedAuthority;

Provider& provider() {
    testing::useCryptoStandIn();
    return *Provider::getInstance(Type::OpenSSL);
}

const std::uint8_t* bytes(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

std::uint8_t* writable(std::string& text) {
    return reinterpret_cast<std::uint8_t*>(text.data());
}

ReferenceBuffer buffer(std::string_view text) {
    return {text.data(), text.size()};
}

std::string randomText(std::size_t size) {
    std::string text(size + 1, '\0');
    provider().getRandomBytes(writable(text), text.size());
    return text.substr(1);
}

const TestCertificate& rsaIdentity() {
    static const TestCertificate identity({.commonName = "DB.Test", .issuer = &trustedAuthority(), .keyType = "RSA"});
    return identity;
}

std::string signedByLibcrypto(const EVP_MD* digest, std::string_view data) {
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::string signature(256, '\0');
    std::size_t size = signature.size();
    EVP_DigestSignInit(context.get(), nullptr, digest, nullptr, rsaIdentity().key());
    EVP_DigestSign(context.get(), writable(signature), &size, bytes(data), data.size());
    return signature;
}

const std::pair<HashType, const EVP_MD*> HASHES[] = {{HashType::MD5, EVP_md5()},
                                                     {HashType::SHA1, EVP_sha1()},
                                                     {HashType::SHA256, EVP_sha256()},
                                                     {HashType::SHA384, EVP_sha384()},
                                                     {HashType::SHA512, EVP_sha512()}};

TEST(MSCrypto, RefusesToLoadOutsideFipsModeWhenThatIsAskedFor) {
    const testing::ProcessEnd end = testing::runInChildProcess([] {
        DefaultConfiguration::initialize(true);
        for (int attempt = 0; attempt < 2; ++attempt) {
            std::puts(messageOf<zemtc::runtime_error>([] { Provider::getInstance(); }).c_str());
        }
        std::fflush(stdout);
    });
    EXPECT_THAT(end.output, HasSubstr("not configured to use FIPS algorithms\nMSCrypto API not initialized"));
}

TEST(MSCrypto, HashesAndDerivesKeys) {
    const std::string data = randomText(5000);
    for (const auto& [type, digest] : HASHES) {
        std::string expected(static_cast<std::size_t>(EVP_MD_size(digest)), '\0');
        EVP_Digest(data.data(), data.size(), writable(expected), nullptr, digest, nullptr);
        const auto calculator = provider().createHashCalculator(type);
        for (int round = 0; round < 2; ++round) {
            calculator->update(bytes(data), 77);
            calculator->update(bytes(data) + 77, data.size() - 77);
            DynamicBuffer actual(100);
            calculator->final(actual);
            EXPECT_EQ(actual.view(), expected) << HashType_tostring(type);
        }
    }
    EXPECT_EQ(messageOf<zemtc::runtime_error>([] { provider().createHashCalculator(HashType::SHA3_256); }),
              "Unsupported hash type: 5");

    for (const std::string_view password : {"pencil", ""}) {
        std::string expected(45, '\0');
        PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), bytes("salt"), 4, 100, EVP_sha256(), 45,
                          writable(expected));
        DynamicBuffer key;
        provider().hashKeyUsingPBKDF2WithHmacSHA256(buffer(password), buffer("salt"), 45, 100, key);
        EXPECT_EQ(key.view(), expected);
    }
}

class Aes : public testing::Test {
protected:
    /// Runs one message through a cipher that has had the start of another.
    std::string run(Operation operation, bool padding, const std::string& input, std::size_t step) const {
        zemtc::auto_ptr<Ciphers::SymmetricCipherImpl> cipher;
        provider().createSymmetricCipher(cipher, Ciphers::Type::AES256, Ciphers::Mode::CBC, operation, padding);
        std::string output(input.size() + 32, '\0');
        cipher->init(bytes(key), key.size());
        std::size_t room = output.size();
        cipher->update(bytes(key + key), 37, writable(output), room);

        cipher->setIv(bytes(iv), iv.size());
        std::size_t used = 0;
        for (std::size_t done = 0; done < input.size(); done += step, used += room) {
            room = output.size() - used;
            cipher->update(bytes(input) + done, std::min(step, input.size() - done), writable(output) + used, room);
        }
        room = output.size() - used;
        cipher->final(writable(output) + used, room, nullptr, 0);
        return output.substr(0, used + room);
    }

    std::string encryptedByLibcrypto(const std::string& plain) const {
        const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
        std::string output(plain.size() / 16 * 16 + 16, '\0');
        int count = 0;
        EVP_EncryptInit(context.get(), EVP_aes_256_cbc(), bytes(key), bytes(iv));
        EVP_EncryptUpdate(context.get(), writable(output), &count, bytes(plain), static_cast<int>(plain.size()));
        EVP_EncryptFinal(context.get(), writable(output) + count, &count);
        return output;
    }

    const std::string key = randomText(32);
    const std::string iv = randomText(16);
};

TEST_F(Aes, StreamsInAnyPortions) {
    for (const std::size_t size : {0, 1, 15, 16, 17, 48, 4096, 9001}) {
        const std::string plain = randomText(size);
        const std::string sealed = encryptedByLibcrypto(plain);
        for (const std::size_t step : {1, 15, 16, 31, 4099, 10000}) {
            SCOPED_TRACE(std::to_string(size) + " by " + std::to_string(step));
            EXPECT_EQ(run(Operation::Encrypt, true, plain, step), sealed);
            EXPECT_EQ(run(Operation::Decrypt, true, sealed, step), plain);
            if (size % 16 == 0) {
                EXPECT_EQ(run(Operation::Encrypt, false, plain, step), sealed.substr(0, size));
                EXPECT_EQ(run(Operation::Decrypt, false, sealed.substr(0, size), step), plain);
            }
        }
    }
}

/// On Windows, not under Wine, a copy of a key that is in the middle of a message goes on with that.
TEST_F(Aes, StartsAMessageWithACopyOfAnUnusedKey) {
    MSCryptoAPI& api = MSCryptoAPI::getInstance();
    static HCRYPTKEY used = 0;
    const Replaced encrypting(
        api.CryptEncrypt,
        [](HCRYPTKEY key, HCRYPTHASH hash, BOOL isFinal, DWORD flags, BYTE* data, DWORD* length, DWORD room) -> BOOL {
            used = key;
            return ::CryptEncrypt(key, hash, isFinal, flags, data, length, room);
        });
    const Replaced copying(api.CryptDuplicateKey,
                           [](HCRYPTKEY key, DWORD* reserved, DWORD flags, HCRYPTKEY* copy) -> BOOL {
                               return key != used && ::CryptDuplicateKey(key, reserved, flags, copy);
                           });
    const std::string plain = randomText(32);
    EXPECT_EQ(run(Operation::Encrypt, false, plain, 32), encryptedByLibcrypto(plain).substr(0, 32));
}

TEST_F(Aes, RefusesMessagesThatAreCutOffOrBadlyPadded) {
    const std::string sealed = encryptedByLibcrypto(std::string(40, '\xEE'));
    for (const std::size_t size : {0, 5, 21, 32}) {
        EXPECT_THAT(messageOf<zemtc::runtime_error>([&] { run(Operation::Decrypt, true, sealed.substr(0, size), 99); }),
                    StartsWith("Error occurred in CryptDecrypt [2148073477]: "))
            << size;
    }
    EXPECT_EQ(messageOf<zemtc::runtime_error>([&] { run(Operation::Encrypt, false, sealed.substr(0, 21), 99); }),
              "Need Padding!! (remainder: 5)");
}

// ---- RSA

TEST(Rsa, ReadsAndWritesTheFourFormsOfAKey) {
    const auto publicPem = [](int (*write)(BIO*, const EVP_PKEY*)) {
        const std::unique_ptr<BIO, int (*)(BIO*)> out(BIO_new(BIO_s_mem()), BIO_free);
        write(out.get(), rsaIdentity().key());
        char* text = nullptr;
        const auto size = static_cast<std::size_t>(BIO_get_mem_data(out.get(), &text));
        return std::string(text, size);
    };
    const auto exported = [](const Ciphers::AsymmetricCipher& cipher, bool isPrivate, KeyEncodeFormat format) {
        DynamicBuffer pem;
        isPrivate ? cipher.exportPrivateKey(format, pem) : cipher.exportPublicKey(format, pem);
        return std::string(pem.view()) + '\n';
    };
    const std::string pkcs8 = rsaIdentity().keyPem();
    const std::string pkcs1 = rsaIdentity().keyPem("", true);
    const std::string x509 = publicPem(PEM_write_bio_PUBKEY);
    const auto check = [&](const std::string& pem) {
        const auto cipher = provider().createAsymmetricCipherForKey(pem.data(), pem.size());
        EXPECT_EQ(cipher->getKeySize(), 2048U);
        if (pem != x509) {
            EXPECT_EQ(exported(*cipher, true, KeyEncodeFormat::X509OrPKCS8), pkcs8);
            EXPECT_EQ(exported(*cipher, true, KeyEncodeFormat::PKCS1), pkcs1);
        }
        const std::string bare = exported(*cipher, false, KeyEncodeFormat::PKCS1);
        EXPECT_THAT(bare, StartsWith("-----BEGIN RSA PUBLIC KEY-----\n"));
        const auto again = provider().createAsymmetricCipherForKey(bare.data(), bare.size());
        EXPECT_EQ(exported(*again, false, KeyEncodeFormat::X509OrPKCS8), x509);
    };
    for (const std::string& pem : {pkcs8, pkcs1, x509}) {
        EXPECT_EQ(testing::reportOf([&] { check(pem); }), "nothing was thrown") << pem.substr(0, 32);
    }

    const std::string curve = TestCertificate().keyPem();
    EXPECT_EQ(
        messageOf<zemtc::runtime_error>([&] { provider().createAsymmetricCipherForKey(curve.data(), curve.size()); }),
        "Wrong key: Only keys of formats PKCS1/X509, PKCS8 are supported");
}

TEST(Rsa, SignsAndEncrypts) {
    const auto cipher = provider().createAsymmetricCipher(SignType::RSA);
    cipher->importPrivateKey(buffer(rsaIdentity().keyPem()));
    DynamicBuffer sealed;
    EXPECT_EQ(messageOf<zemtc::logic_error>([&] { cipher->encrypt(buffer("secret"), sealed); }),
              "No public key loaded");
    cipher->generatePublicKeyFromPrivateKey();
    for (const auto& [type, digest] : HASHES) {
        DynamicBuffer signature;
        cipher->sign(type, buffer("data"), signature);
        EXPECT_EQ(signature.view(), signedByLibcrypto(digest, "data")) << HashType_tostring(type);
        EXPECT_TRUE(cipher->verify(type, buffer("data"), signature) || type == HashType::MD5);  // Wine refuses MD5
        EXPECT_FALSE(cipher->verify(type, buffer("date"), signature));
    }

    cipher->encrypt(buffer("secret"), sealed);
    DynamicBuffer opened;
    cipher->decrypt(sealed, opened);
    EXPECT_EQ(opened.view(), "secret");
    cipher->generateKeyPair(2048);
    EXPECT_THAT(messageOf<zemtc::runtime_error>([&] { cipher->decrypt(sealed, opened); }),
                testing::StrCaseEq("BCryptDecrypt failed, error:0xC000000D"));
}

// ---- Certificates and stores

X509::CertificateHndl parsed(const TestCertificate& certificate) {
    const std::string der = derOf(certificate);
    return provider().X509FromDER(der.data(), der.size());
}

std::string ownName(const std::string& storeName) {
    const X509::CertificateHndl own = testing::systemStore(storeName)->getOwnCertificate();
    zemtc::string name("none", getAllocator());
    if (own) {
        own->getSubject()->getName(name);
    }
    return name.c_str();
}

TEST(Certificates, TellTheirNamesAndVerify) {
    const X509::CertificateHndl certificate = parsed(rsaIdentity());
    EXPECT_EQ(certificate->getSubject()->getCommonName(getAllocator()).view(), "db.test");
    EXPECT_TRUE(*certificate->getIssuer() == *parsed(trustedAuthority())->getSubject());
    EXPECT_FALSE(*certificate->getIssuer() == *certificate->getSubject());
    EXPECT_FALSE(provider().X509FromDER("none", 4));

    const auto key = certificate->getPublicKey();
    EXPECT_EQ(key->getCryptoType(), SignType::RSA);
    EXPECT_EQ(key->getSize(), 2048U);
    for (const auto& [type, digest] : std::span(HASHES, 3)) {
        const std::string signature = signedByLibcrypto(digest, "data");
        EXPECT_TRUE(key->verify(type, buffer("data"), buffer(signature))) << HashType_tostring(type);
        EXPECT_FALSE(key->verify(type, buffer("date"), buffer(signature)));
    }
}

TEST(Stores, JudgeChains) {
    const TestCertificate middle({.commonName = "Middle", .issuer = &trustedAuthority(), .isAuthority = true});
    const X509::CertificateHndl leaf = parsed(TestCertificate({.issuer = &middle}));
    const auto store = testing::systemStore("");
    X509::CertificateList others(getAllocator());
    testing::RecordedTopics trace{&TRACE_CRYPTO};
    EXPECT_FALSE(store->validateCertificate(leaf, others));
    others.push_back(parsed(middle));
    EXPECT_TRUE(store->validateCertificate(leaf, others));
    EXPECT_FALSE(store->validateCertificate(parsed(TestCertificate()), others));
    EXPECT_THAT(trace.take(), HasSubstr("Certificate or certificate chain has untrusted root."));

    EXPECT_FALSE(store->findCertificate("CN=Middle"));
    EXPECT_THAT(testing::reportOf([&] { store->getOwnCertificate(); }), HasSubstr(" 300006 "));
    EXPECT_THAT(testing::reportOf([&] { store->open(); }), HasSubstr(" 1000091 "));
}

TEST(Stores, AreReplacedOnlyByAGoodImport) {
    const std::string name = testing::uniqueName("import");
    const auto import = [&](const std::string& data) {
        return testing::systemStore(name)->importPKCS12(data.data(), data.size(), "Sesame");
    };
    const TestCertificate other({.commonName = "other", .issuer = &trustedAuthority(), .keyType = "RSA"});
    ASSERT_TRUE(import(pkcs12Of(other)));
    for (const std::string& bad : {std::string("damaged"), pkcs12Of(rsaIdentity(), {}, "Sesame")}) {
        EXPECT_FALSE(import(bad));
        EXPECT_EQ(ownName(name), "CN=other");
    }
    ASSERT_TRUE(import(pkcs12Of(rsaIdentity(), {&trustedAuthority()})));
    EXPECT_EQ(ownName(name), "CN=DB.Test");
    {
        const Replaced refusal(
            MSCryptoAPI::getInstance().CertDeleteCertificateFromStore,
            [](PCCERT_CONTEXT certificate) -> BOOL { return !::CertFreeCertificateContext(certificate); });
        EXPECT_FALSE(testing::systemStore(name)->cleanup());
    }
    EXPECT_TRUE(testing::systemStore(name)->cleanup());
    EXPECT_EQ(ownName(name), "none");
}

/// Wine makes no large key in the base provider, and doesn't find a certificate's key.
TEST(Stores, GetAKeyAfterAnAttemptThatFailed) {
    MSCryptoAPI& api = MSCryptoAPI::getInstance();
    static std::vector<DWORD> asked;
    const Replaced finding(api.CryptFindCertificateKeyProvInfo,
                           [](PCCERT_CONTEXT, DWORD, void*) -> BOOL { return TRUE; });
    const Replaced making(api.CryptGenKey, [](HCRYPTPROV container, ALG_ID type, DWORD flags, HCRYPTKEY* key) -> BOOL {
        asked.push_back(flags);
        ::SetLastError(ERROR_CANCELLED);
        return asked.size() > 1 && ::CryptGenKey(container, type, 1024 << 16 | CRYPT_EXPORTABLE, key);
    });
    const std::string name = testing::uniqueName("made");
    const ConfigurationHndl configuration = Configuration::create(getAllocator());
    configuration->setExternalKeyStoreName(name.c_str());
    const auto createContext = [&] { configuration->createContext(SSL::ContextType::EXTERNAL, getAllocator()); };

    EXPECT_THAT(messageOf<zemtc::runtime_error>(createContext), HasSubstr("cancel"));
    createContext();
    EXPECT_EQ(ownName(name), "CN=MSCryptoCert");
    EXPECT_TRUE(testing::systemStore(name)->createSelfSignedCertificate("CN=second", 4096));
    EXPECT_THAT(asked, testing::ElementsAre(0x10000001, 0x10000001));
}

/// What each process of the next test runs.
TEST(Starting, DISABLED_CreatesAContext) {
    MSCryptoAPI& api = MSCryptoAPI::getInstance();
    api.CryptFindCertificateKeyProvInfo = [](PCCERT_CONTEXT, DWORD, void*) -> BOOL { return TRUE; };
    api.CryptGenKey = [](HCRYPTPROV container, ALG_ID type, DWORD, HCRYPTKEY* key) -> BOOL {
        std::puts("A key is made.");
        ::Sleep(1000);  // a large one takes longer
        return ::CryptGenKey(container, type, 1024 << 16 | CRYPT_EXPORTABLE, key);
    };
    const ConfigurationHndl configuration = Configuration::create(getAllocator());
    configuration->setExternalKeyStoreName(std::getenv("TALVO_KEY_STORE"));
    EXPECT_TRUE(
        configuration->createContext(SSL::ContextType::EXTERNAL, getAllocator())->getKeyStore()->getOwnCertificate());
}

TEST(Stores, GetOneKeyFromProcessesThatStartTogether) {
    testing::setVariable("TALVO_KEY_STORE", testing::uniqueName("shared").c_str());
    const std::string command = '"' + std::string(SystemClient::Environment::getExecutable(false)) +
                                "\" --gtest_also_run_disabled_tests --gtest_filter=Starting.*";
    std::array<std::string, 4> outputs;
    std::vector<std::jthread> processes;
    for (std::string& output : outputs) {
        processes.emplace_back([&] { output = testing::runCommand(command); });
    }
    processes.clear();
    EXPECT_THAT(outputs, testing::Each(testing::StartsWith("0\n")));
    EXPECT_EQ(
        std::ranges::count_if(outputs, [](const std::string& output) { return output.find("key") != output.npos; }), 1);
}

}  // namespace
}  // namespace Crypto::Provider
