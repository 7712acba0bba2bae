#pragma once

#include "Authentication/Shared/GSS/Provider.hpp"

namespace Authentication::GSS {

/// The access to the provider of Kerberos, if there is one. Any thread may use it.
///
/// The client only asks whether there is one: no logon method uses the rest of this folder yet.
class Manager : zemtc::non_copyable {
public:
    /// Returns the manager of the system's provider for Kerberos 5. Made on first use, and never destroyed.
    static Manager& getInstance();

    /// The provider may be null.
    explicit Manager(zemtc::smart_ptr<Provider> provider) noexcept : m_provider(std::move(provider)) {}

    const zemtc::smart_ptr<Provider>& getProvider() const noexcept { return m_provider; }
    zemtc::vector<Oid> getProvidedMechanisms(zemtc::allocator& allocator) const;

    /// Returns null, without asking the provider, unless that has one of the mechanisms.
    zemtc::smart_ptr<Credential> createCredential(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime,
                                                  const Provider::Mechanisms& mechanisms, Usage usage,
                                                  Error& error) const;

private:
    const zemtc::smart_ptr<Provider> m_provider;
};

}  // namespace Authentication::GSS
