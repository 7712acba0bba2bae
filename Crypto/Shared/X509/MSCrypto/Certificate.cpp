#include "Crypto/Shared/X509/MSCrypto/Certificate.hpp"

#include "Crypto/Shared/X509/MSCrypto/Principal.hpp"
#include "Crypto/Shared/X509/MSCrypto/PublicKey.hpp"

namespace Crypto::X509::MSCrypto {

CertificateHndl Certificate::create(Provider::MSCrypto::OwnedCertificate context, zemtc::allocator& allocator) {
    if (!context) {
        return nullptr;
    }
    return zemtc::make_handle<Certificate>(allocator, std::move(context), allocator);
}

PrincipalHndl Certificate::principalOf(CERT_NAME_BLOB CERT_INFO::*name) const {
    if (!m_context) {
        return nullptr;
    }
    return zemtc::make_handle<Principal>(get_allocator(), m_context->pCertInfo->*name, get_allocator());
}

zemtc::shared_ptr<X509::PublicKey> Certificate::getPublicKey() const {
    return zemtc::make_shared<X509::PublicKey, PublicKey>(get_allocator(), m_context.get());
}

}  // namespace Crypto::X509::MSCrypto
