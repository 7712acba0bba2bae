#include "Crypto/Shared/X509/OpenSSL/CertificateStore.hpp"

#include <algorithm>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Exception.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OldLayouts.hpp"
#include "Crypto/Shared/X509/OpenSSL/Principal.hpp"
#include "Crypto/Shared/X509/StoreFile.hpp"

namespace Crypto::X509::OpenSSL {
namespace {

using Api = Provider::OpenSSL;
using CryptoUtil::maskStoreName;
using Provider::own;
using zemtc::message_argument;
using zemtc::msgarg_text;

constexpr int WRONG_PASSWORD = 301133;

/// 3.x no longer decrypts by the oldest ciphers, whatever the password.
constexpr unsigned long CIPHER_NOT_SUPPORTED = ERR_PACK(ERR_LIB_EVP, 0, ERR_R_UNSUPPORTED);

/// A wrong password shows as a failed decryption or a failed read of the password. But one in 256 gives valid padding,
/// and then any complaint about the nonsense in front of it: so an encrypted key that can't be read counts as such.
bool meansWrongPassword(const Api& api, const Api::Errors& errors, bool isEncrypted) {
    if (isEncrypted && errors.lastCode != CIPHER_NOT_SUPPORTED) {
        return true;
    }
    const int reason = api.reasonOf(errors.lastCode);
    if (reason == PEM_R_BAD_DECRYPT || reason == PEM_R_BAD_PASSWORD_READ) {
        return true;
    }
    if (!api.isVersion3()) {
        return reason == ERR_LIB_ASN1;
    }
    return reason == PKCS12_R_PKCS12_CIPHERFINAL_ERROR || reason == ERR_R_ASN1_LIB ||
           errors.text.find("wrong password") != zemtc::string::npos;
}

[[noreturn]] void throwForMissingKey(const Api& api, bool isEncrypted) {
    const Api::Errors errors = api.getErrorDescription();
    api.throwForBadAlloc(errors.firstCode);
    if (meansWrongPassword(api, errors, isEncrypted)) {
        zemtc::raise<DecryptingPrivateKeyFailedException>("Wrong password to decrypt the private key");
    }
    zemtc::raise<MissingPrivateKeyException>(
        "No private key found", message_argument("OpenSSL_ErrorCode", errors.firstCode),
        message_argument("OpenSSL_ErrorCode_Reason", api.reasonOf(errors.lastCode)),
        msgarg_text("OpenSSL_ErrorText", errors.text.c_str()));
}

[[noreturn]] void throwForMissingCertificate(const Api& api) {
    const Api::Errors errors = api.getErrorDescription();
    api.throwForBadAlloc(errors.firstCode);
    zemtc::raise<SetOwnCertificateMissingCertificateException>("No own certificate found",
                                                               message_argument("OpenSSL_ErrorCode", errors.firstCode),
                                                               msgarg_text("OpenSSL_ErrorText", errors.text.c_str()));
}

/// Whether the BIO has a private key that `PEM_X509_INFO_read_bio` may pass over: before 3.x it doesn't know PKCS#8.
bool mayOmitKey(const Api& api, BIO* bio) {
    const char* text = nullptr;
    const long length = api.isVersion3() ? 0 : api.BIO_ctrl(bio, BIO_CTRL_INFO, 0, &text);
    return length > 0 && CryptoUtil::findPrivateKey({text, static_cast<std::size_t>(length)}) != std::string_view::npos;
}

const char* nameInCapitals(Provider::SignType type) noexcept {
    constexpr const char* NAMES[] = {"RSA", "DSA", "ECDSA", "EDDSA25519", "EDDSA448"};
    const auto index = static_cast<std::size_t>(type);
    return index < std::size(NAMES) ? NAMES[index] : "<unknown>";
}

/// A look at the certificates that the default configuration trusts.
class TrustedCertificates {
public:
    explicit TrustedCertificates(const Api& api)
        : m_api(api),
          m_configuration(Configuration::getConfiguration()),
          m_context(m_configuration->getExternalSSLContext()),
          m_search(nullptr, api.X509_STORE_CTX_free) {}

    bool exist() const {
        return m_context && m_context->getProviderType() == Provider::Type::OpenSSL &&
               m_context->getHandle() != nullptr;
    }

    /// Returns null on failure. Both arguments may be null.
    X509_STORE_CTX* startSearch(::X509* certificate, OPENSSL_STACK* untrusted) {
        m_search.reset(m_api.isVersion3() ? m_api.X509_STORE_CTX_new_ex(m_api.getLibraryContext(), nullptr)
                                          : m_api.X509_STORE_CTX_new());
        X509_STORE* const store = m_api.SSL_CTX_get_cert_store(static_cast<SSL_CTX*>(m_context->getHandle()));
        if (m_search && m_api.X509_STORE_CTX_init(m_search.get(), store, certificate,
                                                  reinterpret_cast<STACK_OF(X509)*>(untrusted)) == 1) {
            return m_search.get();
        }
        m_api.ERR_clear_error();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << (m_search ? "Error during CTX initialization" : "Error during CTX creation");
        return nullptr;
    }

private:
    const Api& m_api;
    const ConfigurationHndl m_configuration;
    const SSL::ContextHndl m_context;
    Provider::Owned<X509_STORE_CTX> m_search;
};

/// Returns a stack that borrows the certificates; null for none, or when it can't be made.
Provider::Owned<OPENSSL_STACK> stackOf(const Api& api, const CertificateList& certificates) {
    auto stack = own(certificates.empty() ? nullptr : api.OPENSSL_sk_new_null(), api.OPENSSL_sk_free);
    if (!stack && !certificates.empty()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during STACK creation";
    }
    for (const CertificateHndl& certificate : certificates) {
        if (stack && certificate && api.OPENSSL_sk_push(stack.get(), certificate->getHandle()) <= 0) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during STACK PUSH";
            stack.reset();
        }
    }
    return stack;
}

OwnedCertificate lookUp(const Api& api, X509_STORE_CTX* search, X509_NAME* subject) {
    OwnedCertificate found(nullptr, api.X509_free);
    int result = -1;
    if (api.X509_OBJECT_new == nullptr) {
        Provider::OldLayouts::StoreObject object{};
        result =
            api.X509_STORE_CTX_get_by_subject(search, X509_LU_X509, subject, reinterpret_cast<X509_OBJECT*>(&object));
        found.reset(result == 1 ? object.certificate : nullptr);
    } else if (const auto object = own(api.X509_OBJECT_new(), api.X509_OBJECT_free)) {
        result = api.X509_STORE_CTX_get_by_subject(search, X509_LU_X509, subject, object.get());
        if (result == 1 && api.X509_up_ref(api.X509_OBJECT_get0_X509(object.get())) == 1) {
            found.reset(api.X509_OBJECT_get0_X509(object.get()));
        }
    }
    api.ERR_clear_error();
    if (result < 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error in certificate by subject";
    }
    return found;
}

}  // namespace

/// The blocks of a store, in their order.
struct CertificateStore::Content {
    struct Entry {
        CertificateHndl certificate;  ///< May be null.
        bool hasKey;
    };

    /// Returns the first certificate, provided that there is a key in front of it or after it.
    CertificateHndl findOwnCertificate() const {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Search for private key and own certificate";
        CertificateHndl first;
        bool hasKey = false;
        for (std::size_t index = 0; index < entries.size() && !(first && hasKey); ++index) {
            if (!first && entries[index].certificate) {
                DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Certificate found at " << index;
                first = entries[index].certificate;
            }
            if (entries[index].hasKey) {
                DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Private key found at " << index;
                hasKey = true;
            }
        }
        return hasKey ? first : nullptr;
    }

    CertificateHndl getIssuerCertificate(const CertificateHndl& certificate, const Api& api) const {
        for (const Entry& entry : entries) {
            if (entry.certificate && api.isCertificateSignedBy(handleOf(certificate), handleOf(entry.certificate))) {
                return entry.certificate;
            }
        }
        return nullptr;
    }

    zemtc::vector<Entry> entries;
};

CertificateStore::CertificateStore(const char* name, const char* pem, const char* password, zemtc::allocator& allocator,
                                   const Api& api)
    : InMemCertificateStore(name, allocator),
      m_api(api),
      m_isInMemory(pem != nullptr),
      m_pem(allocator),
      m_password(allocator, password) {
    if (m_isInMemory) {
        CryptoUtil::normalizePEM(pem, m_pem);
    }
}

auto CertificateStore::createInstanceFromPEMString(const char* name, const char* pem, const char* password,
                                                   std::uint32_t conversionFlags, zemtc::allocator& allocator)
    -> Handle {
    auto store = zemtc::make_handle<CertificateStore>(allocator, name, pem, password, allocator);
    const std::string_view text = store->m_pem.view();
    if ((conversionFlags & REQUIRE_OWN_CERTIFICATE) != 0 ||
        CryptoUtil::findPrivateKey(text) != std::string_view::npos) {
        store->loadPrivateKeyAndOwnCertificate();
    } else {
        CryptoUtil::PEMBlocks certificates(allocator);
        CryptoUtil::parseCertificates(text, certificates);
        if (certificates.empty()) {
            zemtc::raise<zemtc::invalid_argument>("No certificates found");
        }
    }
    return store;
}

// ---- The content

void CertificateStore::requireFile() const {
    if (m_isInMemory || m_storePath.empty()) {
        zemtc::raise(Crypto__ErrorX509StoreNameUnknown());
    }
}

bool CertificateStore::readFile(Buffer& text) const {
    const char* const shownPath = maskStoreName(getStorePath());
    const StoreFile file(getStorePath());
    if (!file.isOpen()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error opening the file " << shownPath;
        return false;
    }
    const std::int64_t size = file.size();
    if (size < 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error getting file size for " << shownPath;
        return false;
    }
    if (!file.read(text, static_cast<std::size_t>(size))) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "Error reading file " << shownPath << ": expected " << size << " bytes, read " << text.size_used();
        return false;
    }
    return true;
}

Api::BIOWrapper CertificateStore::getBIOForStore() const {
    if (m_isInMemory) {
        return m_pem.empty() ? Api::BIOWrapper(nullptr, m_api) : getAPI().createReadBIO(m_pem.get(), m_pem.size_used());
    }
    requireFile();
    Api::BIOWrapper bio = getAPI().createWriteBIO();
    DynamicBuffer text(get_allocator());
    if (!readFile(text)) {
        return {nullptr, m_api};
    }
    DynamicBuffer normalized(get_allocator());
    CryptoUtil::normalizePEM(text.view(), normalized);
    if (!m_api.writeAll(bio.get(), normalized.get(), normalized.size_used())) {
        m_api.ERR_clear_error();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error writing cleaned PEM data to BIO: expected "
                                            << normalized.size_used() << " bytes, wrote " << bio.pending();
        return {nullptr, m_api};
    }
    return bio;
}

bool CertificateStore::readContent(Content& content) const {
    const Api::BIOWrapper bio = getBIOForStore();
    if (!bio) {
        return false;
    }
    const bool omitsKey = mayOmitKey(m_api, bio.get());
    const auto stack = m_api.ownStack(
        m_api.isVersion3() ? m_api.PEM_X509_INFO_read_bio_ex(bio.get(), nullptr, Api::openssl_password_callback,
                                                             nullptr, m_api.getLibraryContext(), nullptr)
                           : m_api.PEM_X509_INFO_read_bio(bio.get(), nullptr, Api::openssl_password_callback, nullptr),
        m_api.X509_INFO_free);
    if (!stack) {
        const Api::Errors errors = m_api.getErrorDescription();
        if (m_isInMemory) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error reading the PEM: " << errors.text;
        } else {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
                << "Error reading the file '" << maskStoreName(getStorePath()) << "': " << errors.text;
        }
        return false;
    }
    for (X509_INFO* info : m_api.elementsOf<X509_INFO>(stack.get())) {
        OwnedCertificate certificate(std::exchange(info->x509, nullptr), m_api.X509_free);
        content.entries.push_back(
            {Certificate::create(std::move(certificate), m_api, get_allocator()), info->x_pkey != nullptr});
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Found " << content.entries.size() << " elements in the file";
    if (omitsKey) {
        content.entries.push_back({nullptr, true});
    }
    return true;
}

OpenCertStoreResult CertificateStore::open() {
    getAPI();
    return getBIOForStore() ? OpenCertStoreResult::Ok : OpenCertStoreResult::FileNotFound;
}

bool CertificateStore::getAsBlob(Buffer& blob) const {
    if (!m_pem.empty()) {
        blob.assign(m_pem);
    }
    return !m_pem.empty();
}

// ---- The own certificate

void CertificateStore::loadPrivateKeyAndOwnCertificate() {
    if (m_ownCertificate) {
        return;
    }
    getAPI().ERR_clear_error();
    const Api::BIOWrapper bio = getBIOForStore();
    if (!bio) {
        zemtc::raise(Crypto__ErrorX509StoreNameUnknown());
    }
    bool isEncrypted = false;
    OwnedKey key = m_api.readPrivateKey(bio.get(), &m_password, &isEncrypted);
    if (!key) {
        throwForMissingKey(m_api, isEncrypted);
    }
    OwnedCertificate certificate = m_api.readCertificate(bio.get(), Api::Encoding::PEM);
    if (!certificate) {
        throwForMissingCertificate(m_api);
    }
    m_ownCertificate = Certificate::create(std::move(certificate), m_api, get_allocator());
    m_privateKey = std::move(key);
}

CertificateHndl CertificateStore::getOwnCertificate() {
    try {
        loadPrivateKeyAndOwnCertificate();
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        if (error.error_no() == WRONG_PASSWORD) {
            throw;
        }
        error.mark_processed();
    }
    return m_ownCertificate;
}

bool CertificateStore::getCertificateAndKeyAsPEM(Buffer& pem) {
    if (!getOwnCertificate()) {
        return false;
    }
    zemtc::string certificate(get_allocator());
    m_ownCertificate->getPEMEncoded(certificate);
    PrivateKey(m_privateKey.get(), m_api).getPEMEncoded(pem, true);
    pem << "\n";
    pem.append(certificate.c_str(), certificate.size() + 1);
    return true;
}

// ---- Lists and chains

bool CertificateStore::getCertificateList(CertificateList& certificates) {
    getAPI();
    Content content{zemtc::vector<Content::Entry>(get_allocator())};
    if (!readContent(content)) {
        return false;
    }
    for (const Content::Entry& entry : content.entries) {
        if (entry.certificate) {
            certificates.push_back(entry.certificate);
        }
    }
    return true;
}

bool CertificateStore::getCertificateChain(const CertificateHndl& certificate, CertificateList& chain) {
    getAPI();
    if (certificate && certificate->isSelfSigned()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "SelfSigned own certificate, so we don't need to search the chain";
        return true;
    }
    Content content{zemtc::vector<Content::Entry>(get_allocator())};
    if (!readContent(content)) {
        return false;
    }
    CertificateHndl current = certificate;
    if (!current) {
        current = content.findOwnCertificate();
        if (!current) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "No own certificate, so we don't need to search the chain";
            return false;
        }
        chain.push_back(current);
    }
    // An issuer that is there already has signed itself, or is one of several that sign each other.
    while ((current = content.getIssuerCertificate(current, m_api)) &&
           std::find(chain.begin(), chain.end(), current) == chain.end()) {
        chain.push_back(current);
    }
    return true;
}

// ---- Trust

bool CertificateStore::validateCertificate(const CertificateHndl& certificate, const CertificateList& untrusted) {
    getAPI();
    if (!certificate) {
        return false;
    }
    const SynchronizationClient::LockedScope scope(m_verificationMutex);
    const auto stack = stackOf(m_api, untrusted);
    TrustedCertificates trusted(m_api);
    if (!trusted.exist()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during CTX creation - no ctx";
        return false;
    }
    X509_STORE_CTX* const search = trusted.startSearch(handleOf(certificate), stack.get());
    if (search == nullptr) {
        return false;
    }
    const int result = m_api.X509_verify_cert(search);
    m_api.ERR_clear_error();
    if (result < 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << m_api.X509_verify_cert_error_string(m_api.X509_STORE_CTX_get_error(search));
    } else if (result == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info)
            << m_api.X509_verify_cert_error_string(m_api.X509_STORE_CTX_get_error(search));
    }
    return result == 1;
}

CertificateHndl CertificateStore::findCertificate(const char* subject) {
    if (subject == nullptr || *subject == '\0') {
        return nullptr;
    }
    TrustedCertificates trusted(getAPI());
    X509_STORE_CTX* const search = trusted.exist() ? trusted.startSearch(nullptr, nullptr) : nullptr;
    if (search == nullptr) {
        return nullptr;
    }
    const Principal principal(subject, m_api, get_allocator());
    if (principal.getHandle() == nullptr) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Error during parsing of subjectname";
        return nullptr;
    }
    return Certificate::create(lookUp(m_api, search, static_cast<X509_NAME*>(principal.getHandle())), m_api,
                               get_allocator());
}

// ---- Signatures

bool CertificateStore::signData(const void* data, std::size_t length, Buffer& signature, Provider::HashType hashType,
                                Provider::SignType signType) {
    if (data == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "No data to sign";
        return false;
    }
    if (!getOwnCertificate()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Can't sign without a private key";
        return false;
    }
    if (!m_ownCertificate->isValidNow()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Own certificate not valid";
        return false;
    }
    const PrivateKey key(m_privateKey.get(), m_api);
    if (signType != key.getCryptoType()) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Wrong sign type: " << Provider::SignType_tostring(signType)
                                            << " != " << nameInCapitals(key.getCryptoType());
        return false;
    }
    try {
        key.sign(hashType, ReferenceBuffer(data, length), signature);
        return true;
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Error creating a signature: " << error;
        return false;
    }
}

bool CertificateStore::verifySignature(const void* signature, std::size_t signatureLength, const char* data,
                                       std::size_t dataLength, Provider::HashType hashType,
                                       Provider::SignType signType) {
    if (signature == nullptr || signatureLength == 0 || data == nullptr || dataLength == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Empty signature or no data to verify against";
        return false;
    }
    CertificateList certificates(get_allocator());
    if (!getCertificateList(certificates)) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "No certificates found to verify against";
        return false;
    }
    return std::any_of(certificates.begin(), certificates.end(), [&](const CertificateHndl& certificate) {
        if (!certificate->isValidNow()) {
            zemtc::string subject(get_allocator());
            certificate->getSubject()->getName(subject);
            DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Skip invalid certificate with subject: " << subject;
            return false;
        }
        const auto key = certificate->getPublicKey();
        return key && key->getCryptoType() == signType &&
               key->verify(hashType, ReferenceBuffer(data, dataLength), ReferenceBuffer(signature, signatureLength));
    });
}

}  // namespace Crypto::X509::OpenSSL
