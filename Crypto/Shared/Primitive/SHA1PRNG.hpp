#pragma once

#include "Crypto/Shared/Primitive/HMAC.hpp"
#include "Crypto/Shared/Primitive/RNG.hpp"

namespace Crypto::Primitive {

/// A deterministic generator: HMAC_DRBG of NIST SP 800-90A over SHA-1, without reseed counter and additional input.
class SHA1PRNG final : public RNG {
public:
    SHA1PRNG() noexcept : RNG(Kind::SHA1PRNG) {}
    ~SHA1PRNG() override;

    /// A generator without a seed takes one from the entropy pool; it fails only when the pool has none, and then tries
    /// again the next time. The state moves on after every read, also one of no bytes.
    [[nodiscard]] bool read(void* out, std::size_t count) override;
    /// Discards the state and starts from this seed.
    bool setSeed(const void* seed, std::size_t length) override;

    /// As `setSeed`, but the generator doesn't count as seeded by it.
    void initialize(const void* seed, std::size_t length);
    /// Mixes data into the state.
    void addEntropy(const void* data, std::size_t length);

private:
    enum class SeedState : std::int32_t { NotSeeded = 0, SeededByCaller = 1, SeededFromPool = 2 };

    bool seedFromPool();
    void nextKey(std::uint8_t separator, const void* data, std::size_t length);
    void nextValue();

    SeedState m_seedState = SeedState::NotSeeded;
    std::uint8_t m_key[HMACSHA1::LENGTH]{};
    std::uint8_t m_value[HMACSHA1::LENGTH]{};
    HMACSHA1 m_hmac;
};

}  // namespace Crypto::Primitive
