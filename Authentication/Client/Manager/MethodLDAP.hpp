#pragma once

#include "Authentication/Client/Manager/PasswordMethod.hpp"
#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"

namespace Authentication::Client {

/// For a password that the server checks against a directory, and so must see. WHOEVER ANSWERS WITH AN RSA KEY GETS THE
/// PASSWORD: only TLS tells the client whom it has reached.
///
///     AUTHENTICATE   name, { client nonce, capabilities }
///     reply          name, { client nonce, server nonce, public key as PEM, the capability to use }
///     CONNECT        name, { RSA-OAEP of AES key and server nonce, AES-256-CBC of password, 00 and server nonce }
///     reply          name, { session cookie, ... } or an empty parameter
class MethodLDAP final : public PasswordMethod {
public:
    using Initiator = MethodLDAP;

    MethodLDAP(const void* logonName, std::size_t length, zemtc::allocator& allocator);

    bool needsCryptoProvider() const override { return true; }

private:
    bool step(const CodecParameters& parameters, EvalStatus& status) override;
    void addInitialParameters(CodecParameterCollection& request) const override;
    /// Throws for a key that can't be read, and for a server nonce of less than 16 or more than 64 bytes.
    bool answerChallenge(const CodecParameters& challenge, EvalStatus& status) override;
    bool checkCapability(const Crypto::Buffer& capability, EvalStatus& status);
    bool sendPassword(const Crypto::Ciphers::AsymmetricCipher& serverKey, const Crypto::Buffer& serverNonce,
                      EvalStatus& status);
};

}  // namespace Authentication::Client
