#include "Authentication/Client/Configuration/Configuration.hpp"

#include <algorithm>
#include <string_view>

#include "Authentication/Shared/Manager/Trace.hpp"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace Authentication::Client {
namespace {

constexpr MethodType defaultAuthenticationMethods[] = {
    MethodType::Password,   MethodType::PBKDF2, MethodType::LDAP,     MethodType::SAML,          MethodType::JWT,
    MethodType::OrvikLogon, MethodType::X509,   MethodType::Kerberos, MethodType::SessionCookie,
};

}  // namespace

Configuration::Configuration(zemtc::allocator& allocator) : m_activeMethods(allocator) {
    setDefaultAuthenticationMethods();
}

void Configuration::setDefaultAuthenticationMethods() {
    zemtc::set<MethodType> methods(m_activeMethods.get_allocator());
    for (const MethodType type : defaultAuthenticationMethods) {
        methods.insert_unique(type);
    }
    m_activeMethods.swap(methods);
}

void Configuration::setAuthenticationMethods(const char* list) {
    const std::string_view names = list != nullptr ? list : "";
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Set authentication methods: " << names;
    if (names.empty()) {
        setDefaultAuthenticationMethods();
        return;
    }

    zemtc::allocator& allocator = m_activeMethods.get_allocator();
    zemtc::set<MethodType> methods(allocator);
    for (std::size_t start = 0; start <= names.size();) {
        const std::size_t end = std::min(names.find(',', start), names.size());
        const zemtc::string name(names.substr(start, end - start), allocator);
        const MethodType type = MethodType_fromstring(name.c_str());
        if (type == MethodType::None) {
            throwInvalidArgument(name.c_str());
        }
        methods.insert_unique(type);
        start = end + 1;
    }
    m_activeMethods.swap(methods);
}

void Configuration::setCryptoProviderType(Crypto::Provider::Type type) {
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Set crypto provider type: " << Type_tostring(type);
    m_cryptoProviderType = type;
}

void Configuration::throwInvalidArgument(const char* name) {
    zemtc::raise<zemtc::invalid_argument>(
        "Unknown authentication method: $method$ => supported values: "
        "password,pbkdf2,ldap,saml,jwt,orviklogon,x509,kerberos,sessioncookie "
        "(spaces are not allowed) e.g. password,saml,jwt",
        zemtc::msgarg_text("method", name));
}

}  // namespace Authentication::Client
