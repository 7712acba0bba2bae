// Tries the provider and TLS on the OpenSSL that the running program exports, and on the machine's own. An old Node.js
// loads this library (see check.sh); it links no OpenSSL, and ends the process when a check fails.

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OpenSSLProvider.hpp"
#include "Crypto/Shared/SSL/OpenSSL/Context.hpp"
#include "Crypto/Shared/X509/OpenSSL/CertificateStore.hpp"
#include "zemt/iostream.hpp"

namespace {

using namespace Crypto;
using Provider::HashType;
using Provider::KeyEncodeFormat;
using Provider::SignType;
using Api = Provider::OpenSSL;

int g_failures = 0;

void expect(bool holds, const char* what) {
    if (!holds) {
        ++g_failures;
        std::printf("  FAILED: %s\n", what);
    }
}

void checkPrimitives(Provider::Provider& provider) {
    const ReferenceBuffer data("abc");
    DynamicBuffer out;
    provider.computeHash(HashType::SHA256, "abc", 3, out);
    expect(out.view().starts_with("\xBA\x78\x16\xBF"), "SHA-256");
    provider.hashKeyUsingPBKDF2WithHmacSHA256(ReferenceBuffer("passwd"), ReferenceBuffer("salt"), 4, 1, out);
    expect(out.view() == "\x55\xAC\x04\x6E", "PBKDF2");

    const std::uint8_t zeros[32] = {};
    std::uint8_t tag[16];
    std::size_t room = 0;
    zemtc::auto_ptr<Ciphers::SymmetricCipherImpl> aes;
    provider.createSymmetricCipher(aes, Ciphers::Type::AES256, Ciphers::Mode::GCM, Ciphers::Operation::Encrypt, false);
    aes->init(zeros, 32);
    std::uint8_t secret[16];
    aes->doAll(zeros, 12, zeros, 16, secret, room = sizeof secret, tag, sizeof tag);
    expect(secret[0] == 0xCE && tag[0] == 0xD0 && tag[15] == 0x19, "AES-GCM");

    for (const SignType type : {SignType::RSA, SignType::ECDSA}) {
        const auto pair = provider.createAsymmetricCipher(type);
        pair->generateKeyPair(type == SignType::RSA ? 2048 : 384);
        expect(pair->getCurveName() == (type == SignType::RSA ? "" : "secp384r1"), "the curve's name");
        pair->exportPrivateKey(KeyEncodeFormat::PKCS1, out);
        pair->importPrivateKey(out);
        pair->exportPublicKey(type == SignType::RSA ? KeyEncodeFormat::PKCS1 : KeyEncodeFormat::X509OrPKCS8, out);
        const auto publicKey = provider.createAsymmetricCipherForKey(out.view().data(), out.size_used());
        pair->sign(HashType::SHA384, data, out);
        expect(publicKey->verify(HashType::SHA384, data, out), "a good signature");
        expect(!publicKey->verify(HashType::SHA384, ReferenceBuffer("abd"), out), "a bad signature");
        if (DynamicBuffer plain; type == SignType::RSA) {
            publicKey->encrypt(data, out);
            pair->decrypt(out, plain);
            expect(plain.equals(data), "RSA-OAEP");
        }
    }
}

zemtc::smartptr_handle<Crypto::SSL::Context> contextOf(Configuration& configuration, const Api& api) {
    auto context = zemtc::make_handle<Crypto::SSL::OpenSSL::Context>(
        getAllocator(), configuration, Crypto::SSL::ContextType::EXTERNAL, getAllocator(), api);
    context->initialize();
    return context;
}

/// Returns the number of the error, or 0 when data gets through. Both sides show and trust the certificate in `file`.
int shakeHands(const Api& clientApi, const Api& serverApi, const char* file, const char* host) {
    using Crypto::SSL::Engine;
    const ConfigurationHndl configuration = Configuration::create(getAllocator());
    configuration->setNewExternalConfiguration(nullptr, file, file, nullptr);
    configuration->setClientOpenSSLDefaultStoreUsed(false);
    configuration->setHostname(host);
    try {
        const auto client = contextOf(*configuration, clientApi)->createEngine(Engine::Type::Initiator, getAllocator());
        const auto server = contextOf(*configuration, serverApi)->createEngine(Engine::Type::Acceptor, getAllocator());
        const void* bytes = nullptr;
        std::size_t length = 0;
        for (int round = 0; round < 5 && !(client->isEstablished() && server->isEstablished()); ++round) {
            for (Engine* side : {client.get(), server.get()}) {
                side->unwrap(bytes, length, bytes, length);
            }
        }
        client->wrap("data", 4, bytes, length);
        server->unwrap(bytes, length, bytes, length);
        const Crypto::SSL::EncryptionInfo& info = client->getEncryptionInfo();
        std::printf("  %s %s %s %s\n", protocolversion_tostring(info.protocolVersion), info.cipherSuite.c_str(),
                    info.keyExchangeAlgorithm.c_str(), info.signatureAlgorithm.c_str());
        return std::string_view(static_cast<const char*>(bytes), length) == "data" ? 0 : -1;
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        std::printf("  %s\n", error.what(getAllocator()).c_str());
        return error.error_no();
    }
}

/// The ciphers have no padding, so a wrong password always leaves nonsense.
void checkWrongPassword(const Api& api) {
    for (const char* const file : {"traditional.pem", "pkcs8.pem"}) {
        const auto errorWith = [&](const char* password) {
            try {
                Crypto::X509::OpenSSL::CertificateStore store(file, nullptr, password, getAllocator(), api);
                return store.getOwnCertificate() ? 0 : -1;
            } catch (const zemtc::exception& error) {
                error.mark_processed();
                return error.error_no();
            }
        };
        expect(errorWith("right") == 0, "an encrypted key");
        expect(errorWith("wrong") == 301133, "its wrong password");
    }
}

void check(const Api& api, const char* file) {
    std::printf("%s\n", api.requireLoaded().getVersion());
    Provider::OpenSSLProvider provider(api, getAllocator());
    expect(provider.initialize(), "initialize");
    checkPrimitives(provider);

    Crypto::X509::OpenSSL::CertificateStore store(file, nullptr, nullptr, getAllocator(), api);
    expect(store.createSelfSignedCertificate("CN=db.test", 2048), "a self-signed certificate");
    const auto own = store.getOwnCertificate();
    expect(own && own->isSelfSigned() && own->isValidNow() && own->getValidTo() > own->getValidFrom(), "reading it");

    Crypto::X509::CertificateList chain(getAllocator());
    expect(store.getCertificateChain(nullptr, chain) && chain.size() == 1, "its chain");
    checkWrongPassword(api);

    const Api& machines = Api::getInstance();
    expect(shakeHands(api, machines, file, "db.test") == 0, "a handshake as client");
    expect(shakeHands(machines, api, file, "db.test") == 0, "a handshake as server");
    expect(shakeHands(api, machines, file, "other.test") == 300015, "refusing another name");
}

/// Returns when threads are shaking hands without end, so that the process exits under them.
void startEndlessHandshakes(const char* file) {
    static constinit std::atomic<int> handshakes = 0;
    std::fflush(stdout);
    expect(std::freopen("/dev/null", "w", stdout) != nullptr, "silencing the threads");
    for (int i = 0; i < 3; ++i) {
        std::thread([file] {
            for (;; ++handshakes) {
                shakeHands(Api::getInstance(), Api::getInstance(), file, "db.test");
            }
        }).detach();
    }
    while (handshakes < 10) {
        std::this_thread::yield();
    }
}

}  // namespace

/// Node.js calls no function of a library that isn't a module, so this runs as the last initialiser.
[[maybe_unused]] const bool g_checked = [] {
    const char* const file = std::getenv("TALVO_SCRATCH_FILE");
    try {
        Api programs(getAllocator());
        programs.load(false, "");
        check(programs, file);
        check(Api::getInstance(), file);
    } catch (const zemtc::exception& error) {
        zemtc::getStandardError() << error << zemtc::endl;
        ++g_failures;
    }
    if (g_failures != 0) {
        std::fflush(stdout);
        std::_Exit(EXIT_FAILURE);
    }
    startEndlessHandshakes(file);
    return true;
}();
