#include "Crypto/Shared/SSL/Types.hpp"

#include "BasisClient/StringUtil.hpp"
#include "zemt/ostream.hpp"

namespace Crypto::SSL {
namespace {

// Indexed by value.
constexpr const char* CONTEXT_TYPES[] = {"EXTERNAL", "INTERNAL", "SYSTEMPKI", "DATABASE_REPLICATION", "HTTPS"};
constexpr const char* VERSIONS[] = {"tls10", "tls11", "tls12", "tls13", "max"};
constexpr const char* DISPLAYED_VERSIONS[] = {"TLS 1.0", "TLS 1.1", "TLS 1.2", "TLS 1.3"};
constexpr const char* VALIDATION_OPTIONS[] = {"skip", "trace_warning", "trace_error", "throw_error"};

template <class Enumeration, std::size_t Count>
const char* nameOf(Enumeration value, const char* const (&names)[Count], const char* other = "INVALID") noexcept {
    const auto index = static_cast<std::size_t>(value);
    return index < Count ? names[index] : other;
}

}  // namespace

const char* convertContextTypeToString(ContextType type) noexcept {
    return nameOf(type, CONTEXT_TYPES);
}

const char* protocolversion_tostring(ProtocolVersion version) noexcept {
    return nameOf(version, VERSIONS);
}

const char* hostnameValidationOption_tostring(HostnameValidationOption option) noexcept {
    return nameOf(option, VALIDATION_OPTIONS);
}

const char* protocolversion_toDisplayString(ProtocolVersion version) noexcept {
    return nameOf(version, DISPLAYED_VERSIONS, "unknown");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, ContextType type) {
    return stream << convertContextTypeToString(type);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, ProtocolVersion version) {
    return stream << protocolversion_tostring(version);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, HostnameValidationOption option) {
    return stream << hostnameValidationOption_tostring(option);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Header& header) {
    char digits[2 * sizeof(Header) + 1];
    BasisClient::snprintf(digits, sizeof digits, "%02x%02x%02x%04x", header.contentType, header.versionMajor,
                          header.versionMinor, header.getLength());
    return stream.write(digits, 2 * sizeof(Header));
}

void EncryptionInfo::reset() {
    protocolVersion = ProtocolVersion::None;
    cipherSuite.clear();
    keyExchangeAlgorithm.clear();
    signatureAlgorithm.clear();
    mutualAuthentication = false;
}

}  // namespace Crypto::SSL
