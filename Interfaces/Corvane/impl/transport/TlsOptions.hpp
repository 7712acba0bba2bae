#pragma once

#include <optional>

#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"

namespace Corvane {

/// What a URI says about encryption. A connection that asks for it is encrypted and checked as it asks, or it fails:
/// all that can be wrong with the options themselves is found here, before there is a socket.
///
/// The texts point into the URI, and are null when they are absent.
struct TlsOptions {
    /// Returns nothing for a connection in clear. Throws `ErrorSSLConfiguration` for a switch that is no boolean word
    /// and for an empty range of versions, `ERR_CORVANE_UNKNOWN_SSL_PROTOCOL_VERSION`, and
    /// `ErrorOrvikCryptoLibNotAvailable` for a provider that has no TLS.
    static std::optional<TlsOptions> read(const ConnectionURI& uri);

    /// Returns the version of a text such as "TLSv1.2" or "max". `option` is for the error.
    static Crypto::SSL::ProtocolVersion parseSslProtocolVersion(const char* text, const char* option);

    /// Returns a new configuration for a connection to `host`.
    Crypto::ConfigurationHndl createConfiguration(const char* host, zemtc::allocator& allocator) const;

    Crypto::SSL::ContextType contextType = Crypto::SSL::ContextType::EXTERNAL;
    Crypto::Provider::Type providerType = Crypto::Provider::Type::None;  ///< `None` for the automatic choice.
    const char* providerName = nullptr;
    const char* keyStore = nullptr;
    const char* keyStorePassword = nullptr;
    const char* trustStore = nullptr;
    bool usesDefaultTrustStore = true;
    bool createsSelfSignedCertificate = false;
    bool validatesCertificate = true;
    const char* hostNameInCertificate = nullptr;
    const char* sniName = nullptr;  ///< "*" sends none.
    Crypto::SSL::ProtocolVersion minimumVersion = Crypto::SSL::ProtocolVersion::TLS12;
    Crypto::SSL::ProtocolVersion maximumVersion = Crypto::SSL::ProtocolVersion::Max;
    const char* keyLogFile = nullptr;  ///< Its first "%p" stands for the process id.
};

}  // namespace Corvane
