#pragma once

#include "Crypto/Shared/SSL/Engine.hpp"
#include "Crypto/Shared/X509/CertificateStore.hpp"
#include "zemt/list.hpp"

namespace Crypto::SSL {

using HostNames = zemtc::list<zemtc::string>;

/// The contexts of a server by the names that clients ask for (SNI). Only the Ferrocrypt provider has such a table.
class VHosts : public zemtc::allocated_refcounted {
public:
    using allocated_refcounted::allocated_refcounted;

    virtual void addContext(const ContextHndl& context, const HostNames& hostNames) = 0;
    /// Names the context for all other clients, and binds the table to it.
    virtual void setDefaultContext(const ContextHndl& context) = 0;
};

/// What all TLS connections of one kind share: versions, ciphers, own and trusted certificates. It is initialised once;
/// afterwards any thread may ask it for engines, which keep it alive.
class Context : public zemtc::allocated_refcounted {
public:
    /// Builds the provider's context from the configuration. Throws on any failure.
    virtual void initialize() = 0;
    virtual EngineHndl createEngine(Engine::Type type, zemtc::allocator& allocator) = 0;
    virtual Provider::Type getProviderType() const = 0;
    /// May be null.
    virtual X509::CertificateStoreHndl getKeyStore() const = 0;
    /// Returns the provider's own object; null before `initialize`.
    virtual void* getHandle() const = 0;
    virtual void addVHosts(const zemtc::smartptr_handle<VHosts>& virtualHosts) { m_virtualHosts = virtualHosts; }

    Configuration& getConfiguration() const noexcept { return m_configuration; }
    ContextType getContextType() const noexcept { return m_contextType; }
    /// Whether the configuration wants the peers of this kind of context verified.
    bool isVerificationRequired() const noexcept;

    /// The server names for which this context answers; empty unless it is one of a table of virtual hosts.
    const HostNames& getHostNames() const noexcept { return m_hostNames; }
    void setHostNames(const HostNames& hostNames) { m_hostNames = hostNames; }

protected:
    /// `configuration` is not owned, since the default one caches its contexts. It must outlive this context.
    Context(Configuration& configuration, ContextType type, zemtc::allocator& allocator)
        : allocated_refcounted(allocator),
          m_configuration(configuration),
          m_contextType(type),
          m_hostNames(allocator) {}

private:
    Configuration& m_configuration;
    const ContextType m_contextType;
    zemtc::smartptr_handle<VHosts> m_virtualHosts;
    HostNames m_hostNames;
};

}  // namespace Crypto::SSL
