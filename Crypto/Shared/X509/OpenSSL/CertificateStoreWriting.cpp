#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/X509/OpenSSL/CertificateStore.hpp"
#include "Crypto/Shared/X509/OpenSSL/Principal.hpp"
#include "Crypto/Shared/X509/StoreFile.hpp"

namespace Crypto::X509::OpenSSL {
namespace {

using Api = Provider::OpenSSL;
using Provider::own;

constexpr long VERSION_3 = 2;
constexpr long ONE_YEAR = 365L * 24 * 60 * 60;

OwnedKey generateRsaKey(const Api& api, std::size_t bits) {
    if (api.isVersion3()) {
        return own(api.EVP_PKEY_Q_keygen(api.getLibraryContext(), nullptr, "RSA", bits), api.EVP_PKEY_free);
    }
    const auto rsa = own(api.RSA_generate_key(Api::toInt(bits), RSA_F4, nullptr, nullptr), api.RSA_free);
    OwnedKey key = own(api.EVP_PKEY_new(), api.EVP_PKEY_free);
    if (!rsa || !key || api.EVP_PKEY_set1_RSA(key.get(), rsa.get()) != 1) {
        key.reset();
    }
    return key;
}

/// Sets `time` of the certificate to `seconds` from now: through `setter`, or in place where there is none.
bool setTime(const Api& api, ::X509* certificate, const ASN1_TIME* time, decltype(Api::X509_set1_notBefore) setter,
             long seconds) {
    if (setter == nullptr) {
        return api.X509_gmtime_adj(const_cast<ASN1_TIME*>(time), seconds) != nullptr;
    }
    const auto adjusted = own(api.X509_gmtime_adj(nullptr, seconds), api.ASN1_STRING_free);
    return adjusted && setter(certificate, adjusted.get()) == 1;
}

bool fillSelfSigned(const Api& api, ::X509* certificate, const X509_NAME* name, EVP_PKEY* key) {
    return api.X509_set_version(certificate, VERSION_3) == 1 &&
           api.ASN1_INTEGER_set(api.X509_get_serialNumber(certificate), 1) == 1 &&
           setTime(api, certificate, api.getX509NotBefore(certificate), api.X509_set1_notBefore, 0) &&
           setTime(api, certificate, api.getX509NotAfter(certificate), api.X509_set1_notAfter, ONE_YEAR) &&
           api.X509_set_pubkey(certificate, key) == 1 && api.X509_set_subject_name(certificate, name) == 1 &&
           api.X509_set_issuer_name(certificate, name) == 1 && api.X509_sign(certificate, key, api.EVP_sha512()) > 0;
}

}  // namespace

bool CertificateStore::writeFile(EVP_PKEY* key, ::X509* certificate, const void* furtherCertificates) const {
    const Api::BIOWrapper bio = m_api.createWriteBIO();
    bool isComplete = (key == nullptr || m_api.writePrivateKey(bio.get(), key)) &&
                      (certificate == nullptr || m_api.PEM_write_bio_X509(bio.get(), certificate) == 1);
    for (::X509* further : m_api.elementsOf<::X509>(furtherCertificates)) {
        isComplete = isComplete && m_api.PEM_write_bio_X509(bio.get(), further) == 1;
    }
    DynamicBuffer text(get_allocator());
    bio.readPending(text);
    return isComplete && !text.empty() && StoreFile::replace(getStorePath(), text);
}

bool CertificateStore::createSelfSignedCertificate(const char* subject, std::size_t keyLength) {
    if (subject == nullptr || *subject == '\0') {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "No subject name given";
        return false;
    }
    getAPI();
    requireFile();
    zemtc::smartptr_handle<Principal> principal;
    try {
        principal = zemtc::make_handle<Principal>(get_allocator(), subject, m_api, get_allocator());
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Could not create self-signed certificate: " << error;
        return false;
    }
    const auto* const name = static_cast<const X509_NAME*>(principal->getHandle());
    if (name == nullptr) {
        return false;
    }
    const OwnedKey key = generateRsaKey(m_api, keyLength);
    const OwnedCertificate certificate = m_api.newCertificate();
    const bool isWritten = key && certificate && fillSelfSigned(m_api, certificate.get(), name, key.get()) &&
                           writeFile(key.get(), certificate.get(), nullptr);
    m_api.ERR_clear_error();
    return isWritten;
}

bool CertificateStore::importPKCS12(const void* data, std::size_t length, std::string_view password) {
    requireFile();
    getAPI();
    if (length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "importPKCS12 failed: zero length";
        return false;
    }
    const Api::BIOWrapper bio = m_api.createReadBIO(data, length);
    SecretText terminatedPassword(get_allocator());
    terminatedPassword.assign(password);

    PKCS12* target =
        m_api.isVersion3() ? m_api.PKCS12_init_ex(NID_pkcs7_data, m_api.getLibraryContext(), nullptr) : nullptr;
    if (m_api.isVersion3() && target == nullptr) {
        m_api.ERR_clear_error();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "importPKCS12 failed: could not create PKCS12 structure";
        return false;
    }
    const bool isRead = m_api.d2i_PKCS12_bio(bio.get(), &target) != nullptr;
    const auto archive = own(target, m_api.PKCS12_free);

    EVP_PKEY* key = nullptr;
    ::X509* certificate = nullptr;
    STACK_OF(X509)* authorities = nullptr;
    bool isWritten = false;
    if (isRead &&
        m_api.PKCS12_parse(archive.get(), terminatedPassword.c_str(), &key, &certificate, &authorities) == 1) {
        const OwnedKey keyOwner(key, m_api.EVP_PKEY_free);
        const OwnedCertificate certificateOwner(certificate, m_api.X509_free);
        const auto authoritiesOwner = m_api.ownStack(authorities, m_api.X509_free);
        isWritten = writeFile(key, certificate, authorities);
    }
    m_api.ERR_clear_error();
    return isWritten;
}

bool CertificateStore::importCert(const void* data, std::size_t length) {
    if (!m_isInMemory) {
        return false;
    }
    const auto create = CryptoUtil::containsPEMCertificate(ReferenceBuffer(data, length))
                            ? Certificate::createCertficateFromPEM
                            : Certificate::createCertficateFromDER;
    const CertificateHndl certificate = create(data, length, getAPI(), get_allocator());
    if (!certificate) {
        return false;
    }
    zemtc::string pem(get_allocator());
    certificate->getPEMEncoded(pem);
    m_pem << (m_pem.empty() ? "" : "\n") << pem;
    return true;
}

bool CertificateStore::cleanup() {
    if (m_isInMemory) {
        m_pem.clear(true);
    } else if (!m_storePath.empty()) {
        FileAccessClient::fileDelete(getStorePath());
    }
    return true;
}

}  // namespace Crypto::X509::OpenSSL
