#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "zemt/refcounted.hpp"

namespace Crypto::Hash {

/// A digest in the making, as a provider implements it. Used by one thread at a time.
class HashCalculator : zemtc::non_copyable {
public:
    virtual ~HashCalculator() = default;

    virtual void update(const std::uint8_t* data, std::size_t length) = 0;
    /// Returns the number of bytes written.
    virtual std::size_t final(std::uint8_t* out, std::size_t room) = 0;

    void update(const Buffer& data) { update(data.get(), data.size_used()); }
    /// Writes the digest after the used bytes, where the caller has reserved `getLength()` bytes, and marks it used.
    void final(Buffer& out);

    /// The size of the digest in bytes. Raises `zemtc::runtime_error` for an unknown hash type.
    std::size_t getLength() const;

protected:
    explicit HashCalculator(Provider::HashType hashType) noexcept : m_hashType(hashType) {}

    const Provider::HashType m_hashType;
};

}  // namespace Crypto::Hash
