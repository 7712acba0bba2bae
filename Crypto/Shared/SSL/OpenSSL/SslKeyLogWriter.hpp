// The log of session secrets with which a network analyser can read a capture.
#pragma once

#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"
#include "Crypto/Shared/SSL/Types.hpp"

namespace Crypto::SSL::OpenSSL {

/// Receives the secrets of all handshakes of one OpenSSL context, from its construction to its destruction, and writes
/// each after a comment line. It must go before that context, whose address may be used again.
///
/// The file is opened for each entry. The names "stdout" and "stderr", also as paths, are the standard streams, and
/// "trace" is the diagnose trace, which otherwise never shows a secret.
class SslKeyLogWriter : zemtc::non_copyable {
public:
    SslKeyLogWriter(const Provider::OpenSSL& api, ContextType type, SSL_CTX* context, const char* fileName,
                    zemtc::allocator& allocator);
    ~SslKeyLogWriter();

    /// A file that can't be opened is a warning.
    void write(const char* line) const;

private:
    const ContextType m_contextType;
    const SSL_CTX* const m_context;
    const zemtc::string m_fileName;
};

}  // namespace Crypto::SSL::OpenSSL
