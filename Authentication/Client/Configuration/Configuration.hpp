#pragma once

#include "Authentication/Shared/Manager/MethodType.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "zemt/set.hpp"

namespace Authentication::Client {

/// Which methods a logon may offer, and which crypto provider they use. Its owner fills it before the logon; from then
/// on it is only read.
class Configuration {
public:
    // Connect properties.
    static constexpr const char* cAuthenticationMethods = "authenticationMethods";
    static constexpr const char* cAuthenticationX509 = "authenticationX509";
    static constexpr const char* cAuthenticationX509Password = "authenticationX509Password";

    /// With the default methods and no provider type.
    explicit Configuration(zemtc::allocator& allocator);

    /// Allows every method.
    void setDefaultAuthenticationMethods();
    /// Allows just the methods named in `list`, separated by commas alone; null or "" stands for the default. An
    /// unknown name raises `zemtc::invalid_argument` and changes nothing. The order of the names has no meaning.
    void setAuthenticationMethods(const char* list);
    void deactivateAuthenticationMethod(MethodType type) { m_activeMethods.erase(type); }
    bool isAuthenticationMethodActive(MethodType type) const { return m_activeMethods.contains(type); }

    void setCryptoProviderType(Crypto::Provider::Type type);
    /// `None` when it is not configured.
    Crypto::Provider::Type getCryptoProviderType() const noexcept { return m_cryptoProviderType; }

private:
    [[noreturn]] static void throwInvalidArgument(const char* name);

    zemtc::set<MethodType> m_activeMethods;
    Crypto::Provider::Type m_cryptoProviderType = Crypto::Provider::Type::None;
};

}  // namespace Authentication::Client
