#pragma once

#include <cstddef>
#include <string>

namespace testserver {

/// With these a server speaks nothing but TLS.
struct TlsSettings {
    std::string identity = {};  ///< PEM text: the private key, its certificate and the rest of the chain.
    /// PEM text. When there is one, a client must show a certificate that these have issued.
    std::string clientAuthorities = {};
    int lowestVersion = 0x0303;  ///< As on the wire: TLS 1.2.
    int highestVersion = 0x0304;

    std::size_t largestRecord = 16384;  ///< In bytes of application data.
    /// TLS 1.3: before each answer the server sends a session ticket, and asks for new keys.
    bool interrupts = false;
};

/// What a handshake has agreed on, and what has come through since.
struct TlsRecord {
    std::string version;        ///< "TLSv1.3"; empty unless the handshake was completed.
    std::string serverName;     ///< As the client has asked for it.
    std::string clientSubject;  ///< "/CN=name".
    std::size_t applicationBytes = 0;
};

}  // namespace testserver
