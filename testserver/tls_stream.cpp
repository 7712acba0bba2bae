#include "testserver/tls_stream.hpp"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "testserver/libcrypto.hpp"

namespace testserver {
namespace {

constexpr std::size_t kHeaderSize = 5;

auto reading(const std::string& text) {
    return owned(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())), BIO_free);
}

template <class Use>
void forEachCertificate(const std::string& text, Use use) {
    const auto source = reading(text);
    while (const auto certificate = owned(PEM_read_bio_X509(source.get(), nullptr, nullptr, nullptr), X509_free)) {
        use(certificate.get());
    }
}

SSL* newConnection(const TlsContext& context) {
    SSL* const connection = SSL_new(context.get());
    SSL_set_bio(connection, BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    SSL_set_accept_state(connection);
    return connection;
}

}  // namespace

TlsContext newTlsContext(const TlsSettings& settings) {
    TlsContext context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_set_security_level(context.get(), 0);  // judging the certificate is the client's task
    SSL_CTX_set_min_proto_version(context.get(), settings.lowestVersion);
    SSL_CTX_set_max_proto_version(context.get(), settings.highestVersion);

    bool isFirst = true;
    forEachCertificate(settings.identity, [&](X509* certificate) {
        if (std::exchange(isFirst, false)) {
            SSL_CTX_use_certificate(context.get(), certificate);
        } else {
            SSL_CTX_add1_chain_cert(context.get(), certificate);
        }
    });
    char noPassword[] = "";
    const auto key =
        owned(PEM_read_bio_PrivateKey(reading(settings.identity).get(), nullptr, nullptr, noPassword), EVP_PKEY_free);
    if (!key || SSL_CTX_use_PrivateKey(context.get(), key.get()) != 1 ||
        SSL_CTX_check_private_key(context.get()) != 1) {
        throw std::invalid_argument("TLS needs a private key and its certificate");
    }
    if (!settings.clientAuthorities.empty()) {
        forEachCertificate(settings.clientAuthorities, [&](X509* authority) {
            X509_STORE_add_cert(SSL_CTX_get_cert_store(context.get()), authority);
        });
        SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    }
    return context;
}

TlsStream::TlsStream(std::unique_ptr<Stream> lower, const TlsSettings& settings, const TlsContext& context,
                     std::function<void(const TlsRecord&)> note)
    : m_lower(std::move(lower)),
      m_settings(settings),
      m_note(std::move(note)),
      m_connection(newConnection(context), SSL_free) {}

Transfer TlsStream::feed() {
    const auto fillTo = [this](std::size_t size) {
        const std::size_t start = m_partial.size();
        if (start >= size) {
            return Transfer::Done;
        }
        std::size_t received = 0;
        m_partial.resize(size);
        const Transfer transfer = m_lower->receive(std::span(m_partial).subspan(start), received);
        m_partial.resize(start + received);
        return transfer;
    };
    const auto byteAt = [this](std::size_t index) { return std::size_t{static_cast<unsigned char>(m_partial[index])}; };

    Transfer transfer = fillTo(kHeaderSize);
    if (transfer == Transfer::Done) {
        const bool isRecord = byteAt(0) >= SSL3_RT_CHANGE_CIPHER_SPEC && byteAt(0) <= SSL3_RT_APPLICATION_DATA;
        transfer = isRecord ? fillTo(kHeaderSize + (byteAt(3) << 8 | byteAt(4))) : Transfer::Closed;
    }
    if (transfer == Transfer::Done) {
        BIO_write(SSL_get_rbio(m_connection.get()), m_partial.data(), static_cast<int>(m_partial.size()));
        m_partial.clear();
    }
    return transfer;
}

Transfer TlsStream::flush() {
    BIO* const written = SSL_get_wbio(m_connection.get());
    char* bytes = nullptr;
    const auto size = static_cast<std::size_t>(BIO_get_mem_data(written, &bytes));
    const Transfer transfer = size != 0 ? m_lower->send({bytes, size}) : Transfer::Done;
    BIO_reset(written);
    return transfer;
}

void TlsStream::noteProgress(std::size_t applicationBytes) {
    SSL* const connection = m_connection.get();
    const bool isNew = m_record.version.empty() && SSL_is_init_finished(connection) == 1;
    if (isNew) {
        m_record.version = SSL_get_version(connection);
        const char* const serverName = SSL_get_servername(connection, TLSEXT_NAMETYPE_host_name);
        m_record.serverName = serverName != nullptr ? serverName : "";
        if (const X509* const client = SSL_get0_peer_certificate(connection)) {
            char subject[256];
            m_record.clientSubject = X509_NAME_oneline(X509_get_subject_name(client), subject, sizeof subject);
        }
    }
    m_record.applicationBytes += applicationBytes;
    if (isNew || applicationBytes != 0) {
        m_note(m_record);
    }
}

Transfer TlsStream::receive(std::span<char> buffer, std::size_t& received) {
    for (received = 0; received < buffer.size();) {
        ERR_clear_error();
        std::size_t count = 0;
        const int result = SSL_read_ex(m_connection.get(), buffer.data() + received, buffer.size() - received, &count);
        const int error = SSL_get_error(m_connection.get(), result);
        received += count;
        noteProgress(count);
        Transfer transfer = flush();
        // To close with bytes unread would reset the connection, and the client might never see the alert.
        while (error == SSL_ERROR_SSL && transfer == Transfer::Done) {
            transfer = feed();
        }
        if (transfer == Transfer::Done && error != SSL_ERROR_NONE) {
            transfer = error == SSL_ERROR_WANT_READ ? feed() : Transfer::Closed;
        }
        if (transfer != Transfer::Done) {
            return transfer;
        }
    }
    return Transfer::Done;
}

Transfer TlsStream::send(ByteView bytes) {
    constexpr std::size_t kBatch = 64 * 1024;
    SSL* const connection = m_connection.get();
    if (m_settings.interrupts && SSL_version(connection) == TLS1_3_VERSION) {
        SSL_new_session_ticket(connection);
        SSL_do_handshake(connection);
        SSL_key_update(connection, SSL_KEY_UPDATE_REQUESTED);
    }
    Transfer transfer = Transfer::Done;
    for (std::size_t done = 0; done < bytes.size() && transfer == Transfer::Done;) {
        std::size_t count = 0;
        if (SSL_write_ex(connection, bytes.data() + done, std::min(bytes.size() - done, m_settings.largestRecord),
                         &count) != 1) {
            return Transfer::Closed;
        }
        done += count;
        if (done == bytes.size() || BIO_ctrl_pending(SSL_get_wbio(connection)) >= kBatch) {
            transfer = flush();
        }
    }
    return transfer;
}

Transfer TlsStream::takeLeave() {
    SSL_shutdown(m_connection.get());
    const Transfer transfer = flush();
    return transfer == Transfer::Done ? m_lower->takeLeave() : transfer;
}

}  // namespace testserver
