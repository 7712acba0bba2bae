#include "Authentication/Shared/Manager/MethodType.hpp"

#include <algorithm>

#include "BasisClient/StringUtil.hpp"

namespace Authentication {
namespace {

struct MethodNames {
    MethodType type;
    const char* configured;
    const char* onTheWire;  ///< Null where there is no method.
};

// clang-format off
constexpr MethodNames METHOD_NAMES[] = {
    {MethodType::None,          "<none>",        nullptr},
    {MethodType::Password,      "password",      Client::METHOD_NAME_SCRAMSHA256},
    {MethodType::Kerberos,      "kerberos",      Client::METHOD_NAME_GSS},
    {MethodType::SAML,          "saml",          Client::METHOD_NAME_SAML},
    {MethodType::OrvikLogon,    "orviklogon",    Client::METHOD_NAME_ORVIKLOGON},
    {MethodType::SessionCookie, "sessioncookie", Client::METHOD_NAME_SESSIONCOOKIE},
    {MethodType::X509,          "x509",          Client::METHOD_NAME_X509},
    {MethodType::X509Connect,   "x509connect",   nullptr},
    {MethodType::JWT,           "jwt",           Client::METHOD_NAME_JWT},
    {MethodType::LDAP,          "ldap",          Client::METHOD_NAME_LDAP},
    {MethodType::PBKDF2,        "pbkdf2",        Client::METHOD_NAME_SCRAMPBKDF2SHA256},
};
// clang-format on

}  // namespace

const char* MethodType_tostring(MethodType type) noexcept {
    for (const MethodNames& row : METHOD_NAMES) {
        if (row.type == type) {
            return row.configured;
        }
    }
    return "<unknown>";
}

MethodType MethodType_fromstring(const char* name) noexcept {
    for (const MethodNames& row : METHOD_NAMES) {
        if (name != nullptr && BasisClient::strcasecmp(name, row.configured) == 0) {
            return row.type;
        }
    }
    return MethodType::None;
}

bool Client::isMethodName(std::string_view bytes) noexcept {
    return std::ranges::any_of(
        METHOD_NAMES, [bytes](const MethodNames& row) { return row.onTheWire != nullptr && bytes == row.onTheWire; });
}

}  // namespace Authentication
