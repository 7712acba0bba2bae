#include "Authentication/Client/Manager/MethodLDAP.hpp"

#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Ciphers/SymmetricCipher.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"

namespace Authentication::Client {
namespace {

using Crypto::Buffer;
using Crypto::ReferenceBuffer;

/// A flag word of 64 bits, low byte first.
constexpr std::uint8_t LDAP_Default_Capabilities[] = {1, 0, 0, 0, 0, 0, 0, 0};
constexpr std::uint8_t SUPPORTED_CAPABILITY = 1;

constexpr std::size_t LONGEST_PUBLIC_KEY = 580;
constexpr std::size_t RSA_KEY_BITS = 2048;
constexpr std::size_t AES_KEY_LENGTH = 32;
constexpr std::size_t IV_LENGTH = 16;
constexpr std::size_t LONGEST_SERVER_NONCE = 64;
constexpr std::size_t LONGEST_PASSWORD_BLOCK = 512;

}  // namespace

MethodLDAP::MethodLDAP(const void* logonName, std::size_t length, zemtc::allocator& allocator)
    : PasswordMethod(allocator, MethodType::LDAP, METHOD_NAME_LDAP, "LDAP") {
    setLogonName(logonName, length);
}

bool MethodLDAP::step(const CodecParameters& parameters, EvalStatus& status) {
    if (getProvider() == nullptr || !getProvider()->initialize()) {
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Debug)
            << "Crypto provider not available, could not use LDAP authentication";
        return setErrorStatus(status, "Crypto provider not available");
    }
    const bool succeeded = PasswordMethod::step(parameters, status);
    if (state() == State::RequestVerified) {
        traceState("status=");
    }
    return succeeded;
}

void MethodLDAP::addInitialParameters(CodecParameterCollection& request) const {
    const auto offer = request.addParameterCollection();
    offer->addParameter(clientChallenge());
    offer->addParameter(ReferenceBuffer(LDAP_Default_Capabilities));
}

bool MethodLDAP::answerChallenge(const CodecParameters& challenge, EvalStatus& status) {
    if (!checkEmbeddedCount(challenge, 4, status)) {
        return false;
    }
    const Buffer& clientNonce = challenge[0];
    const Buffer& serverNonce = challenge[1];
    const Buffer& publicKey = challenge[2];
    if (!clientChallenge().equals(clientNonce)) {
        return fail(status, "Client nonce does not match");
    }
    if (publicKey.size_used() > LONGEST_PUBLIC_KEY) {
        return fail(status, "Public key PEM is too long", publicKey.size_used());
    }
    const auto serverKey = getProvider()->createAsymmetricCipher(Crypto::Provider::SignType::RSA);
    serverKey->importPublicKey(publicKey);
    if (serverKey->getKeySize() != RSA_KEY_BITS) {
        return fail(status, "Public key has the wrong key size", serverKey->getKeySize());
    }
    return checkCapability(challenge[3], status) && sendPassword(*serverKey, serverNonce, status);
}

bool MethodLDAP::checkCapability(const Buffer& capability, EvalStatus& status) {
    if (capability.size_used() != 1) {
        return fail(status, "Capability to use has the wrong size", capability.size_used());
    }
    return capability[0] == SUPPORTED_CAPABILITY || fail(status, "Capability to use is not supported", capability[0]);
}

bool MethodLDAP::sendPassword(const Crypto::Ciphers::AsymmetricCipher& serverKey, const Buffer& serverNonce,
                              EvalStatus& status) {
    // Both fixed buffers are wiped: together they are the password.
    Crypto::FixedSizeBuffer<AES_KEY_LENGTH + LONGEST_SERVER_NONCE, true> keyAndNonce;
    keyAndNonce.trySecureRandomFill();
    keyAndNonce.size_used(AES_KEY_LENGTH);
    keyAndNonce.append(serverNonce);

    Crypto::DynamicBuffer keyBlock(m_allocator, RSA_KEY_BITS / 8);
    serverKey.encrypt(keyAndNonce, keyBlock);
    if (keyBlock.size_used() != RSA_KEY_BITS / 8) {
        return fail(status, "Encrypted result length does not match expected size");
    }

    const std::size_t plainLength = password().size_used() + 1 + serverNonce.size_used();
    if (plainLength >= LONGEST_PASSWORD_BLOCK) {  // the padding takes at least one byte
        return fail(status, "Unexpected length for the password and the server nonce", plainLength);
    }
    Crypto::DynamicBuffer plainText(m_allocator, plainLength);
    plainText.append(password());
    plainText.append("", 1);
    plainText.append(serverNonce);

    using namespace Crypto::Ciphers;
    SymmetricCipherEncrypt cipher(Type::AES256, Mode::CBC, true, keyAndNonce.get(), AES_KEY_LENGTH, getProvider());
    Crypto::FixedSizeBuffer<LONGEST_PASSWORD_BLOCK, true> passwordBlock;
    std::size_t length = 0;
    cipher.doAll(serverNonce.sub(0, IV_LENGTH).get(), IV_LENGTH, plainText.get(), plainLength, passwordBlock.get_nc(),
                 passwordBlock.size_reserved(), length);
    passwordBlock.size_used(length);
    return sendAnswer({ReferenceBuffer(keyBlock), ReferenceBuffer(passwordBlock)}, status);
}

}  // namespace Authentication::Client
