#pragma once

#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"
#include "Crypto/Shared/X509/Certificate.hpp"

namespace Crypto::X509::OpenSSL {

using OwnedCertificate = Provider::Owned<::X509>;

class Certificate final : public X509::Certificate {
public:
    Certificate(OwnedCertificate certificate, const Provider::OpenSSL& api, zemtc::allocator& allocator)
        : X509::Certificate(allocator), m_certificate(std::move(certificate)), m_api(api) {}

    /// Returns null for null.
    static CertificateHndl create(OwnedCertificate certificate, const Provider::OpenSSL& api,
                                  zemtc::allocator& allocator);
    /// Return the first certificate of the data. Without one they trace the reason and return null.
    static CertificateHndl createCertficateFromDER(const void* data, std::size_t length, const Provider::OpenSSL& api,
                                                   zemtc::allocator& allocator);
    static CertificateHndl createCertficateFromPEM(const void* text, std::size_t length, const Provider::OpenSSL& api,
                                                   zemtc::allocator& allocator);

    Provider::Type getType() const override { return Provider::Type::OpenSSL; }
    PrincipalHndl getSubject() const override;
    PrincipalHndl getIssuer() const override;
    zemtc::shared_ptr<X509::PublicKey> getPublicKey() const override;
    void getDNSNames(zemtc::vector<zemtc::string>& names) const override;
    bool isSelfSigned() const override { return m_api.isCertificateSignedBy(m_certificate.get(), m_certificate.get()); }

    void getValidity(zemtc::string& text) const override;
    std::uint64_t getValidFrom() const override;
    std::uint64_t getValidTo() const override;
    bool isValidNow() const override;

    void getSerialNumber(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    int getVersion() const override { throwNotImplemented(); }
    void getSignatureAlgorithm(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    void getBasicConstraints(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    void getAlgorithm(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    int getKeyLength() const override { throwNotImplemented(); }
    void getKeyUsage(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    void getFingerprint(zemtc::string& /*text*/) const override { throwNotImplemented(); }

    void getASN1Encoded(Buffer& der) const override;
    void getB64Encoded(zemtc::string& text) const override;
    void getPEMEncoded(zemtc::string& text) const override;

    void* getHandle() const override { return m_certificate.get(); }
    void* yieldOwnerShip() override { return m_certificate.release(); }

private:
    PrincipalHndl principalOf(X509_NAME* name, const char* failure) const;
    bool isValidByOwnClock() const;

    OwnedCertificate m_certificate;  ///< May be null.
    const Provider::OpenSSL& m_api;
};

/// Returns OpenSSL's object of a certificate of this provider.
inline ::X509* handleOf(const CertificateHndl& certificate) {
    return static_cast<::X509*>(certificate->getHandle());
}

}  // namespace Crypto::X509::OpenSSL
