#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"

#include "Crypto/Shared/Common/Exception.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/stdexcept.hpp"

namespace Crypto::Ciphers {
namespace {

using Provider::HashType;
using Provider::SignType;

Exception failure(int number, const char* message) noexcept {
    return {message, Exception::ErrorCode{number}, __FILE__, __LINE__};
}

/// Runs `step`, and makes what it throws the cause of an error with this number and message.
template <class Step>
void failingAs(int number, const char* message, Step step) {
    try {
        step();
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& cause) {
        Exception error = failure(number, message);
        error.append_exp(cause);
        zemtc::tThrow(error);
    }
}

bool verifies(const AsymmetricCipher& verifier, const Buffer& data, const Buffer& signature) {
    try {
        return verifier.verify(HashType::SHA256, data, signature);
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        return false;
    }
}

}  // namespace

const char* AsymmetricCipher::Type_tostring(Type type) noexcept {
    switch (type) {
    case Type::RSA: return "RSA";
    case Type::ECDSA: return "ECDSA";
    case Type::EdDSA25519: return "EdDSA25519";
    case Type::EdDSA448: return "EdDSA448";
    }
    return "<unknown>";
}

void AsymmetricCipher::validateKeyPair(Provider::Provider& provider, Type type, const Buffer& publicKey,
                                       const Buffer& privateKey) {
    const bool isCurve = type == Type::ECDSA || type == Type::EdDSA25519 || type == Type::EdDSA448;
    const SignType signType = isCurve ? static_cast<SignType>(type) : SignType::RSA;
    const auto signer = provider.createAsymmetricCipher(signType);
    const auto verifier = provider.createAsymmetricCipher(signType);

    const ReferenceBuffer text("These two keys are meant to belong together.");
    DynamicBuffer signature;
    failingAs(301173, "Importing the public key failed.", [&] { verifier->importPublicKey(publicKey); });
    failingAs(301174, "Importing the private key failed.", [&] { signer->importPrivateKey(privateKey); });
    failingAs(301202, "The signature creation failed.", [&] { signer->sign(HashType::SHA256, text, signature); });
    if (!verifies(*verifier, text, signature)) {
        zemtc::tThrow(failure(301175, "The validation of the keypair failed."));
    }
}

}  // namespace Crypto::Ciphers
