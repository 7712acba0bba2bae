// The TLS contexts and stores of provider type 0, which is OpenSSL, or on Windows the system's own library.
#pragma once

#include "Crypto/Shared/SSL/Context.hpp"
#include "Crypto/Shared/X509/InMemCertificateStore.hpp"

namespace Crypto::Provider::SystemTls {

/// Returns a context that is not initialised yet.
SSL::ContextHndl createContext(Configuration& configuration, SSL::ContextType type, zemtc::allocator& allocator);

X509::CertificateStoreHndl createStore(const char* name, const char* password, zemtc::allocator& allocator);
/// Returns null where the provider reads no PEM text.
X509::InMemCertificateStore::Handle createStoreFromPEM(const char* name, const char* pem, const char* password,
                                                       std::uint32_t conversionFlags, zemtc::allocator& allocator);

/// The names of the stores that are used when nobody names any.
struct DefaultStores {
    explicit DefaultStores(zemtc::allocator& allocator);

    zemtc::string externalKeyStore;
    zemtc::string externalTrustStore;
    bool hasInternalStores = false;
    zemtc::string internalKeyStore;
    zemtc::string internalTrustStore;
};

}  // namespace Crypto::Provider::SystemTls
