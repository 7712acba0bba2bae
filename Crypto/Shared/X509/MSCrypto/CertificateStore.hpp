#pragma once

#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"
#include "Crypto/Shared/X509/CertificateStore.hpp"

namespace Crypto::X509::MSCrypto {

/// The user's system store of this name, such as "MY". Trust comes from the stores "ROOT" and "CA". Each operation
/// opens the stores that it needs; one that needs the name throws `ErrorX509StoreNameUnknown` when that is empty.
class CertificateStore final : public X509::CertificateStore {
public:
    CertificateStore(const char* name, zemtc::allocator& allocator)
        : X509::CertificateStore(name, allocator), m_api(Provider::MSCryptoAPI::getInstance()) {}

    /// Returns false when a certificate can't be deleted.
    bool cleanup() override;

    /// Returns the first certificate whose private key is at hand. Once found it stays, whatever the store becomes.
    CertificateHndl getOwnCertificate() override;
    /// Looks in "ROOT" alone.
    CertificateHndl findCertificate(const char* subject) override;

    /// ADDS a certificate for the key in the container of the store's name. The key is made only when there is none.
    /// Throws with the system's text when key or certificate can't be made, and returns false when it can't be added.
    bool createSelfSignedCertificate(const char* subject, std::size_t keyLength) override;
    using X509::CertificateStore::importPKCS12;
    /// Replaces the store's content, and adds the data's authorities to "ROOT" and "CA". `password` is not used: for
    /// data that has one, or is damaged, it returns false and changes nothing.
    bool importPKCS12(const void* data, std::size_t length, std::string_view password) override;

    bool validateCertificate(const CertificateHndl& certificate, const CertificateList& untrusted) override;

    bool getCertificateChain(const CertificateHndl&, CertificateList&) override { throwNotImplemented(); }
    bool getCertificateList(CertificateList&) override { throwNotImplemented(); }
    bool getCertificateAndKeyAsPEM(Buffer&) override { throwNotImplemented(); }
    void exportPKCS12(const char*, const char*, const char*) override { throwNotImplemented(); }
    bool importCert(const void*, std::size_t) override { return false; }
    bool signData(const void*, std::size_t, Buffer&, Provider::HashType, Provider::SignType) override { return false; }
    using X509::CertificateStore::verifySignature;
    bool verifySignature(const void*, std::size_t, const char*, std::size_t, Provider::HashType,
                         Provider::SignType) override {
        return false;
    }

private:
    const char* requireName() const;
    void makeKeyIfMissing(std::size_t keyLength) const;
    bool deleteAll(HCERTSTORE store) const;

    const Provider::MSCryptoAPI& m_api;
    CertificateHndl m_ownCertificate;  ///< Null until one has been found.
};

}  // namespace Crypto::X509::MSCrypto
