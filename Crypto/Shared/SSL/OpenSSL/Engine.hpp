#pragma once

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/SSL/OpenSSL/Context.hpp"

namespace Crypto::SSL::OpenSSL {

/// One `SSL` between two memory BIOs, as client or as server. A certificate that is refused throws
/// `ErrorSSLCertificateValidation`, any other failure of the protocol `ErrorSSLHandshake`.
///
/// Engine.cpp has the steps, ConnectionInfo.cpp describes what they have agreed on.
class Engine final : public SSL::Engine {
public:
    Engine(Context& context, Type type, zemtc::allocator& allocator);
    ~Engine() override;

    /// Makes the connection. Returns false, after a trace line, when that fails.
    bool initialize();

    Result getHandshakeStatus() const override { return m_status; }
    std::size_t getPacketBufferSize() const override { return SSL3_RT_MAX_PLAIN_LENGTH; }
    ContextHndl getContext() const override { return m_context; }
    Configuration& getConfiguration() const override { return m_context->getConfiguration(); }
    Type getType() const override { return m_type; }
    X509::CertificateHndl getPeerCertificate() const override;

    bool getCipherSuite(zemtc::string& name) const override;
    bool getKeyExchangeAlgorithm(zemtc::string& name) const override;
    bool getSignatureAlgorithm(zemtc::string& name) const override;
    bool getSNIMatch(zemtc::string& /*name*/) const override { return false; }
    bool getProtocolVersion(ProtocolVersion& version) const override;
    bool getApplicationProtocol(zemtc::string& name) const override;

    void getErrorDescription(zemtc::string& description) const override {
        description = m_api.getErrorDescription().text;
    }
    void cleanErrorStack() override { m_api.ERR_clear_error(); }
    void shutdown(const void*& output, std::size_t& outputLength) override;

    /// Ask for a new handshake, and run it. A failure is a warning, and returns false.
    bool triggerRenegotiation();
    bool doHandshake(const void*& output, std::size_t& outputLength);

private:
    Result evaluate(const void* input, std::size_t inputLength, const void*& output,
                    std::size_t& outputLength) override;
    Result encrypt(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength) override;
    Result decrypt(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength) override;

    bool isClient() const noexcept { return m_type == Type::Initiator; }
    bool setSNIClientName();
    void requireClientCertificateIfWanted();
    /// Throws unless the peer is the one that the configuration asks for.
    void checkPeer() const;
    bool chainHasNameConstraints() const;
    void fillEncInfo();
    int groupOfTemporaryKey() const;

    /// Hands back all that waits to be sent, and leaves its arguments alone when there is nothing.
    void takeOutput(const void*& output, std::size_t& outputLength);
    void traceError(const char* method, const char* call) const;
    void warnOfFailure(const char* what) const;

    const ContextHndl m_context;
    const Provider::OpenSSL& m_api;
    const Type m_type;
    Provider::Owned<::SSL> m_connection;
    BIO* m_inbound = nullptr;  ///< Both belong to the connection.
    BIO* m_outbound = nullptr;
    DynamicBuffer m_plaintext;
    DynamicBuffer m_records;
    Result m_status = Result::Initializing;
};

}  // namespace Crypto::SSL::OpenSSL
