// The base of the logon methods, the order in which they are tried, and their factory. The manager drives them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Authentication/Client/Manager/EvalStatus.hpp"
#include "Authentication/Shared/Manager/CodecParameter.hpp"
#include "Authentication/Shared/Manager/MethodType.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/string.hpp"

namespace Crypto::Provider {
class Provider;
}

namespace Authentication::GSS {
class Oid;
}

namespace Authentication::Client {

/// Which family of methods a logon tries.
enum class AuthenticationPolicy : std::int32_t {
    Automatic = 0,      ///< The manager chooses by the credentials given.
    Password = 1,       ///< LDAP, PBKDF2, SCRAM.
    External = 2,       ///< X.509, Kerberos, SAML, logon ticket, JWT.
    SessionCookie = 3,  ///< The session cookie alone.
    NoCredentials = 4,  ///< X.509, Kerberos.
};

/// The client's side of one method in one logon, used by one thread at a time.
class Method : zemtc::non_copyable {
public:
    class Iter;

    /// The method of this type. Empty when the client has none, and for a password method without a logon name.
    static zemtc::shared_ptr<Method> createInitiator(MethodType type, const void* logonName, std::size_t length,
                                                     zemtc::allocator& allocator);
    /// "" counts as no logon name.
    static zemtc::shared_ptr<Method> createInitiator(MethodType type, const char* logonName,
                                                     zemtc::allocator& allocator);

    virtual ~Method() = default;

    /// Whether a reply of the server is meant for this method.
    virtual bool isApplicableToken(const CodecParameters& parameters) const = 0;
    /// One step: takes the server's reply (no parameters the first time) and shows in `output` the encoded collection
    /// to send, which stays valid until the next step. After false, `getError` says why.
    virtual bool evaluate(const CodecParameters& parameters, Crypto::ReferenceBuffer& output, EvalStatus& status) = 0;
    virtual bool isAuthenticated() const = 0;

    virtual void setKeyStore(const char* /*store*/, std::size_t /*storeLength*/, const char* /*password*/,
                             std::size_t /*passwordLength*/) {}
    /// Takes the password or token; false when the method refuses it.
    virtual bool setPlainVerifier(const void* /*data*/, std::size_t /*length*/) { return true; }
    virtual bool setMechanism(const GSS::Oid& /*mechanism*/) { return false; }
    virtual void getError(zemtc::string& /*text*/) const {}
    /// False keeps the method out of the logon: the verifier is not of its kind.
    virtual bool verifyTicketPrefix() const { return true; }
    virtual bool needsCryptoProvider() const { return false; }

    MethodType getType() const noexcept { return m_type; }
    /// The name on the wire, a static text.
    const char* getName() const noexcept { return m_name; }

    /// The provider that was set, else from now on the default one. May be null.
    Crypto::Provider::Provider* getProvider();
    void setProvider(Crypto::Provider::Provider* provider) noexcept { m_provider = provider; }

    /// The first name stays. False for an empty name and for one that differs from the first.
    bool setLogonName(const void* name, std::size_t length);
    bool setLogonName(const zemtc::string& name) { return setLogonName(name.data(), name.size()); }
    bool setLogonName(const char* name);
    const zemtc::string& getLogonName() const noexcept { return m_logonName; }

    void setCookie(const std::uint8_t* cookie, std::size_t length);
    /// Null without a cookie; valid until the next `setCookie`.
    const char* getSessionCookieStr() const;

protected:
    Method(zemtc::allocator& allocator, MethodType type, const char* name) noexcept
        : m_allocator(allocator), m_type(type), m_name(name), m_logonName(allocator), m_sessionCookie(allocator) {}

    zemtc::allocator& m_allocator;

private:
    const MethodType m_type;
    const char* const m_name;
    zemtc::string m_logonName;
    Crypto::Provider::Provider* m_provider = nullptr;
    zemtc::string m_sessionCookie;
};

/// Walks once through the method types of a policy, in the order in which they are offered to the server.
class Method::Iter {
public:
    Iter(zemtc::allocator& allocator, AuthenticationPolicy policy) noexcept
        : m_policy(policy), m_allocator(allocator) {}

    /// Moves to the next type; false, and no move, when there is none.
    bool getNext();
    MethodType getType() const noexcept { return m_type; }

    /// Whether the GSS library has Kerberos 5. If not, `getNext` passes over Kerberos.
    bool initMethodKerberos();

    /// Whether the database itself checks the password of this method.
    static constexpr bool isInternalPasswordMethodType(MethodType type) noexcept {
        return type == MethodType::Password || type == MethodType::PBKDF2;
    }

private:
    AuthenticationPolicy m_policy;
    zemtc::allocator& m_allocator;
    MethodType m_type = MethodType::None;
};

}  // namespace Authentication::Client
