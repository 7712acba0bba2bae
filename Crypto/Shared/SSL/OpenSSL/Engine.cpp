// `SSL_get_error` looks at the thread's error queue, in which any other user of the library may have left an entry. So
// every step empties the queue first.
#include "Crypto/Shared/SSL/OpenSSL/Engine.hpp"

#include <cstring>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "zemt/sstream.hpp"

namespace Crypto::SSL::OpenSSL {
namespace {

using Api = Provider::OpenSSL;

/// What a record may add to its plaintext.
constexpr std::size_t RECORD_OVERHEAD = 1024;

/// The error's text is all of `parts`.
template <class... Parts>
[[noreturn]] void fail(const zemtc::error_code& code, const Parts&... parts) {
    zemtc::ostringstream text(getAllocator());
    (text << ... << parts);
    zemtc::raise(code, zemtc::msgarg_text("ErrorText", text.rdbuf()->str(getAllocator()).c_str()));
}

bool isWaiting(int error) noexcept {
    return error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE;
}

}  // namespace

Engine::Engine(Context& context, Type type, zemtc::allocator& allocator)
    : SSL::Engine(allocator),
      m_context(ContextHndl::share(&context)),
      m_api(context.getAPI()),
      m_type(type),
      m_connection(nullptr, m_api.SSL_free),
      m_plaintext(allocator),
      m_records(allocator) {}

Engine::~Engine() {
    const Api::ChildScope scope(m_api);
    m_connection.reset();
}

// ---- Set-up

bool Engine::initialize() {
    const Api::ChildScope scope(m_api.requireLoaded());
    Api::BIOWrapper inbound = m_api.createWriteBIO();
    Api::BIOWrapper outbound = m_api.createWriteBIO();
    m_connection.reset(m_api.SSL_new(static_cast<SSL_CTX*>(m_context->getHandle())));
    if (!m_connection) {
        traceError("initialize", "SSL_new");
        return false;
    }
    m_inbound = inbound.release();
    m_outbound = outbound.release();
    m_api.SSL_set_bio(m_connection.get(), m_inbound, m_outbound);

    m_plaintext.resize(getPacketBufferSize());
    m_records.resize(getPacketBufferSize() + RECORD_OVERHEAD);
    if (isClient()) {
        m_api.SSL_set_connect_state(m_connection.get());
        return setSNIClientName();
    }
    requireClientCertificateIfWanted();
    m_api.SSL_set_accept_state(m_connection.get());
    return true;
}

void Engine::requireClientCertificateIfWanted() {
    if (m_context->isVerificationRequired()) {
        const bool isOptional = m_context->getContextType() == ContextType::EXTERNAL &&
                                !getConfiguration().externalEnforceClientCertificate();
        m_api.SSL_set_verify(m_connection.get(),
                             isOptional ? SSL_VERIFY_PEER : SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    }
}

bool Engine::setSNIClientName() {
    const zemtc::string& sniName = getConfiguration().getSNIName();
    const zemtc::string& host = getConfiguration().getHostname();
    const zemtc::string& principal = getConfiguration().getTargetPrincipalName();
    const zemtc::string& implied = !principal.empty() && principal != "*" ? principal : host;
    const zemtc::string& chosen = !sniName.empty() ? sniName : implied;

    if (const char* const version = m_api.getVersion();
        version != nullptr && std::strstr(version, "0.9.7") != nullptr) {
        if (sniName.empty()) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "SSL SNI - deactivated for: " << version;
        } else {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "SSL SNI - deactivated for: " << version;
        }
        return sniName.empty();
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "SSL SNI - hostname: " << host << " targethost: " << principal
                                        << " - sniname: " << sniName << "  choosen: " << chosen;
    if (chosen.empty() || chosen == "*") {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "SSL no hostname given - disable SNI support";
        return true;
    }
    if (m_api.SSL_ctrl(m_connection.get(), SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name,
                       const_cast<char*>(chosen.c_str())) != 1) {
        traceError("initialize", "SSL_ctrl");
        return sniName.empty();
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "SNI set to: " << chosen;
    return true;
}

// ---- The handshake

Engine::Result Engine::evaluate(const void* input, std::size_t inputLength, const void*& output,
                                std::size_t& outputLength) {
    output = nullptr;
    outputLength = 0;
    m_status = Result::NotHandshaking;  // unless the step works
    const Api::ChildScope scope(m_api);
    m_api.ERR_clear_error();
    if (input != nullptr && !m_api.writeAll(m_inbound, input, inputLength)) {
        return m_status;
    }

    const int result = isClient() ? m_api.SSL_connect(m_connection.get()) : m_api.SSL_accept(m_connection.get());
    if (result == 1) {
        m_status = Result::Finished;
        checkPeer();
        fillEncInfo();
    } else if (const int error = m_api.SSL_get_error(m_connection.get(), result);
               error == SSL_ERROR_NONE || isWaiting(error)) {
        m_status = Result::NeedWrap;
    } else if (error == SSL_ERROR_SSL) {
        // A signature that doesn't verify leaves entries of its own in front of the verdict.
        const Api::Errors errors = m_api.getErrorDescription();
        const bool isRefusal = m_api.reasonOf(errors.firstCode) == SSL_R_CERTIFICATE_VERIFY_FAILED ||
                               m_api.reasonOf(errors.lastCode) == SSL_R_CERTIFICATE_VERIFY_FAILED;
        if (isRefusal) {
            // No entry says what is wrong with the certificate.
            const long verdict = m_api.SSL_get_verify_result(m_connection.get());
            fail(Crypto__ErrorSSLCertificateValidation(), errors.text, m_api.X509_verify_cert_error_string(verdict));
        }
        fail(Crypto__ErrorSSLHandshake(), errors.text);
    } else {
        m_api.ERR_clear_error();
        zemtc::raise(Crypto__ErrorSSLHandshakeGeneric());
    }
    takeOutput(output, outputLength);
    return m_status;
}

void Engine::checkPeer() const {
    if (!m_context->isVerificationRequired()) {
        return;
    }
    if (const long verdict = m_api.SSL_get_verify_result(m_connection.get()); verdict > X509_V_ERR_UNSPECIFIED) {
        fail(Crypto__ErrorSSLHandshake(),
             isClient() ? "Initiator::evaluate: certificate verification failed: "
                        : "Acceptor::evaluate: certificate verification failed - ",
             m_api.X509_verify_cert_error_string(verdict));
    }
    if (isClient()) {
        const Configuration& configuration = getConfiguration();
        const zemtc::string& principal = configuration.getTargetPrincipalName();
        validateHostname(!principal.empty() ? principal : configuration.getHostname(), getPeerCertificate(),
                         configuration.getValidateHostnameInCertificate(),
                         configuration.getValidateHostnameIgnoreHosts(), get_allocator(), chainHasNameConstraints());
    }
}

bool Engine::chainHasNameConstraints() const {
    const auto getChain =
        m_api.SSL_get0_verified_chain != nullptr ? m_api.SSL_get0_verified_chain : m_api.SSL_get_peer_cert_chain;
    for (const ::X509* certificate : m_api.elementsOf<::X509>(getChain(m_connection.get()))) {
        for (int i = 0; i < m_api.X509_get_ext_count(certificate); ++i) {
            if (m_api.OBJ_obj2nid(m_api.X509_EXTENSION_get_object(m_api.X509_get_ext(certificate, i))) ==
                NID_name_constraints) {
                return true;
            }
        }
    }
    return false;
}

bool Engine::triggerRenegotiation() {
    if (!m_connection || hasFailed()) {
        return false;
    }
    m_api.ERR_clear_error();
    if (m_api.SSL_renegotiate(m_connection.get()) != 1) {
        warnOfFailure("triggerRenegotiation");
        return false;
    }
    return true;
}

bool Engine::doHandshake(const void*& output, std::size_t& outputLength) {
    if (!m_connection || hasFailed()) {
        return false;
    }
    m_api.ERR_clear_error();
    if (m_api.SSL_do_handshake(m_connection.get()) != 1) {
        warnOfFailure("doHandshake");
        return false;
    }
    takeOutput(output, outputLength);
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Engine::doHandshake successful (1)";
    return true;
}

// ---- Application data

Engine::Result Engine::encrypt(const void* input, std::size_t inputLength, const void*& output,
                               std::size_t& outputLength) {
    const ContextType type = m_context->getContextType();
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << "ENTER Engine::encrypt " << type << ": inputLength=" << inputLength << ", outputLength=" << outputLength;
    output = nullptr;
    outputLength = 0;
    m_api.ERR_clear_error();
    const int length = Api::toInt(inputLength);
    const int written = m_api.SSL_write(m_connection.get(), input, length);
    if (written != length) {
        m_api.ERR_clear_error();
        fail(Crypto__ErrorSSLHandshake(), "Initiator::encrypt: SSL write failed for input length: ", inputLength);
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << "Engine::encrypt " << type << " called SSL_write, got=" << written;
    takeOutput(output, outputLength);
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << "LEAVE Engine::encrypt " << type << ": inputLength=" << inputLength << ", outputLength=" << outputLength;
    return Result::Ok;
}

Engine::Result Engine::decrypt(const void* input, std::size_t inputLength, const void*& output,
                               std::size_t& outputLength) {
    const Api::ChildScope scope(m_api);
    const ContextType type = m_context->getContextType();
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << "ENTER Engine::decrypt " << type << ": inputLength=" << inputLength << ", outputLength=" << outputLength;
    output = nullptr;
    outputLength = 0;
    m_api.ERR_clear_error();
    if (!m_api.writeAll(m_inbound, input, inputLength)) {
        m_api.ERR_clear_error();
        fail(Crypto__ErrorSSLHandshake(), "Initiator::decrypt: BIO_write failed for input length: ", inputLength);
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
        << "Engine::decrypt " << type << " called BIO_write, got=" << inputLength;

    const int count =
        m_api.SSL_read(m_connection.get(), m_plaintext.get_nc(), static_cast<int>(m_plaintext.size_reserved()));
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "Engine::decrypt " << type << " called SSL_read, got=" << count;
    if (count > 0) {
        output = m_plaintext.get();
        outputLength = static_cast<std::size_t>(count);
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug)
            << "LEAVE Engine::decrypt " << type << ": inputLength=" << inputLength << ", outputLength=" << outputLength;
        return Result::Ok;
    }

    // A count of 0 may be the close alert or a fatal one.
    const int error = m_api.SSL_get_error(m_connection.get(), count);
    if (error == SSL_ERROR_ZERO_RETURN) {
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "Engine::decrypt connection closed";
        return Result::Closed;
    }
    if (!isWaiting(error)) {
        fail(Crypto__ErrorSSLHandshake(), m_api.getErrorDescription().text);
    }
    takeOutput(output, outputLength);
    if (outputLength == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "Engine::decrypt need to receive data";
        return Result::NeedUnwrap;
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO_SSL_PACKET, Debug) << "Engine::decrypt need to send data (" << outputLength << ")";
    return Result::NeedWrap;
}

void Engine::shutdown(const void*& output, std::size_t& outputLength) {
    if (!m_connection || hasFailed()) {
        return;
    }
    m_api.ERR_clear_error();
    const int result = m_api.SSL_shutdown(m_connection.get());
    if (result < 0) {
        warnOfFailure("shutdown closing connection");
        return;
    }
    takeOutput(output, outputLength);
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Engine::shutdown closed SSL connection successful (" << result << ")";
}

void Engine::takeOutput(const void*& output, std::size_t& outputLength) {
    m_api.readPending(m_outbound, m_records);
    if (!m_records.empty()) {
        output = m_records.get();
        outputLength = m_records.size_used();
    }
}

void Engine::traceError(const char* method, const char* call) const {
    const Api::Errors errors = m_api.getErrorDescription();
    DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "OpenSSL error: " << method << "::" << call << " - " << errors.text;
}

void Engine::warnOfFailure(const char* what) const {
    const Api::Errors errors = m_api.getErrorDescription();
    DIAGNOSE_TRACE(TRACE_CRYPTO, Warning)
        << "Engine::" << what << " failed. (" << errors.firstCode << ") " << errors.text;
}

}  // namespace Crypto::SSL::OpenSSL
