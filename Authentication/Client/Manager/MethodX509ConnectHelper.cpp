#include "Authentication/Client/Manager/MethodX509ConnectHelper.hpp"

#include <cstring>
#include <string>

#include "Authentication/Client/Manager/SigningScheme.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/X509/InMemCertificateStore.hpp"
#include "zemt/raise.hpp"

namespace Authentication::Client {
namespace {

using namespace Crypto::X509;

/// Nothing of ours reads the 4.
constexpr std::uint32_t CONVERSION_FLAGS = CertificateStore::REQUIRE_OWN_CERTIFICATE | 4;
constexpr std::int64_t PROOF_LIFETIME = 300;  // seconds
constexpr int ERROR_WRONG_PASSWORD = 301133;

constexpr const char* WRONG_PASSWORD = "Could not open the certificate store - wrong password";
constexpr const char* NO_STORE = "Could not open or create the certificate store";

/// Returns null for a store that has been opened.
const char* failureText(OpenCertStoreResult result) noexcept {
    switch (result) {
    case OpenCertStoreResult::Error:
    case OpenCertStoreResult::FileInvalid: return "Could not open the certificate store";
    case OpenCertStoreResult::FileNotFound: return "Could not find the certificate store";
    case OpenCertStoreResult::WrongPassword: return WRONG_PASSWORD;
    default: return nullptr;
    }
}

}  // namespace

bool MethodX509ConnectHelper::isPEM(const char* keyStore) noexcept {
    return keyStore != nullptr && std::strstr(keyStore, "-----BEGIN ") != nullptr;
}

Crypto::Provider::Provider* MethodX509ConnectHelper::getProvider() {
    if (m_provider == nullptr) {
        m_provider = Crypto::Provider::Provider::getInstance();
    }
    return m_provider;
}

void MethodX509ConnectHelper::setProvider(Crypto::Provider::Provider* provider) {
    if (m_store) {
        zemtc::raise<zemtc::runtime_error>("Cannot change the crypto provider after a key store has been loaded");
    }
    m_provider = provider;
}

bool MethodX509ConnectHelper::setKeyStore(const char* keyStore, const char* password) {
    if (keyStore == nullptr || *keyStore == '\0') {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Warning) << "No key store or PEM provided";
        return fail("No key store or PEM provided");
    }
    // A store that fails must not end a logon for which there is another credential.
    try {
        return load(keyStore, password);
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        const char* const text = error.error_no() == ERROR_WRONG_PASSWORD ? WRONG_PASSWORD : NO_STORE;
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << text << ": " << error;
        return fail(text);
    }
}

bool MethodX509ConnectHelper::load(const char* keyStore, const char* password) {
    if (getProvider() == nullptr || !m_provider->initialize()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "Crypto provider not available, could not use X509 authentication";
        return fail("Crypto provider not available");
    }
    const Crypto::Provider::Type type = m_provider->getType();
    CertificateStoreHndl store;
    if (isPEM(keyStore)) {
        store = InMemCertificateStore::createInstanceFromPEMString(type, nullptr, keyStore, password, CONVERSION_FLAGS,
                                                                   m_allocator);
    } else {
        store = CertificateStore::createInstance(type, keyStore, password, m_allocator, CONVERSION_FLAGS);
        if (store && !open(*store)) {
            return false;
        }
    }
    if (!store) {
        return fail(NO_STORE);
    }

    const CertificateHndl certificate = store->getOwnCertificate();
    if (!certificate) {
        return fail("Certificate store has no own certificate / private key");
    }
    if (!certificate->isValidNow()) {
        return fail("Own certificate is not valid (expired)");
    }
    m_store = store;
    return true;
}

bool MethodX509ConnectHelper::open(CertificateStore& store) {
    const char* const failure = failureText(store.open());
    if (failure == nullptr) {
        return true;
    }
    // The name is a private key when its marker has been mistyped.
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
        << failure << ": " << Crypto::CryptoUtil::maskStoreName(store.getStoreName());
    return fail(failure);
}

zemtc::string MethodX509ConnectHelper::getCertificatePEM() {
    zemtc::string text(m_allocator);
    if (!requireStore()) {
        return text;
    }
    const CertificateHndl own = m_store->getOwnCertificate();
    own->getPEMEncoded(text);
    CertificateList chain(m_allocator);
    m_store->getCertificateChain(own, chain);
    for (const CertificateHndl& issuer : chain) {
        if (!issuer->isSelfSigned()) {
            zemtc::string block(m_allocator);
            issuer->getPEMEncoded(block);
            text.append(block);
        }
    }
    return text;
}

zemtc::string MethodX509ConnectHelper::getProof(const char* issuer, std::int64_t subject, std::int32_t audience) {
    const std::optional<SigningScheme> scheme =
        requireStore() ? SigningScheme::of(*m_store->getOwnCertificate(), *m_provider, m_errorText) : std::nullopt;
    if (!scheme) {
        return zemtc::string(m_allocator);
    }
    JWT::JWTCreator creator(m_allocator, true, false);
    creator.setAlgorithm(scheme->tokenAlgorithm);
    creator.setIssuer(issuer != nullptr ? issuer : "");
    creator.setSubject(std::to_string(subject));
    if (audience != 0) {
        creator.addAudience(std::to_string(audience));
    }
    creator.setDuration(0, PROOF_LIFETIME);

    zemtc::string token = creator.createToken(m_store, false, false);
    if (token.empty()) {
        fail(creator.getErrorText());
    }
    return token;
}

bool MethodX509ConnectHelper::requireStore() {
    return m_store || fail("No key store loaded");
}

bool MethodX509ConnectHelper::fail(const char* text) {
    m_errorText.assign(text);
    return false;
}

}  // namespace Authentication::Client
