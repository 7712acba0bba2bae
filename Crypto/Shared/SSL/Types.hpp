// The vocabulary of the TLS layer, whatever the provider.
#pragma once

#include <cstdint>

#include "zemt/iosfwd.hpp"
#include "zemt/string.hpp"

namespace Crypto::SSL {

/// Which of a configuration's contexts a connection uses.
enum class ContextType : std::int32_t {
    EXTERNAL = 0,
    INTERNAL = 1,
    SYSTEMPKI = 2,
    DATABASE_REPLICATION = 3,
    HTTPS = 4
};

enum class ProtocolVersion : std::int32_t {
    None = -1,  ///< Nothing has been negotiated.
    TLS10 = 0,
    TLS11 = 1,
    TLS12 = 2,
    TLS13 = 3,
    Max = 4,  ///< The highest that the provider has.
};

/// What a certificate for another host leads to.
enum class HostnameValidationOption : std::int32_t { Skip = 0, TraceWarning = 1, TraceError = 2, ThrowError = 3 };

/// These return static texts, and "INVALID" for a value that has none.
const char* convertContextTypeToString(ContextType type) noexcept;
const char* protocolversion_tostring(ProtocolVersion version) noexcept;
const char* hostnameValidationOption_tostring(HostnameValidationOption option) noexcept;
/// Returns "TLS 1.2" and the like, else "unknown".
const char* protocolversion_toDisplayString(ProtocolVersion version) noexcept;

zemtc::ostream& operator<<(zemtc::ostream& stream, ContextType type);
zemtc::ostream& operator<<(zemtc::ostream& stream, ProtocolVersion version);
zemtc::ostream& operator<<(zemtc::ostream& stream, HostnameValidationOption option);

/// The head of a record, as it is on the wire.
struct Header {
    std::uint8_t contentType = 0;  ///< 20 change cipher spec, 21 alert, 22 handshake, 23 application data.
    std::uint8_t versionMajor = 0;
    std::uint8_t versionMinor = 0;
    std::uint8_t lengthHigh = 0;
    std::uint8_t lengthLow = 0;

    /// The bytes of the record that follow the header.
    std::uint16_t getLength() const noexcept { return static_cast<std::uint16_t>(lengthHigh << 8 | lengthLow); }

    bool isAcceptable() const noexcept {
        return contentType >= 20 && contentType <= 23 &&
               (versionMajor == 3 || (versionMajor == 2 && versionMinor == 0)) && getLength() != 0;
    }
};
static_assert(sizeof(Header) == 5);

/// Writes ten hexadecimal digits, and leaves the stream's format as it is.
zemtc::ostream& operator<<(zemtc::ostream& stream, const Header& header);

/// What a handshake has agreed on.
struct EncryptionInfo {
    explicit EncryptionInfo(zemtc::allocator& allocator) noexcept
        : cipherSuite(allocator), keyExchangeAlgorithm(allocator), signatureAlgorithm(allocator) {}
    EncryptionInfo(const EncryptionInfo& other, zemtc::allocator& allocator) : EncryptionInfo(allocator) {
        *this = other;
    }

    void reset();

    ProtocolVersion protocolVersion = ProtocolVersion::None;
    zemtc::string cipherSuite;
    zemtc::string keyExchangeAlgorithm;
    zemtc::string signatureAlgorithm;
    /// On a client: it has a certificate, whether or not the server asked for it.
    bool mutualAuthentication = false;
};

}  // namespace Crypto::SSL
