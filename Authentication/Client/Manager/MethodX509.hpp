#pragma once

#include "Authentication/Client/Manager/StatefulMethod.hpp"
#include "Crypto/Shared/Common/SecretText.hpp"
#include "Crypto/Shared/X509/CertificateStore.hpp"

namespace Authentication::Client {

/// The logon by certificate. The client signs the DER of its certificate, that of the chain and the server's nonce, one
/// after the other. Nothing in them names the server, which can therefore relay the logon to another.
///
///     AUTHENTICATE   name, an empty parameter
///     reply          name, nonce
///     CONNECT        name, { certificate, { chain } or an empty parameter, signature }
///     reply          name, { user, session cookie, ... }
class MethodX509 final : public StatefulMethod {
public:
    static constexpr std::size_t MIN_NONCE_LENGTH = 64;

    explicit MethodX509(zemtc::allocator& allocator) noexcept
        : StatefulMethod(allocator, MethodType::X509, METHOD_NAME_X509, "X.509"),
          m_keyStore(allocator),
          m_keyStorePassword(allocator) {}

    /// Takes PEM text or the name of a store, which the first step loads. The password may be null.
    void setKeyStore(const char* store, std::size_t storeLength, const char* password,
                     std::size_t passwordLength) override;
    /// Ignores the verifier, which is for the methods beside this one.
    bool setPlainVerifier(const void* /*data*/, std::size_t /*length*/) override { return true; }
    bool needsCryptoProvider() const override { return true; }

private:
    bool step(const CodecParameters& parameters, EvalStatus& status) override;
    bool processAuthRequest(EvalStatus& status);
    bool initializeCertificateStore(EvalStatus& status);
    /// Throws what the provider throws while it reads the certificate and its key.
    bool processAuthReply(const CodecParameters& parameters, EvalStatus& status);
    bool sendSignedCertificate(const Crypto::X509::CertificateHndl& own, const Crypto::Buffer& nonce,
                               Crypto::Provider::SignType signType, Crypto::Provider::HashType hashType,
                               EvalStatus& status);
    bool processConnectReply(const CodecParameters& parameters, EvalStatus& status);

    Crypto::SecretText m_keyStore;
    Crypto::SecretText m_keyStorePassword;
    Crypto::X509::CertificateStoreHndl m_store;  ///< Set once the first step has succeeded.
};

}  // namespace Authentication::Client
