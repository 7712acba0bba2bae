#pragma once

#include <cstdint>

#include "zemt/random.hpp"

namespace BasisClient {

/// A source of repeatable pseudo-random numbers, for spreading load. Not fit for secrets; one thread at a time.
class Random {
public:
    Random() noexcept = default;
    explicit Random(std::int64_t seed) noexcept { sRand(seed); }

    /// Starts over from `seed`.
    void sRand(std::int64_t seed) noexcept { m_generator.sRand(seed); }

    std::uint32_t uRand0() noexcept { return m_generator.uRand0(); }

    zemtc::rng_mt& generator() noexcept { return m_generator; }

private:
    zemtc::rng_mt m_generator;
};

}  // namespace BasisClient
