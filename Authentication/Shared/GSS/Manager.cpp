#include "Authentication/Shared/GSS/Manager.hpp"

#include <algorithm>

#include "zemt/impl/never_destroyed.hpp"

namespace Authentication::GSS {
namespace {

zemtc::smart_ptr<Provider> createKerberosProvider() {
    Error error(getAllocator());  // the factory traces it
    const zemtc::smart_ptr<Provider> provider = Provider::createProvider(Oid(KERBEROS_5, getAllocator()), error);
    return error.hasError() ? nullptr : provider;
}

}  // namespace

Manager& Manager::getInstance() {
    static zemtc::impl::never_destroyed<Manager> instance(createKerberosProvider());
    return instance.value;
}

zemtc::vector<Oid> Manager::getProvidedMechanisms(zemtc::allocator& allocator) const {
    zemtc::vector<Oid> mechanisms(allocator);
    if (m_provider) {
        for (const Oid& mechanism : m_provider->getAssignedMechs()) {
            mechanisms.push_back(Oid(mechanism.getBytes(), allocator));
        }
    }
    return mechanisms;
}

zemtc::smart_ptr<Credential> Manager::createCredential(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime,
                                                       const Provider::Mechanisms& mechanisms, Usage usage,
                                                       Error& error) const {
    const auto isProvided = [this](const Oid& mechanism) {
        return mechanism.containedIn(m_provider->getAssignedMechs());
    };
    if (!m_provider || std::none_of(mechanisms.begin(), mechanisms.end(), isProvided)) {
        return nullptr;
    }
    return m_provider->createCredential(name, lifetime, mechanisms, usage, error);
}

}  // namespace Authentication::GSS
