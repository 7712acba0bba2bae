#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/refcounted.hpp"

namespace Crypto::Primitive {

/// A source of random bytes, used by one thread at a time.
class RNG : zemtc::non_copyable {
public:
    enum class Kind : std::int32_t { System = 1, SHA1PRNG = 2 };

    /// True when all bytes were produced. After false, none of them may be used.
    [[nodiscard]] virtual bool read(void* out, std::size_t count) = 0;
    /// True when the source has taken the seed.
    virtual bool setSeed(const void* seed, std::size_t length) = 0;
    virtual ~RNG() = default;

    Kind getKind() const noexcept { return m_kind; }

protected:
    explicit RNG(Kind kind) noexcept : m_kind(kind) {}

private:
    const Kind m_kind;
};

}  // namespace Crypto::Primitive
