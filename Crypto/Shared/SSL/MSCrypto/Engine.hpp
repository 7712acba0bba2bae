#pragma once

#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"
#include "Crypto/Shared/SSL/Context.hpp"

namespace Crypto::SSL::MSCrypto {

/// Either side of a connection over Schannel. Where the context wants the peer verified, its chain and its name are
/// judged here once more, whatever Schannel has done; a refusal throws `ErrorSSLCertificateValidation`. A record that
/// can't be protected or unprotected throws `ErrorSSLHandshake`.
class Engine final : public SSL::Engine {
public:
    /// Throws `ErrorSSLCreateEngine` when the key store has no own certificate, or Schannel gives no credentials.
    Engine(Type type, ContextHndl context, const Provider::MSCryptoAPI& api, zemtc::allocator& allocator);
    ~Engine() override;

    Result getHandshakeStatus() const override { return m_status; }
    std::size_t getPacketBufferSize() const override { return getStreamSizes().cbMaximumMessage; }
    ContextHndl getContext() const override { return m_context; }
    Configuration& getConfiguration() const override { return m_context->getConfiguration(); }
    Type getType() const override { return m_type; }
    X509::CertificateHndl getPeerCertificate() const override;

    /// Appends a name such as "TLS_RSA_WITH_AES_128_CBC_SHA"; a part that is newer than these reads "(protocol)" etc.
    bool getCipherSuite(zemtc::string& name) const override;
    bool getKeyExchangeAlgorithm(zemtc::string& /*name*/) const override { return false; }
    bool getSignatureAlgorithm(zemtc::string& /*name*/) const override { return false; }
    bool getSNIMatch(zemtc::string& /*name*/) const override { return false; }
    bool getProtocolVersion(ProtocolVersion& /*version*/) const override { return false; }
    bool getApplicationProtocol(zemtc::string& /*name*/) const override { return false; }

    /// Tells the text of the last failure once.
    void getErrorDescription(zemtc::string& description) const override;
    void cleanErrorStack() override {}
    /// The peer gets no closing bytes.
    void shutdown(const void*& /*output*/, std::size_t& /*outputLength*/) override {}

private:
    Result evaluate(const void* input, std::size_t inputLength, const void*& output,
                    std::size_t& outputLength) override;
    Result encrypt(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength) override;
    /// Also runs a handshake that the peer starts later, or that a session ticket of TLS 1.3 counts as.
    Result decrypt(const void* input, std::size_t inputLength, const void*& output, std::size_t& outputLength) override;

    bool isInitiator() const noexcept { return m_type == Type::Initiator; }
    bool acceptsAnyName() const;
    const zemtc::string& getTargetName() const;

    void setErrorText(SECURITY_STATUS status) const;
    [[noreturn]] void fail(const zemtc::error_code& code, SECURITY_STATUS status,
                           zemtc::call_site site = zemtc::call_site()) const;
    SECURITY_STATUS query(ULONG attribute, void* result) const;
    SecPkgContext_StreamSizes getStreamSizes() const;

    // Handshake.cpp
    void acquireCredentials();
    /// Gives `m_received` to Schannel, and leaves its answer in `m_record`. Returns `Finished` only for a peer that has
    /// been judged, else `NeedWrap`, or `NotHandshaking` for a failure.
    Result shakeHands();
    SECURITY_STATUS callHandshake(SecBufferDesc& input, SecBufferDesc& output);
    void judgePeer() const;

    void receive(const void* input, std::size_t inputLength);
    void keepLastReceived(std::size_t count);
    /// Moves the data of the first record from `m_received` to `m_plain`.
    SECURITY_STATUS decryptRecord(std::size_t recordLimit);

    const Type m_type;
    const Provider::MSCryptoAPI& m_api;
    const ContextHndl m_context;
    CredHandle m_credentials{};
    mutable CtxtHandle m_securityContext{};  ///< Zero before the first step.
    Result m_status = Result::Initializing;  ///< Stays `Finished` during a later handshake.
    bool m_isRenegotiating = false;
    bool m_isCertificateDeclined = false;  ///< The peer has named issuers, and ours is not among them.
    mutable zemtc::string m_errorText;
    DynamicBuffer m_received;  ///< The peer's bytes that Schannel has not taken yet. It writes into them.
    DynamicBuffer m_record;    ///< The output for the peer.
    DynamicBuffer m_plain;     ///< The output for the application.
};

/// Returns the size of the first of the buffers that has this type, or 0.
template <std::size_t N>
std::size_t sizeOfType(const SecBuffer (&buffers)[N], ULONG type) noexcept {
    const SecBuffer* const found = std::ranges::find(buffers, type, &SecBuffer::BufferType);
    return found != std::end(buffers) ? found->cbBuffer : 0;
}

}  // namespace Crypto::SSL::MSCrypto
