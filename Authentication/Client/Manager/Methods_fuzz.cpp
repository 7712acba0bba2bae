// A server that replies anything to a logon by LDAP, certificate, token or cookie. The input's first byte chooses the
// logon; then come the replies, each after two bytes of length, low byte first. In a reply, 64 letters N stand for
// the client's nonce. The secret shows in no error text or trace line, and in no request but a token's first.

#include <algorithm>
#include <cstdlib>
#include <string>

#include "Authentication/Client/Manager/Manager.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/X509/CertificateStore.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/temporary_directory.hpp"
#include "zemt/stdexcept.hpp"

using namespace Authentication;
using namespace Authentication::Client;

namespace {

constexpr MethodType TYPES[] = {MethodType::LDAP, MethodType::X509, MethodType::JWT, MethodType::SessionCookie};
constexpr std::string_view SECRET = "eyGeheim42";
constexpr std::size_t NONCE_LENGTH = 64;
constexpr std::size_t LDAP_NONCE_OFFSET = 16;  // in the first request

/// A key and its certificate, made once; empty where the system's stores can't sign.
const Crypto::Buffer& keyStore() {
    static const Crypto::DynamicBuffer pem = [] {
        Crypto::DynamicBuffer text;
#ifndef _WIN32
        const testing::TemporaryDirectory directory;
        const auto store = Crypto::X509::CertificateStore::createInstance(
            Crypto::Provider::Type::OpenSSL, directory.path("store.pem").c_str(), nullptr, Crypto::getAllocator(), 0);
        if (!store->createSelfSignedCertificate("CN=fuzz", 2048) || !store->getCertificateAndKeyAsPEM(text)) {
            std::abort();
        }
#endif
        return text;
    }();
    return pem;
}

void requireNoSecret(std::string_view shown) {
    if (shown.find(SECRET) != std::string_view::npos) {
        std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::string_view input(reinterpret_cast<const char*>(data), size);
    if (input.empty() ||
        input.find(SECRET) != std::string_view::npos) {  // a server that knows it may send it as a name
        return 0;
    }
    const MethodType type = TYPES[data[0] % std::size(TYPES)];
    input.remove_prefix(1);

    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    testing::RecordedTopics trace{&TRACE_AUTHENTICATION, &TRACE_AUTHENTICATION_CODEC, &TRACE_CRYPTO};
    Manager::Initiator logon(allocator);
    if (type != MethodType::JWT) {
        logon.setLogonName("USER");
    }
    logon.initializeWithMethod(type);
    logon.setPlainVerifier(SECRET.data(), SECRET.size());
    logon.setKeyStore(keyStore().view().data(), keyStore().size_used(), nullptr, 0);

    const void* output = nullptr;
    std::size_t outputLength = 0;
    EvalStatus status = EvalStatus::Initial;
    if (!logon.evaluate(nullptr, 0, output, outputLength, status)) {
        return 0;
    }
    const auto request = [&] { return std::string_view(static_cast<const char*>(output), outputLength); };
    const std::string nonce(type == MethodType::LDAP ? request().substr(LDAP_NONCE_OFFSET, NONCE_LENGTH) : "");

    while (input.size() >= 2) {
        std::string text(
            input.substr(2, static_cast<std::uint8_t>(input[0]) | static_cast<std::uint8_t>(input[1]) << 8));
        input.remove_prefix(2 + text.size());
        if (const std::size_t at = text.find(std::string(NONCE_LENGTH, 'N')); at != std::string::npos) {
            std::ranges::copy(nonce, &text[at]);
        }
        const Crypto::DynamicBuffer reply(text.data(), text.size());  // exactly as long as its block
        try {
            if (logon.evaluate(reply.get(), reply.size_used(), output, outputLength, status)) {
                requireNoSecret(request());
            }
        } catch (const zemtc::exception& badKeyOrNonce) {
            badKeyOrNonce.ignore_on_purpose();
            if (type != MethodType::LDAP) {
                std::abort();
            }
        }
    }

    zemtc::string error(allocator);
    logon.getError(error);
    requireNoSecret(error.view());
    requireNoSecret(trace.take());
    return 0;
}
