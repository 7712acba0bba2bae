// The system's own hash functions, which need no provider: MD5 (RFC 1321), SHA-1 and SHA-256 (FIPS 180-4).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "zemt/impl/checksum/block_digest.hpp"
#include "zemt/impl/checksum/md5_core.h"
#include "zemt/impl/checksum/sha1_core.h"
#include "zemt/impl/checksum/sha256_core.h"
#include "zemt/memory.hpp"

namespace Crypto::Primitive {

/// A hash function without a key, used by one thread at a time. A new object is all zero and needs `initialize`; a
/// copy goes on with the same message; destruction wipes it. The three functions differ in what `final` leaves behind.
class MAC {
public:
    enum class Type : std::int32_t { MD5 = 1, SHA1 = 2, SHA256 = 3 };

    static constexpr std::size_t BLOCK_SIZE = 64;

    /// An initialised object; empty for an unknown type.
    static zemtc::auto_ptr<MAC> create(Type type, zemtc::allocator& allocator);

    /// The size of the digest in bytes.
    virtual std::size_t getLength() const noexcept = 0;
    /// Starts a message.
    virtual void initialize() noexcept = 0;
    /// Null data is ignored.
    virtual void update(const void* data, std::size_t length) = 0;
    virtual void final(void* out, std::size_t outLength) noexcept = 0;
    virtual ~MAC() = default;

    Type getType() const noexcept { return m_type; }

protected:
    explicit MAC(Type type) noexcept : m_type(type) {}
    MAC(const MAC&) = default;

private:
    const Type m_type;
};

class MD5 final : public MAC {
public:
    static constexpr Type TYPE = Type::MD5;
    static constexpr std::size_t LENGTH = ZEMT_MD5_DIGEST_SIZE;

    MD5() noexcept : MAC(TYPE) {}
    MD5(const MD5&) = default;
    ~MD5() override;

    std::size_t getLength() const noexcept override { return LENGTH; }
    void initialize() noexcept override;
    void update(const void* data, std::size_t length) override;
    /// Writes as much of the digest as there is room for, and leaves the object all zero.
    void final(void* out, std::size_t outLength) noexcept override;

private:
    zemtc::impl::BlockDigest<4, zemt_md5_compress, std::endian::little> m_message;
};

class SHA1 final : public MAC {
public:
    static constexpr Type TYPE = Type::SHA1;
    static constexpr std::size_t LENGTH = ZEMT_SHA1_DIGEST_SIZE;

    SHA1() noexcept : MAC(TYPE) {}
    SHA1(const SHA1&) = default;
    ~SHA1() override;

    std::size_t getLength() const noexcept override { return LENGTH; }
    void initialize() noexcept override;
    void update(const void* data, std::size_t length) override;
    /// Writes as much of the digest as there is room for, and starts a new message. Does nothing when the message has
    /// reached 2^64 bits.
    void final(void* out, std::size_t outLength) noexcept override;

private:
    zemtc::impl::BlockDigest<5, zemt_sha1_compress, std::endian::big> m_message;
    bool m_corrupted = false;  ///< The message is too long.
};

class SHA256 final : public MAC {
public:
    static constexpr Type TYPE = Type::SHA256;
    static constexpr std::size_t LENGTH = ZEMT_SHA256_DIGEST_SIZE;

    SHA256() noexcept : MAC(TYPE) {}
    SHA256(const SHA256&) = default;
    ~SHA256() override { reset(); }

    std::size_t getLength() const noexcept override { return LENGTH; }
    void initialize() noexcept override;
    void update(const void* data, std::size_t length) override;
    /// Writes the digest and leaves the object all zero. Does nothing at all without room for the whole digest.
    void final(void* out, std::size_t outLength) noexcept override;

    /// Makes the object all zero.
    void reset() noexcept;

    /// The state after the whole blocks of the message so far.
    std::span<const std::uint32_t, 8> chainingValues() const noexcept { return m_message.state; }

    /// Replaces `text` by the used bytes of `digest` in lower-case hexadecimal.
    static void getChecksumHex(const FixedSizeBuffer<LENGTH, false>& digest, zemtc::string& text,
                               zemtc::allocator& allocator);

private:
    zemtc::impl::BlockDigest<8, zemt_sha256_compress, std::endian::big> m_message;
};

}  // namespace Crypto::Primitive
