#pragma once

#include "Crypto/Shared/SSL/Context.hpp"

namespace Crypto::Provider {
class MSCryptoAPI;
}

namespace Crypto::SSL::MSCrypto {

/// TLS over Schannel. The key store is a system store; whom to trust is Windows' matter, and no setting of ours.
class Context final : public SSL::Context {
public:
    Context(Configuration& configuration, ContextType type, zemtc::allocator& allocator);

    /// Gives a key store that has no certificate with a key one for "CN=MSCryptoCert", which stays there.
    void initialize() override;
    /// Returns null for an unknown type. Throws `ErrorSSLCreateEngine` when Schannel gives no credentials.
    EngineHndl createEngine(SSL::Engine::Type type, zemtc::allocator& allocator) override;
    Provider::Type getProviderType() const override { return Provider::Type::OpenSSL; }
    X509::CertificateStoreHndl getKeyStore() const override { return m_keyStore; }
    void* getHandle() const override { return nullptr; }

private:
    const X509::CertificateStoreHndl m_keyStore;
    const Provider::MSCryptoAPI& m_api;
};

}  // namespace Crypto::SSL::MSCrypto
