#include "Crypto/Shared/X509/MSCrypto/CertificateStore.hpp"

#include <algorithm>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/X509/MSCrypto/Certificate.hpp"

namespace Crypto::X509::MSCrypto {
namespace {

using namespace Provider::MSCrypto;

/// For a chain with exactly this fault.
constexpr std::pair<DWORD, const char*> CHAIN_FAULTS[] = {
    {CERT_TRUST_IS_NOT_TIME_VALID, "Certificate or certificate chain not time-valid."},
    {CERT_TRUST_IS_REVOKED, "Certificate or certificate chain revoked."},
    {CERT_TRUST_IS_NOT_SIGNATURE_VALID, "Certificate or certificate chain has invalid signature."},
    {CERT_TRUST_IS_NOT_VALID_FOR_USAGE, "Certificate or certificate chain not valid for usage."},
    {CERT_TRUST_IS_UNTRUSTED_ROOT, "Certificate or certificate chain has untrusted root."},
    {CERT_TRUST_REVOCATION_STATUS_UNKNOWN, "Certificate or certificate chain revokation status is unknown."},
    {CERT_TRUST_IS_CYCLIC, "Certificate chain is cyclic."},
    {CERT_TRUST_IS_PARTIAL_CHAIN, "Certificate chain is incomplete."},
    {CERT_TRUST_CTL_IS_NOT_TIME_VALID, "CTL not time-valid."},
    {CERT_TRUST_CTL_IS_NOT_SIGNATURE_VALID, "CTL has invalid signature"},
    {CERT_TRUST_CTL_IS_NOT_VALID_FOR_USAGE, "CTL not valid for this usage"},
};

template <class Error>
[[noreturn]] void raiseLastError(zemtc::call_site site = zemtc::call_site()) {
    const DWORD error = ::GetLastError();
    zemtc::string text(getAllocator());
    Provider::MSCryptoAPI::appendErrorText(error, text);
    zemtc::raise<Error>({"$text$", site}, zemtc::msgarg_text("text", text.c_str()));
}

/// Returns an empty owner when the store can't be opened.
OwnedStore openSystemStore(const char* name) noexcept {
    const HCERTSTORE store = ::CertOpenSystemStoreA(0, name);
    return OwnedStore(store != INVALID_HANDLE_VALUE ? store : nullptr);
}

/// Returns the store's first certificate that `isWanted` accepts, or an empty owner.
template <class Predicate>
OwnedCertificate findFirst(HCERTSTORE store, Predicate isWanted) {
    OwnedCertificate certificate;
    do {  // each step frees the certificate before
        certificate = OwnedCertificate(::CertEnumCertificatesInStore(store, certificate.release()));
    } while (certificate && !isWanted(certificate.get()));
    return certificate;
}

bool add(HCERTSTORE store, PCCERT_CONTEXT certificate, DWORD disposition = CERT_STORE_ADD_REPLACE_EXISTING) noexcept {
    return ::CertAddCertificateContextToStore(store, certificate, disposition, nullptr);
}

/// Closing writes a store only once nothing holds any of its certificates.
void commit(const OwnedStore& store) noexcept {
    ::CertControlStore(store.get(), 0, CERT_STORE_CTRL_COMMIT, nullptr);
}

void addIfMissing(const OwnedStore& store, PCCERT_CONTEXT certificate) {
    const auto isSame = [&](PCCERT_CONTEXT other) {
        return ::CertCompareCertificate(ANY_ENCODING, certificate->pCertInfo, other->pCertInfo);
    };
    if (store && !findFirst(store.get(), isSame)) {
        add(store.get(), certificate);  // Windows asks the user about a root, who may refuse it
    }
}

bool hasPrivateKey(PCCERT_CONTEXT certificate) noexcept {
    HCRYPTPROV_OR_NCRYPT_KEY_HANDLE key = 0;
    DWORD keySpec = 0;
    BOOL isOurs = FALSE;
    if (!::CryptAcquireCertificatePrivateKey(
            certificate, CRYPT_ACQUIRE_SILENT_FLAG | CRYPT_ACQUIRE_NO_HEALING | CRYPT_ACQUIRE_COMPARE_KEY_FLAG, nullptr,
            &key, &keySpec, &isOurs)) {
        return false;
    }
    const OwnedContext released(isOurs ? key : 0);
    return true;
}

bool isSelfIssued(PCCERT_CONTEXT certificate) noexcept {
    return ::CertCompareCertificateName(ANY_ENCODING, &certificate->pCertInfo->Issuer,
                                        &certificate->pCertInfo->Subject);
}

bool isAuthority(PCCERT_CONTEXT certificate) noexcept {
    const CERT_EXTENSION* const extension = ::CertFindExtension(
        szOID_BASIC_CONSTRAINTS2, certificate->pCertInfo->cExtension, certificate->pCertInfo->rgExtension);
    CERT_BASIC_CONSTRAINTS2_INFO constraints{};
    DWORD size = sizeof constraints;
    return extension != nullptr &&
           ::CryptDecodeObject(ANY_ENCODING, X509_BASIC_CONSTRAINTS2, extension->Value.pbData, extension->Value.cbData,
                               0, &constraints, &size) &&
           constraints.fCA;
}

/// A distinguished name in DER.
struct EncodedName : zemtc::non_copyable {
    bool assign(const char* text, DWORD format) noexcept {
        return ::CertStrToNameA(X509_ASN_ENCODING, text, format, nullptr, bytes, &blob.cbData, nullptr);
    }

    BYTE bytes[2048];
    CERT_NAME_BLOB blob{sizeof bytes, bytes};
};

}  // namespace

const char* CertificateStore::requireName() const {
    if (m_storeName.empty()) {
        zemtc::raise(Crypto__ErrorX509StoreNameUnknown());
    }
    return m_storeName.c_str();
}

// ---- Reading

CertificateHndl CertificateStore::getOwnCertificate() {
    if (!m_ownCertificate) {
        const OwnedStore store = openSystemStore(requireName());
        if (OwnedCertificate found = store ? findFirst(store.get(), hasPrivateKey) : OwnedCertificate()) {
            m_ownCertificate = Certificate::create(std::move(found), get_allocator());
        }
    }
    return m_ownCertificate;
}

CertificateHndl CertificateStore::findCertificate(const char* subject) {
    const OwnedStore roots = openSystemStore("ROOT");
    EncodedName name;
    if (subject == nullptr || !roots || !name.assign(subject, CERT_OID_NAME_STR | CERT_NAME_STR_REVERSE_FLAG)) {
        return nullptr;
    }
    return Certificate::create(OwnedCertificate(::CertFindCertificateInStore(
                                   roots.get(), ANY_ENCODING, 0, CERT_FIND_SUBJECT_NAME, &name.blob, nullptr)),
                               get_allocator());
}

bool CertificateStore::validateCertificate(const CertificateHndl& certificate, const CertificateList& untrusted) {
    const auto fail = [](const char* reason) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << reason;
        return false;
    };
    constexpr const char* NO_HANDLE = "Failed to get certificate handle.";
    const OwnedStore others(
        ::CertOpenStore(CERT_STORE_PROV_MEMORY, ANY_ENCODING, 0, CERT_STORE_CREATE_NEW_FLAG, nullptr));
    if (!others) {
        return fail("Failed to open memory certificate store.");
    }
    for (const CertificateHndl& other : untrusted) {
        if (handleOf(other) == nullptr) {
            return fail(NO_HANDLE);
        }
        if (!add(others.get(), handleOf(other), CERT_STORE_ADD_ALWAYS)) {
            return fail("Failed to add certificate to memory certificate store.");
        }
    }
    if (handleOf(certificate) == nullptr) {
        return fail(NO_HANDLE);
    }

    CERT_CHAIN_PARA parameters{};
    parameters.cbSize = sizeof parameters;
    OwnedChain chain;
    if (!::CertGetCertificateChain(nullptr, handleOf(certificate), nullptr, others.get(), &parameters, 0, nullptr,
                                   chain.place())) {
        return false;
    }
    for (const auto& [fault, text] : CHAIN_FAULTS) {
        if (chain->TrustStatus.dwErrorStatus == fault) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << text;
        }
    }
    return chain->TrustStatus.dwErrorStatus == CERT_TRUST_NO_ERROR;
}

// ---- Writing

/// A container may be there without a key: making one takes seconds, in which the process may have been ended.
void CertificateStore::makeKeyIfMissing(std::size_t keyLength) const {
    OwnedContext container;
    const auto acquire = [&](DWORD flags) {
        return ::CryptAcquireContextA(container.place(), getStoreName(), MS_DEF_PROV_A, PROV_RSA_FULL, flags);
    };
    if (!acquire(0) && (::GetLastError() != static_cast<DWORD>(NTE_BAD_KEYSET) || !acquire(CRYPT_NEWKEYSET))) {
        raiseLastError<zemtc::runtime_error>();
    }
    OwnedKey key;
    if (::CryptGetUserKey(container.get(), AT_KEYEXCHANGE, key.place())) {
        return;
    }
    const auto bits = static_cast<DWORD>(std::min<std::size_t>(keyLength, 0xFFFF));
    if (::GetLastError() != static_cast<DWORD>(NTE_NO_KEY) ||
        !m_api.CryptGenKey(container.get(), AT_KEYEXCHANGE, bits << 16 | CRYPT_EXPORTABLE, key.place())) {
        raiseLastError<zemtc::runtime_error>();
    }
}

bool CertificateStore::createSelfSignedCertificate(const char* subject, std::size_t keyLength) {
    const std::string_view name = requireName();
    makeKeyIfMissing(keyLength);
    EncodedName encodedSubject;
    if (!encodedSubject.assign(subject, 0)) {
        raiseLastError<zemtc::runtime_error>();
    }

    zemtc::vector<wchar_t> container(name.size() + 1, get_allocator());
    std::transform(name.begin(), name.end(), container.begin(), [](unsigned char byte) { return wchar_t{byte}; });
    CRYPT_KEY_PROV_INFO key{};
    key.pwszContainerName = container.data();
    key.pwszProvName = const_cast<wchar_t*>(MS_DEF_PROV_W);
    key.dwProvType = PROV_RSA_FULL;
    key.dwKeySpec = AT_KEYEXCHANGE;
    CERT_EXTENSIONS none{};
    const OwnedCertificate certificate(
        ::CertCreateSelfSignCertificate(0, &encodedSubject.blob, 0, &key, nullptr, nullptr, nullptr, &none));
    if (!certificate || !m_api.CryptFindCertificateKeyProvInfo(certificate.get(), 0, nullptr)) {
        raiseLastError<zemtc::logic_error>();
    }
    const OwnedStore store = openSystemStore(getStoreName());
    return store && add(store.get(), certificate.get());
}

/// Deleting frees the certificate from which a walk would go on, so it is always the first one that goes.
bool CertificateStore::deleteAll(HCERTSTORE store) const {
    while (const PCCERT_CONTEXT first = ::CertEnumCertificatesInStore(store, nullptr)) {
        if (!m_api.CertDeleteCertificateFromStore(first)) {
            return false;
        }
    }
    return true;
}

bool CertificateStore::cleanup() {
    const OwnedStore store = openSystemStore(requireName());
    if (!store) {
        return true;
    }
    const bool isEmpty = deleteAll(store.get());
    commit(store);
    return isEmpty;
}

bool CertificateStore::importPKCS12(const void* data, std::size_t length, std::string_view /*password*/) {
    const char* const name = requireName();
    if (length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "importPKCS12 failed: zero length";
        return false;
    }
    CRYPT_DATA_BLOB blob{toLength(length), static_cast<BYTE*>(const_cast<void*>(data))};
    const OwnedStore imported(m_api.PFXImportCertStore(&blob, L"", PKCS12_ALLOW_OVERWRITE_KEY | CRYPT_EXPORTABLE));
    if (!imported) {
        return false;
    }
    const OwnedStore store = openSystemStore(name);
    if (!store || !deleteAll(store.get())) {
        return false;
    }

    const OwnedStore roots = openSystemStore("ROOT");
    const OwnedStore authorities = openSystemStore("CA");
    const auto failsToBeAdded = [&](PCCERT_CONTEXT certificate) {
        if (!add(store.get(), certificate)) {
            return true;
        }
        if (isSelfIssued(certificate)) {
            addIfMissing(roots, certificate);
        } else if (isAuthority(certificate)) {
            addIfMissing(authorities, certificate);
        }
        return false;
    };
    const bool isComplete = !findFirst(imported.get(), failsToBeAdded);
    commit(store);
    return isComplete;
}

}  // namespace Crypto::X509::MSCrypto
