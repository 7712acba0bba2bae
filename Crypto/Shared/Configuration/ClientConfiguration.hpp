#pragma once

#include "BasisClient/Synchronization/Mutex.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"

namespace Crypto {

/// The configuration of one connection. It requires verification, and makes a new context for every request, so that a
/// renewed store counts at once. It has no internal, system-PKI or cached context: those throw `zemtc::runtime_error`.
class ClientConfiguration final : public Configuration {
public:
    explicit ClientConfiguration(zemtc::allocator& allocator);
    /// Throws `zemtc::runtime_error` for a provider without TLS.
    ClientConfiguration(Provider::Type type, zemtc::allocator& allocator);
    ClientConfiguration(const ClientConfiguration& other, zemtc::allocator& allocator)
        : Configuration(other, allocator) {}

    /// Takes the key store's password and the switch for self-signed certificates from the default configuration.
    void initialize();
    /// Sets the provider and its default stores.
    void useProvider(Provider::Type type);

    ConfigurationHndl copy(zemtc::allocator& allocator) const override;

    void reconfigure() override;
    void cleanup() override {}
    void cleanupExternalSSLContext() override {}
    void cleanupInternalSSLContext() override {}

    SSL::ContextHndl getExternalSSLContext() override { return newContext(SSL::ContextType::EXTERNAL); }
    SSL::ContextHndl getDatabaseReplicationSSLContext() override {
        return newContext(SSL::ContextType::DATABASE_REPLICATION);
    }
    SSL::ContextHndl getHttpsSSLContext() override { return newContext(SSL::ContextType::HTTPS); }
    SSL::ContextHndl getSystemPKISSLContext() override { refuse(); }
    SSL::ContextHndl getInternalSSLContext() override { refuse(); }
    SSL::ContextHndl getExternalSSLContextHandle() const override { refuse(); }

private:
    SSL::ContextHndl newContext(SSL::ContextType type);
    [[noreturn]] static void refuse();

    SynchronizationClient::Mutex m_contextMutex{"Crypto/Shared/SSL/CreateClientContext", zemtc::quenda_component(7)};
};

}  // namespace Crypto
