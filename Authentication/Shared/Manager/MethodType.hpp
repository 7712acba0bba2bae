// The logon methods by number, by their name in the configuration and by their name on the wire.
#pragma once

#include <cstdint>
#include <string_view>

namespace Authentication {

enum class MethodType : std::int32_t {
    None = 0,
    Password = 1,  ///< SCRAM-SHA-256.
    Kerberos = 2,
    SAML = 3,
    OrvikLogon = 4,
    SessionCookie = 5,
    X509 = 6,
    X509Connect = 7,  ///< Has a name, but no method.
    JWT = 8,
    LDAP = 9,
    PBKDF2 = 10,  ///< SCRAM-PBKDF2-SHA-256.
};

/// The name in the configuration, a static text; "<unknown>" for a value that has none.
const char* MethodType_tostring(MethodType type) noexcept;

/// Without regard to case, and without trimming. An unknown name gives `None`.
MethodType MethodType_fromstring(const char* name) noexcept;

namespace Client {

inline constexpr const char* METHOD_NAME_SCRAMSHA256 = "SCRAMSHA256";
inline constexpr const char* METHOD_NAME_GSS = "GSS";
inline constexpr const char* METHOD_NAME_SAML = "SAML";
inline constexpr const char* METHOD_NAME_ORVIKLOGON = "OrvikLogon";
inline constexpr const char* METHOD_NAME_SESSIONCOOKIE = "SessionCookie";
inline constexpr const char* METHOD_NAME_X509 = "X509";
inline constexpr const char* METHOD_NAME_JWT = "JWT";
inline constexpr const char* METHOD_NAME_LDAP = "LDAP";
inline constexpr const char* METHOD_NAME_SCRAMPBKDF2SHA256 = "SCRAMPBKDF2SHA256";

/// Whether `bytes` are exactly one of the names above.
bool isMethodName(std::string_view bytes) noexcept;

}  // namespace Client
}  // namespace Authentication
