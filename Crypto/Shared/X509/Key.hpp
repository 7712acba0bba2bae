// The keys of certificates and stores, as a provider implements them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "zemt/refcounted.hpp"
#include "zemt/string.hpp"

namespace Crypto::X509 {

class Key : zemtc::non_copyable {
public:
    enum class Type : std::int32_t { Public = 0, Private = 1 };

    virtual ~Key() = default;

    virtual Type getKeyType() const = 0;
    /// Throws `zemtc::runtime_error` for a key of another algorithm.
    virtual Provider::SignType getCryptoType() const = 0;
    /// In bits, rounded up to whole bytes.
    virtual std::size_t getSize() const = 0;
    /// Empty for RSA and DSA.
    virtual zemtc::string getCurveName(zemtc::allocator& allocator) const = 0;
};

/// Signatures of DSA and ECDSA are in DER. One that doesn't match is no error, and returns false.
class PublicKey : public Key {
public:
    Type getKeyType() const override { return Type::Public; }

    /// Returns false also for empty data or an empty signature.
    virtual bool verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const;

    /// The same piece by piece. The caller keeps `context` between the calls, and ends it with `verifyFree`.
    virtual void verifyInit(void*& context, Provider::HashType hashType) const = 0;
    virtual void verifyUpdate(void*& context, const void* data, std::size_t length) const = 0;
    virtual bool verifyFinal(void* context, const void* signature, std::uint32_t length) const = 0;
    virtual void verifyFree(void*& context) const = 0;

protected:
    /// A verification that is freed with its scope.
    struct Verification {
        Verification(const PublicKey& publicKey, Provider::HashType hashType) : key(publicKey) {
            key.verifyInit(context, hashType);
        }
        Verification(const Verification&) = delete;
        Verification& operator=(const Verification&) = delete;
        ~Verification() { key.verifyFree(context); }

        const PublicKey& key;
        void* context = nullptr;
    };
};

}  // namespace Crypto::X509
