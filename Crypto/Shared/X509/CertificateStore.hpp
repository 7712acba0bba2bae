#pragma once

#include "Crypto/Shared/Common/SecretText.hpp"
#include "Crypto/Shared/X509/Certificate.hpp"

namespace Crypto::X509 {

enum class OpenCertStoreResult : std::int32_t {
    Ok = 0,
    Error = 1,
    FileNotFound = 2,
    FileInvalid = 3,
    WrongPassword = 4
};

const char* getOpenCertStoreResultText(OpenCertStoreResult result) noexcept;
zemtc::ostream& operator<<(zemtc::ostream& stream, OpenCertStoreResult result);

class CertificateStore;
using CertificateStoreHndl = zemtc::smartptr_handle<CertificateStore>;

/// A party's own certificate with its private key, and the certificates that it trusts. One thread at a time uses a
/// store. What a provider doesn't offer throws `ERR_ZEMT_NOT_IMPLEMENTED`.
class CertificateStore : public zemtc::allocated_refcounted {
public:
    /// A conversion flag: a PEM text must have a private key and its certificate.
    static constexpr std::uint32_t REQUIRE_OWN_CERTIFICATE = 1;

    /// Returns the provider's store of this name, or null for a provider without stores. `password` may be null.
    static CertificateStoreHndl createInstance(Provider::Type type, const char* name, const char* password,
                                               zemtc::allocator& allocator, std::uint32_t conversionFlags);
    /// Tries a file with the provider of the default configuration. Throws only for a lack of memory.
    static OpenCertStoreResult checkCertificateFile(const char* fileName, const char* password,
                                                    zemtc::allocator& allocator);

    /// Either may be the store's own text with its key: show them through `CryptoUtil::maskStoreName` only.
    const char* getStoreName() const noexcept { return m_storeName.c_str(); }
    const char* getStorePath() const noexcept { return m_storePath.c_str(); }
    /// Null without a password.
    virtual const Buffer* getPassword() const { return nullptr; }

    virtual OpenCertStoreResult open() { throwNotImplemented(); }
    virtual void close() { throwNotImplemented(); }
    /// DELETES the store's content, its file too.
    virtual bool cleanup() = 0;

    /// Returns null when there is none. Throws `DecryptingPrivateKeyFailedException` (301133) for a wrong password.
    virtual CertificateHndl getOwnCertificate() = 0;
    /// Appends the issuers of `certificate`, from the nearest on. For null: the own certificate and its issuers.
    virtual bool getCertificateChain(const CertificateHndl& certificate, CertificateList& chain) = 0;
    /// Appends all certificates.
    virtual bool getCertificateList(CertificateList& certificates) = 0;
    /// Returns a trusted certificate by its subject, or null.
    virtual CertificateHndl findCertificate(const char* subject) = 0;
    virtual CertificateHndl getRootCertificate() { throwNotImplemented(); }
    /// Replaces the content of `pem` by the unencrypted key, the own certificate and a zero byte.
    virtual bool getCertificateAndKeyAsPEM(Buffer& pem) = 0;

    /// These replace the store's content.
    virtual bool createSelfSignedCertificate(const char* subject, std::size_t keyLength) = 0;
    virtual bool importPKCS12(const void* data, std::size_t length) { return importPKCS12(data, length, {}); }
    virtual bool importPKCS12(const void* data, std::size_t length, std::string_view password) = 0;
    virtual void exportPKCS12(const char* fileName, const char* password, const char* friendlyName) = 0;
    /// Adds one certificate, in PEM or DER.
    virtual bool importCert(const void* data, std::size_t length) = 0;

    /// Whether `certificate` leads to a trusted one, if need be through `untrusted`.
    virtual bool validateCertificate(const CertificateHndl& certificate, const CertificateList& untrusted) = 0;
    virtual void signCertificate(CertificateStore& /*other*/) { throwNotImplemented(); }
    virtual void signCertificate(CertificateStore& /*other*/, const zemtc::string& /*subject*/,
                                 const zemtc::vector<zemtc::string>& /*names*/) {
        throwNotImplemented();
    }

    /// Signs with the own key, which must be of `signType` and have a valid certificate.
    virtual bool signData(const void* data, std::size_t length, Buffer& signature, Provider::HashType hashType,
                          Provider::SignType signType) = 0;
    /// Whether any valid certificate of the store verifies the signature.
    virtual bool verifySignature(const void* signature, std::size_t signatureLength, const char* data,
                                 std::size_t dataLength, Provider::HashType hashType, Provider::SignType signType) = 0;
    bool verifySignature(const Buffer& signature, std::string_view data, Provider::HashType hashType,
                         Provider::SignType signType) {
        return verifySignature(signature.get(), signature.size_used(), data.data(), data.size(), hashType, signType);
    }

protected:
    /// `name` may be null.
    CertificateStore(const char* name, zemtc::allocator& allocator)
        : allocated_refcounted(allocator), m_storeName(name, allocator), m_storePath(name, allocator) {}

    SecretText m_storeName;
    SecretText m_storePath;
};

}  // namespace Crypto::X509
