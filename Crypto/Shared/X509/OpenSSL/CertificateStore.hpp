#pragma once

#include "BasisClient/Synchronization/Mutex.hpp"
#include "Crypto/Shared/X509/InMemCertificateStore.hpp"
#include "Crypto/Shared/X509/OpenSSL/Certificate.hpp"
#include "Crypto/Shared/X509/OpenSSL/Keys.hpp"

namespace Crypto::X509::OpenSSL {

/// A store of PEM blocks, in the file that it is named after or in memory. Every operation reads the content anew, but
/// the private key and the own certificate, which is the first one BEHIND the key, are kept once they are loaded.
///
/// CertificateStore.cpp reads, CertificateStoreWriting.cpp changes the content.
class CertificateStore final : public InMemCertificateStore {
public:
    /// With `pem`, even an empty one, the store lies in memory. Touches no file. All three texts may be null.
    CertificateStore(const char* name, const char* pem, const char* password, zemtc::allocator& allocator,
                     const Provider::OpenSSL& api = Provider::OpenSSL::getInstance());

    /// Returns a store in memory. Throws unless `pem` has a key with its certificate, or, without
    /// `REQUIRE_OWN_CERTIFICATE`, certificates and no key.
    static Handle createInstanceFromPEMString(const char* name, const char* pem, const char* password,
                                              std::uint32_t conversionFlags, zemtc::allocator& allocator);

    /// Throws 301133 for a wrong password, 301136 without a key and 301120 without a certificate after it.
    void loadPrivateKeyAndOwnCertificate();

    const Buffer* getPassword() const override { return m_password.empty() ? nullptr : &m_password; }
    /// Returns `Ok` or `FileNotFound`.
    OpenCertStoreResult open() override;
    bool cleanup() override;
    bool getAsBlob(Buffer& blob) const override;

    CertificateHndl getOwnCertificate() override;
    bool getCertificateChain(const CertificateHndl& certificate, CertificateList& chain) override;
    bool getCertificateList(CertificateList& certificates) override;
    bool getCertificateAndKeyAsPEM(Buffer& pem) override;

    /// These two go by what the default configuration trusts, not by this store's content.
    CertificateHndl findCertificate(const char* subject) override;
    bool validateCertificate(const CertificateHndl& certificate, const CertificateList& untrusted) override;

    /// These two need a file, which they replace as a whole by one that only its owner can read, or not at all.
    bool createSelfSignedCertificate(const char* subject, std::size_t keyLength) override;
    using InMemCertificateStore::importPKCS12;
    bool importPKCS12(const void* data, std::size_t length, std::string_view password) override;
    /// Needs a store in memory.
    bool importCert(const void* data, std::size_t length) override;

    bool signData(const void* data, std::size_t length, Buffer& signature, Provider::HashType hashType,
                  Provider::SignType signType) override;
    using InMemCertificateStore::verifySignature;
    bool verifySignature(const void* signature, std::size_t signatureLength, const char* data, std::size_t dataLength,
                         Provider::HashType hashType, Provider::SignType signType) override;

private:
    struct Content;

    /// Throws when the library is not loaded.
    const Provider::OpenSSL& getAPI() const { return m_api.requireLoaded(); }
    /// Returns no BIO when there is no text or the file can't be read.
    Provider::OpenSSL::BIOWrapper getBIOForStore() const;
    bool readFile(Buffer& text) const;
    bool readContent(Content& content) const;
    void requireFile() const;
    /// Makes these the file's content. Any may be null.
    bool writeFile(EVP_PKEY* key, ::X509* certificate, const void* furtherCertificates) const;

    const Provider::OpenSSL& m_api;
    const bool m_isInMemory;
    DynamicBuffer m_pem;
    DynamicBuffer m_password;
    CertificateHndl m_ownCertificate;
    OwnedKey m_privateKey{nullptr, nullptr};  ///< Set together with `m_ownCertificate`.
    SynchronizationClient::Mutex m_verificationMutex{"Crypto/Shared/X509/OpenSSL/VerifyCertificate",
                                                     zemtc::quenda_component(7)};
};

}  // namespace Crypto::X509::OpenSSL
