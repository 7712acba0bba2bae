// The arithmetic of the password logon. It has the shape of RFC 5802, but not its derivations:
//
//     salted password   HMAC(password, salt), or PBKDF2 of both
//     server key        HMAC(salted password, salt)
//     client key        H(salted password)
//     stored key        H(client key)
//     client proof      client key ^ HMAC(stored key, salt | server challenge | client challenge)
//     server proof      HMAC(server key, client challenge | salt | server challenge)
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Primitive/HMAC.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"

namespace Crypto::Primitive {

/// Keys and proofs over one hash function; each has `getLength()` bytes, in an area that the caller supplies. One
/// thread at a time uses an object. No key stays in it after an operation.
class SCRAM : zemtc::non_copyable {
public:
    using HashType = MAC::Type;

    /// Any other value asks for no check.
    enum class ActionType : std::int32_t {
        RequireDigestLength = 0,  ///< The secret must be as long as a digest.
    };

    static constexpr int SUCCESS = 0;
    static constexpr int WRONG_PROOF = -1;
    static constexpr int WRONG_SECRET_LENGTH = -2;

    /// Raises `zemtc::invalid_argument` for an unknown hash type.
    SCRAM(HashType hashType, zemtc::allocator& allocator);
    static zemtc::auto_ptr<SCRAM> create(HashType hashType, zemtc::allocator& allocator);
    virtual ~SCRAM() = default;

    std::size_t getLength() const noexcept { return m_length; }

    /// What a server stores for a password. `clientKey` may be null.
    virtual void generateVerifier(void* storedKey, void* serverKey, const void* salt, std::size_t saltLength,
                                  const void* secret, std::size_t secretLength, void* clientKey);

    /// The client's proof and, unless `serverProof` is null, the proof that it expects of the server.
    int generateClient(void* clientProof, void* serverProof, const void* clientChallenge,
                       std::size_t clientChallengeLength, const void* salt, std::size_t saltLength,
                       const void* serverChallenge, std::size_t serverChallengeLength, const void* secret,
                       std::size_t secretLength);

    /// `generateClient` after the check that `action` asks for; writes nothing when that fails.
    int generate(void* clientProof, void* serverProof, const void* clientChallenge, std::size_t clientChallengeLength,
                 const void* salt, std::size_t saltLength, const void* serverChallenge,
                 std::size_t serverChallengeLength, const void* secret, std::size_t secretLength, ActionType action);

    /// The server's side: checks the client's proof in constant time. Writes the server's proof only for a right one,
    /// and unless `serverProof` is null.
    int verify(const void* clientProof, void* serverProof, const void* clientChallenge,
               std::size_t clientChallengeLength, const void* salt, std::size_t saltLength, const void* serverChallenge,
               std::size_t serverChallengeLength, const void* storedKey, const void* serverKey);

protected:
    /// `generateVerifier` from the salted password on, which the caller has put where the stored key goes.
    void deriveKeys(void* storedKey, void* serverKey, const Buffer& salt, void* clientKey);

private:
    struct Exchange;
    class Scratch;

    void hash(const void* key, void* out);
    void hmac(const ReferenceBuffer& key, std::initializer_list<ReferenceBuffer> message, void* out);
    void signAsClient(const void* storedKey, const Exchange& exchange, void* out);
    void signAsServer(const void* serverKey, const Exchange& exchange, void* out);

    zemtc::auto_ptr<HMAC> m_hmac;
    zemtc::auto_ptr<MAC> m_hash;
    std::size_t m_length;
    DynamicBuffer m_scratch;  ///< Four keys; see `Scratch`.
};

/// SCRAM over SHA-256 whose salted password comes from PBKDF2.
class SCRAMPBKDF2SHA256 final : public SCRAM {
public:
    static constexpr std::size_t SALT_LENGTH = 16;

    /// With the provider of the default configuration.
    SCRAMPBKDF2SHA256(std::size_t iterations, zemtc::allocator& allocator);
    /// The built-in provider steps in when `provider` is null or cannot do the work.
    SCRAMPBKDF2SHA256(Provider::Provider* provider, std::size_t iterations, zemtc::allocator& allocator);

    /// Raises `zemtc::runtime_error` unless the salt has `SALT_LENGTH` bytes.
    void generateVerifier(void* storedKey, void* serverKey, const void* salt, std::size_t saltLength,
                          const void* secret, std::size_t secretLength, void* clientKey) override;

private:
    bool deriveWithProvider(const Buffer& password, const Buffer& salt, Buffer& key);

    Provider::Provider* m_provider;
    std::size_t m_iterations;
};

}  // namespace Crypto::Primitive
