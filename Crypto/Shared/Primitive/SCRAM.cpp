#include "Crypto/Shared/Primitive/SCRAM.hpp"

#include <cstring>

#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Common/SafeMemcmp.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "interfaces-common/SecureWipe.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Primitive {
namespace {

std::size_t digestLength(const MAC* hash, SCRAM::HashType hashType) {
    if (hash == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("Unsupported hash type: $type$",
                                              zemtc::message_argument("type", hashType));
    }
    return hash->getLength();
}

void exclusiveOr(const void* left, const void* right, void* out, std::size_t length) {
    for (std::size_t i = 0; i < length; ++i) {
        static_cast<std::uint8_t*>(out)[i] =
            static_cast<const std::uint8_t*>(left)[i] ^ static_cast<const std::uint8_t*>(right)[i];
    }
}

}  // namespace

/// What both sides have sent.
struct SCRAM::Exchange {
    ReferenceBuffer clientChallenge;
    ReferenceBuffer salt;
    ReferenceBuffer serverChallenge;
};

/// The scratch block for the length of one operation. However that ends, the block is wiped.
class SCRAM::Scratch : zemtc::non_copyable {
public:
    static constexpr std::size_t AREAS = 4;

    explicit Scratch(SCRAM& owner) noexcept
        : clientKey(owner.m_scratch.get_nc()),
          storedKey(clientKey + owner.m_length),
          signature(storedKey + owner.m_length),
          serverKey(signature + owner.m_length),
          m_size(AREAS * owner.m_length) {}
    ~Scratch() { InterfacesCommon::secureWipe(clientKey, m_size); }

    std::uint8_t* const clientKey;
    std::uint8_t* const storedKey;
    std::uint8_t* const signature;
    std::uint8_t* const serverKey;

private:
    const std::size_t m_size;
};

SCRAM::SCRAM(HashType hashType, zemtc::allocator& allocator)
    : m_hmac(HMAC::create(hashType, allocator)),
      m_hash(MAC::create(hashType, allocator)),
      m_length(digestLength(m_hash.get(), hashType)),
      m_scratch(allocator, Scratch::AREAS * m_length) {}

zemtc::auto_ptr<SCRAM> SCRAM::create(HashType hashType, zemtc::allocator& allocator) {
    return zemtc::make_auto<SCRAM>(allocator, hashType, allocator);
}

void SCRAM::hash(const void* key, void* out) {
    m_hash->initialize();
    m_hash->update(key, m_length);
    m_hash->final(out, m_length);
}

void SCRAM::hmac(const ReferenceBuffer& key, std::initializer_list<ReferenceBuffer> message, void* out) {
    m_hmac->initialize(key.get(), key.size_used());
    for (const ReferenceBuffer& piece : message) {
        m_hmac->update(piece.get(), piece.size_used());
    }
    m_hmac->final(out, m_length);
}

void SCRAM::signAsClient(const void* storedKey, const Exchange& exchange, void* out) {
    hmac({storedKey, m_length}, {exchange.salt, exchange.serverChallenge, exchange.clientChallenge}, out);
}

void SCRAM::signAsServer(const void* serverKey, const Exchange& exchange, void* out) {
    hmac({serverKey, m_length}, {exchange.clientChallenge, exchange.salt, exchange.serverChallenge}, out);
}

void SCRAM::generateVerifier(void* storedKey, void* serverKey, const void* salt, std::size_t saltLength,
                             const void* secret, std::size_t secretLength, void* clientKey) {
    const ReferenceBuffer saltBytes(salt, saltLength);
    hmac({secret, secretLength}, {saltBytes}, storedKey);
    deriveKeys(storedKey, serverKey, saltBytes, clientKey);
}

void SCRAM::deriveKeys(void* storedKey, void* serverKey, const Buffer& salt, void* clientKey) {
    const void* const saltedPassword = storedKey;
    void* const clientKeyArea = clientKey != nullptr ? clientKey : storedKey;
    hmac({saltedPassword, m_length}, {ReferenceBuffer(salt)}, serverKey);
    hash(saltedPassword, clientKeyArea);
    hash(clientKeyArea, storedKey);
}

int SCRAM::generateClient(void* clientProof, void* serverProof, const void* clientChallenge,
                          std::size_t clientChallengeLength, const void* salt, std::size_t saltLength,
                          const void* serverChallenge, std::size_t serverChallengeLength, const void* secret,
                          std::size_t secretLength) {
    const Exchange exchange{
        {clientChallenge, clientChallengeLength}, {salt, saltLength}, {serverChallenge, serverChallengeLength}};
    const Scratch scratch(*this);
    generateVerifier(scratch.storedKey, scratch.serverKey, salt, saltLength, secret, secretLength, scratch.clientKey);
    signAsClient(scratch.storedKey, exchange, scratch.signature);
    exclusiveOr(scratch.clientKey, scratch.signature, clientProof, m_length);
    if (serverProof != nullptr) {
        signAsServer(scratch.serverKey, exchange, serverProof);
    }
    return SUCCESS;
}

int SCRAM::generate(void* clientProof, void* serverProof, const void* clientChallenge,
                    std::size_t clientChallengeLength, const void* salt, std::size_t saltLength,
                    const void* serverChallenge, std::size_t serverChallengeLength, const void* secret,
                    std::size_t secretLength, ActionType action) {
    if (action == ActionType::RequireDigestLength && secretLength != m_length) {
        return WRONG_SECRET_LENGTH;
    }
    return generateClient(clientProof, serverProof, clientChallenge, clientChallengeLength, salt, saltLength,
                          serverChallenge, serverChallengeLength, secret, secretLength);
}

int SCRAM::verify(const void* clientProof, void* serverProof, const void* clientChallenge,
                  std::size_t clientChallengeLength, const void* salt, std::size_t saltLength,
                  const void* serverChallenge, std::size_t serverChallengeLength, const void* storedKey,
                  const void* serverKey) {
    const Exchange exchange{
        {clientChallenge, clientChallengeLength}, {salt, saltLength}, {serverChallenge, serverChallengeLength}};
    // The proof claims a client key, whose hash must be the stored key.
    const Scratch claimed(*this);
    signAsClient(storedKey, exchange, claimed.signature);
    exclusiveOr(claimed.signature, clientProof, claimed.clientKey, m_length);
    hash(claimed.clientKey, claimed.storedKey);
    if (!CryptoUtil::safe_memcmp(claimed.storedKey, m_length, storedKey, m_length)) {
        return WRONG_PROOF;
    }
    if (serverProof != nullptr) {
        signAsServer(serverKey, exchange, serverProof);
    }
    return SUCCESS;
}

SCRAMPBKDF2SHA256::SCRAMPBKDF2SHA256(std::size_t iterations, zemtc::allocator& allocator)
    : SCRAMPBKDF2SHA256(Provider::Provider::getInstance(), iterations, allocator) {}

SCRAMPBKDF2SHA256::SCRAMPBKDF2SHA256(Provider::Provider* provider, std::size_t iterations, zemtc::allocator& allocator)
    : SCRAM(HashType::SHA256, allocator), m_provider(provider), m_iterations(iterations) {}

void SCRAMPBKDF2SHA256::generateVerifier(void* storedKey, void* serverKey, const void* salt, std::size_t saltLength,
                                         const void* secret, std::size_t secretLength, void* clientKey) {
    if (saltLength != SALT_LENGTH) {
        zemtc::raise<zemtc::runtime_error>("SaltLength must be 16 but is $SaltLength$",
                                           zemtc::message_argument("SaltLength", saltLength));
    }
    const FixedSizeBuffer<SALT_LENGTH> saltBytes(salt, saltLength);
    const ReferenceBuffer password(secret, secretLength);
    FixedSizeBuffer<SHA256::LENGTH, true> saltedPassword;
    if (!deriveWithProvider(password, saltBytes, saltedPassword)) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Using own PBKDF2 implementation";
        Provider::Provider::getInstance(Provider::Type::Internal)
            ->hashKeyUsingPBKDF2WithHmacSHA256(password, saltBytes, SHA256::LENGTH, m_iterations, saltedPassword);
    }
    std::memcpy(storedKey, saltedPassword.get(), SHA256::LENGTH);
    deriveKeys(storedKey, serverKey, saltBytes, clientKey);
}

/// Only the answer says whether `key` is one: a provider that fails may have marked bytes as used.
bool SCRAMPBKDF2SHA256::deriveWithProvider(const Buffer& password, const Buffer& salt, Buffer& key) {
    if (m_provider == nullptr || !m_provider->initialize() || !m_provider->supports(Provider::Feature::PBKDF2)) {
        return false;
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Using Provider PBKDF2 implementation";
    try {
        m_provider->hashKeyUsingPBKDF2WithHmacSHA256(password, salt, SHA256::LENGTH, m_iterations, key);
        return true;
    } catch (const zemtc::runtime_error& error) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "PBKDF2 not available: " << error;
        error.ignore_on_purpose();
        return false;
    }
}

}  // namespace Crypto::Primitive
