#pragma once

#include <cstdint>

#include "Crypto/Shared/Provider/Provider.hpp"
#include "Crypto/Shared/X509/CertificateStore.hpp"

namespace Authentication::Client {

/// Loads and checks the key store of a logon by certificate, and makes of it what a user switch sends. One thread uses
/// it. After a result that is false or empty, `getErrorText` says why.
class MethodX509ConnectHelper : zemtc::non_copyable {
public:
    explicit MethodX509ConnectHelper(zemtc::allocator& allocator) noexcept
        : m_allocator(allocator), m_errorText(allocator) {}

    /// Whether `setKeyStore` takes this for the store's own text. Any other is the name of a store, which it opens.
    static bool isPEM(const char* keyStore) noexcept;

    /// Returns the provider that was set, else from now on the default one. May be null.
    Crypto::Provider::Provider* getProvider();
    /// Throws `zemtc::runtime_error` once a store is loaded.
    void setProvider(Crypto::Provider::Provider* provider);

    /// Loads a store that has a private key and, after it, a certificate that is valid now. The password may be null.
    /// After a failure the former store stays. Throws only for a lack of memory.
    bool setKeyStore(const char* keyStore, const char* password);
    const Crypto::X509::CertificateStoreHndl& getCertificateStore() const noexcept { return m_store; }

    /// Returns the own certificate and those of its chain that are not self-signed.
    zemtc::string getCertificatePEM();
    /// Returns a JSON web token that the private key has signed, good for five minutes. An audience of 0 is left out.
    /// Throws what the provider throws while it reads the key.
    zemtc::string getProof(const char* issuer, std::int64_t subject, std::int32_t audience);

    /// The text of the latest failure; a later success doesn't clear it.
    const char* getErrorText() const noexcept { return m_errorText.c_str(); }

private:
    bool load(const char* keyStore, const char* password);
    bool open(Crypto::X509::CertificateStore& store);
    bool requireStore();
    /// Keeps the text. Always false.
    bool fail(const char* text);

    zemtc::allocator& m_allocator;
    zemtc::string m_errorText;
    Crypto::Provider::Provider* m_provider = nullptr;
    Crypto::X509::CertificateStoreHndl m_store;
};

}  // namespace Authentication::Client
