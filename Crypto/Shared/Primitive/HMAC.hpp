// HMAC (RFC 2104) over the system's own hash functions.
#pragma once

#include "Crypto/Shared/Primitive/MAC.hpp"

namespace Crypto::Primitive {

/// A hash function with a key, used by one thread at a time. The key is not kept: every message starts with
/// `initialize`. Destruction wipes all that depends on the key.
class HMAC {
public:
    using Type = MAC::Type;

    /// Empty for an unknown type.
    static zemtc::auto_ptr<HMAC> create(Type type, zemtc::allocator& allocator);

    /// The size of the result in bytes.
    virtual std::size_t getLength() const noexcept = 0;
    /// Starts a message. The key may have any length, also 0.
    virtual void initialize(const void* key, std::size_t keyLength) = 0;
    virtual void update(const void* data, std::size_t length) = 0;
    /// Writes as much of the result as there is room for.
    virtual void final(void* out, std::size_t outLength) = 0;
    virtual ~HMAC() = default;

    Type getType() const noexcept { return m_type; }

protected:
    explicit HMAC(Type type) noexcept : m_type(type) {}
    HMAC(const HMAC&) = default;

private:
    const Type m_type;
};

/// A copy goes on with the same key and message.
template <class Hash>
class HMACOver final : public HMAC {
public:
    static constexpr std::size_t LENGTH = Hash::LENGTH;

    HMACOver() noexcept : HMAC(Hash::TYPE) {}

    std::size_t getLength() const noexcept override { return LENGTH; }
    void initialize(const void* key, std::size_t keyLength) override;
    void update(const void* data, std::size_t length) override { m_inner.update(data, length); }
    void final(void* out, std::size_t outLength) override;

    /// After `initialize`, each has taken in its block of padded key.
    const Hash& inner() const noexcept { return m_inner; }
    const Hash& outer() const noexcept { return m_outer; }

private:
    Hash m_inner;
    Hash m_outer;
};

extern template class HMACOver<MD5>;
extern template class HMACOver<SHA1>;
extern template class HMACOver<SHA256>;

using HMACMD5 = HMACOver<MD5>;
using HMACSHA1 = HMACOver<SHA1>;
using HMACSHA256 = HMACOver<SHA256>;

}  // namespace Crypto::Primitive
