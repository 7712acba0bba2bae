#pragma once

#include <functional>
#include <memory>

#include "testserver/stream.hpp"
#include "testserver/tls_settings.hpp"

struct ssl_ctx_st;
struct ssl_st;

namespace testserver {

using TlsContext = std::shared_ptr<ssl_ctx_st>;

/// Makes what all connections of a server share. Call it before a client in the same process loads its own OpenSSL,
/// which rebuilds a table that this reads without a lock. Throws when the settings' texts can't be used.
TlsContext newTlsContext(const TlsSettings& settings);

/// The server's side of TLS over another stream, on libssl. The first `receive` shakes hands. A failure of the protocol
/// sends its alert and reads as `Closed`.
class TlsStream final : public Stream {
public:
    /// `note` gets the record whenever it changes.
    TlsStream(std::unique_ptr<Stream> lower, const TlsSettings& settings, const TlsContext& context,
              std::function<void(const TlsRecord&)> note);

    Transfer receive(std::span<char> buffer, std::size_t& received) override;
    Transfer send(ByteView bytes) override;
    Transfer takeLeave() override;

private:
    /// Hands libssl the client's next record.
    Transfer feed();
    /// Sends what libssl has written.
    Transfer flush();
    void noteProgress(std::size_t applicationBytes);

    std::unique_ptr<Stream> m_lower;
    const TlsSettings& m_settings;
    std::function<void(const TlsRecord&)> m_note;
    std::unique_ptr<ssl_st, void (*)(ssl_st*)> m_connection;
    Bytes m_partial;  // the part of a record that has come
    TlsRecord m_record;
};

}  // namespace testserver
