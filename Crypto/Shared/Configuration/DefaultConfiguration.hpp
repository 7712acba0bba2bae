#pragma once

#include "BasisClient/Synchronization/ReadWriteLock.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"

namespace Crypto {

/// The configuration of the process. It caches the external and the internal context. Any thread may call anything.
///
/// Locks are taken in this order: the fork mutex before Config; Reconfigure before the lock of either cache. The
/// constructor of a provider must use `getConfigurationHndl` alone: `getInstance` may be what makes the provider.
class DefaultConfiguration : public Configuration {
public:
    using ReadWriteLock = SynchronizationClient::ReadWriteLock;

    /// Has no provider yet.
    explicit DefaultConfiguration(zemtc::allocator& allocator);
    /// Starts with empty caches.
    DefaultConfiguration(const DefaultConfiguration& other, zemtc::allocator& allocator);

    /// Returns the installed configuration, and initialises it on first need. `fips` counts only when it is made now.
    static ConfigurationHndl getInstance(bool fips);
    /// Applies the defaults to the installed configuration, or to a new one, which it then installs.
    static ConfigurationHndl initialize(bool fips);
    /// Returns the installed configuration, or null.
    static ConfigurationHndl getConfigurationHndl();
    /// For a provider that loads: the switch of the installed configuration, and without one `isFipsModeEnvVarSet`.
    static bool isFipsRequested();
    /// Installs a configuration; null leaves none.
    static void setConfigurationHndl(const ConfigurationHndl& configuration);

    static ReadWriteLock& getReconfigureLock();
    static ReadWriteLock& getExternalSSLContextLock();
    static ReadWriteLock& getInternalSSLContextLock();

    ConfigurationHndl copy(zemtc::allocator& allocator) const override;
    ConfigurationHndl copyWithoutLock(zemtc::allocator& allocator) const override { return copy(allocator); }

    /// Contexts that were handed out stay valid.
    void reconfigure() override;
    void cleanup() override;
    virtual void cleanupWithoutLock();
    void cleanupExternalSSLContext() override;
    void cleanupInternalSSLContext() override;

    SSL::ContextHndl getExternalSSLContext() override { return m_external.getOrCreate(*this); }
    SSL::ContextHndl getInternalSSLContext() override { return m_internal.getOrCreate(*this); }
    SSL::ContextHndl getExternalSSLContextHandle() const override;
    /// New for every request.
    SSL::ContextHndl getHttpsSSLContext() override { return newContext(SSL::ContextType::HTTPS); }
    SSL::ContextHndl getSystemPKISSLContext() override { return newContext(SSL::ContextType::SYSTEMPKI); }
    /// Always null.
    SSL::ContextHndl getDatabaseReplicationSSLContext() override;
    /// Only while the external context is being made, under its lock.
    void addSNIContext(const SSL::ContextHndl& context, const ConfigurationHndl& configuration) override;

private:
    struct CachedContext {
        SSL::ContextHndl getOrCreate(Configuration& configuration);

        SSL::ContextType type;
        ReadWriteLock& lock;
        SSL::ContextHndl context;
    };

    /// The context refers to the configuration, so it goes first.
    struct SNIContext {
        ConfigurationHndl configuration;
        SSL::ContextHndl context;
    };

    SSL::ContextHndl newContext(SSL::ContextType type);

    CachedContext m_external{SSL::ContextType::EXTERNAL, getExternalSSLContextLock(), nullptr};
    CachedContext m_internal{SSL::ContextType::INTERNAL, getInternalSSLContextLock(), nullptr};
    zemtc::list<SNIContext> m_sniContexts;  ///< Guarded by the lock of the external context.
};

}  // namespace Crypto
