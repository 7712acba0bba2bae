#include "Authentication/Client/Manager/Method.hpp"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "Authentication/Client/Manager/MethodExternalBase.hpp"
#include "Authentication/Client/Manager/MethodLDAP.hpp"
#include "Authentication/Client/Manager/MethodSCRAMPBKDF2SHA256.hpp"
#include "Authentication/Client/Manager/MethodSCRAMSHA256.hpp"
#include "Authentication/Client/Manager/MethodSessionCookie.hpp"
#include "Authentication/Client/Manager/MethodX509.hpp"
#include "Authentication/Shared/GSS/Manager.hpp"
#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"

namespace Authentication::Client {
namespace {

template <class Initiator>
zemtc::shared_ptr<Method> create(zemtc::allocator& allocator) {
    return zemtc::make_shared<Method, Initiator>(allocator, allocator);
}

template <class Initiator>
zemtc::shared_ptr<Method> createPasswordMethod(const void* logonName, std::size_t length, zemtc::allocator& allocator) {
    if (logonName == nullptr) {
        return nullptr;
    }
    return zemtc::make_shared<Method, Initiator>(allocator, logonName, length, allocator);
}

std::span<const MethodType> sequenceOf(AuthenticationPolicy policy) {
    using enum MethodType;
    static constexpr MethodType PASSWORD_METHODS[] = {LDAP, PBKDF2, Password};
    static constexpr MethodType EXTERNAL_METHODS[] = {X509, Kerberos, SAML, OrvikLogon, JWT};
    static constexpr MethodType SESSION_COOKIE_METHODS[] = {SessionCookie};
    static constexpr MethodType NO_CREDENTIALS_METHODS[] = {X509, Kerberos};

    switch (policy) {
    case AuthenticationPolicy::External: return EXTERNAL_METHODS;
    case AuthenticationPolicy::SessionCookie: return SESSION_COOKIE_METHODS;
    case AuthenticationPolicy::NoCredentials: return NO_CREDENTIALS_METHODS;
    default: return PASSWORD_METHODS;
    }
}

}  // namespace

zemtc::shared_ptr<Method> Method::createInitiator(MethodType type, const void* logonName, std::size_t length,
                                                  zemtc::allocator& allocator) {
    switch (type) {
    case MethodType::Password: return createPasswordMethod<MethodSCRAMSHA256::Initiator>(logonName, length, allocator);
    case MethodType::PBKDF2:
        return createPasswordMethod<MethodSCRAMPBKDF2SHA256::Initiator>(logonName, length, allocator);
    case MethodType::LDAP: return createPasswordMethod<MethodLDAP::Initiator>(logonName, length, allocator);
    case MethodType::SessionCookie: return create<MethodSessionCookie::Initiator>(allocator);
    case MethodType::X509: return create<MethodX509>(allocator);
    case MethodType::SAML: return create<MethodSAML>(allocator);
    case MethodType::OrvikLogon: return create<MethodOrvikLogon::Initiator>(allocator);
    case MethodType::JWT: return create<MethodJWT>(allocator);
    default: return nullptr;
    }
}

zemtc::shared_ptr<Method> Method::createInitiator(MethodType type, const char* logonName, zemtc::allocator& allocator) {
    const std::size_t length = std::strlen(logonName);
    return createInitiator(type, length != 0 ? logonName : nullptr, length, allocator);
}

Crypto::Provider::Provider* Method::getProvider() {
    if (m_provider == nullptr) {
        m_provider = Crypto::Provider::Provider::getInstance();
    }
    return m_provider;
}

bool Method::setLogonName(const void* name, std::size_t length) {
    if (name == nullptr || length == 0) {
        return false;
    }
    const std::string_view text(static_cast<const char*>(name), length);
    if (m_logonName.empty()) {
        m_logonName.assign(text);
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "set logon name=" << m_logonName;
        return true;
    }
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug)
        << "comparing logon name=" << text << " with existing logon name=" << m_logonName;
    return text == m_logonName.view();
}

bool Method::setLogonName(const char* name) {
    return setLogonName(name, std::strlen(name));
}

void Method::setCookie(const std::uint8_t* cookie, std::size_t length) {
    m_sessionCookie.assign(reinterpret_cast<const char*>(cookie), length);
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Set session cookie: [SESSION COOKIE]";
}

const char* Method::getSessionCookieStr() const {
    if (m_sessionCookie.empty()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Get session cookie: No session cookie";
        return nullptr;
    }
    DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug) << "Get session cookie: [SESSION COOKIE]";
    return m_sessionCookie.c_str();
}

bool Method::Iter::getNext() {
    const std::span<const MethodType> sequence = sequenceOf(m_policy);
    auto next = m_type == MethodType::None ? sequence.begin() : std::ranges::find(sequence, m_type) + 1;
    if (next != sequence.end() && *next == MethodType::Kerberos && !initMethodKerberos()) {
        ++next;
    }
    if (next == sequence.end()) {
        return false;
    }
    m_type = *next;
    return true;
}

bool Method::Iter::initMethodKerberos() {
    const zemtc::vector<GSS::Oid> mechanisms = GSS::Manager::getInstance().getProvidedMechanisms(m_allocator);
    if (mechanisms.empty()) {
        return false;
    }
    if (!GSS::Oid(GSS::KERBEROS_5, m_allocator).containedIn(mechanisms)) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error)
            << "Kerberos initialization failed - Kerberos 5 not provided by the lib";
        return false;
    }
    return true;
}

}  // namespace Authentication::Client
