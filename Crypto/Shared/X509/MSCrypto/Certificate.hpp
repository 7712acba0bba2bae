#pragma once

#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"
#include "Crypto/Shared/X509/Certificate.hpp"

namespace Crypto::X509::MSCrypto {

/// A certificate of Windows. It tells its two names and its key, and little else.
class Certificate final : public X509::Certificate {
public:
    Certificate(Provider::MSCrypto::OwnedCertificate context, zemtc::allocator& allocator)
        : X509::Certificate(allocator), m_context(std::move(context)) {}

    /// Returns null for an empty owner.
    static CertificateHndl create(Provider::MSCrypto::OwnedCertificate context, zemtc::allocator& allocator);

    Provider::Type getType() const override { return Provider::Type::OpenSSL; }
    PrincipalHndl getSubject() const override { return principalOf(&CERT_INFO::Subject); }
    PrincipalHndl getIssuer() const override { return principalOf(&CERT_INFO::Issuer); }
    zemtc::shared_ptr<X509::PublicKey> getPublicKey() const override;

    bool isSelfSigned() const override { throwNotImplemented(); }
    void getValidity(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    std::uint64_t getValidFrom() const override { throwNotImplemented(); }
    std::uint64_t getValidTo() const override { throwNotImplemented(); }
    bool isValidNow() const override { throwNotImplemented(); }
    void getSerialNumber(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    int getVersion() const override { throwNotImplemented(); }
    void getSignatureAlgorithm(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    void getBasicConstraints(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    void getAlgorithm(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    int getKeyLength() const override { throwNotImplemented(); }
    void getKeyUsage(zemtc::string& /*text*/) const override { throwNotImplemented(); }
    void getFingerprint(zemtc::string& /*text*/) const override { throwNotImplemented(); }

    // These have nothing to tell: the list stays as it is, and the others are emptied.
    void getDNSNames(zemtc::vector<zemtc::string>& /*names*/) const override {}
    void getASN1Encoded(Buffer& der) const override { der.clear(); }
    void getB64Encoded(zemtc::string& text) const override { text.clear(); }
    void getPEMEncoded(zemtc::string& text) const override { text.clear(); }

    void* getHandle() const override { return const_cast<CERT_CONTEXT*>(m_context.get()); }
    void* yieldOwnerShip() override { return const_cast<CERT_CONTEXT*>(m_context.release()); }

private:
    PrincipalHndl principalOf(CERT_NAME_BLOB CERT_INFO::*name) const;

    Provider::MSCrypto::OwnedCertificate m_context;  ///< May be empty.
};

/// Returns Windows' object of a certificate of this provider; null when there is none.
inline PCCERT_CONTEXT handleOf(const CertificateHndl& certificate) {
    return certificate ? static_cast<PCCERT_CONTEXT>(certificate->getHandle()) : nullptr;
}

}  // namespace Crypto::X509::MSCrypto
