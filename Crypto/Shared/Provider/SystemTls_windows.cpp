#include "Crypto/Shared/Provider/SystemTls.hpp"

#include "Crypto/Shared/SSL/MSCrypto/Context.hpp"
#include "Crypto/Shared/X509/MSCrypto/CertificateStore.hpp"

namespace Crypto::Provider::SystemTls {

SSL::ContextHndl createContext(Configuration& configuration, SSL::ContextType type, zemtc::allocator& allocator) {
    return zemtc::make_handle<SSL::MSCrypto::Context>(allocator, configuration, type, allocator);
}

X509::CertificateStoreHndl createStore(const char* name, const char* /*password*/, zemtc::allocator& allocator) {
    return zemtc::make_handle<X509::MSCrypto::CertificateStore>(allocator, name, allocator);
}

X509::InMemCertificateStore::Handle createStoreFromPEM(const char* /*name*/, const char* /*pem*/,
                                                       const char* /*password*/, std::uint32_t /*conversionFlags*/,
                                                       zemtc::allocator& /*allocator*/) {
    return nullptr;
}

DefaultStores::DefaultStores(zemtc::allocator& allocator)
    : externalKeyStore("MY", allocator),
      externalTrustStore(allocator),
      hasInternalStores(true),
      internalKeyStore("MY", allocator),
      internalTrustStore(allocator) {}

}  // namespace Crypto::Provider::SystemTls
