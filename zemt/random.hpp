// Small deterministic pseudo-random generators. None is fit for secrets; an object is used by one thread at a time.
#pragma once

#include <array>
#include <cstdint>

namespace zemtc {

/// A multiplicative congruential generator of 48 bits.
class rng_48 {
public:
    void sRand(std::int64_t seed) noexcept { state_ = seed; }

    /// The next number in [0, 1), with 31 random bits.
    double dRand() noexcept;

private:
    std::int64_t state_ = 4711;
};

/// The Mersenne Twister MT19937 with the seeding of 1998, so `std::mt19937` gives other numbers for the same seed.
/// A generator that was never seeded behaves as with the seed 4357.
class rng_mt {
public:
    /// Folds the two halves of `seed` into one odd 32-bit number and starts over from it.
    void sRand(std::int64_t seed) noexcept;

    std::uint32_t uRand0() noexcept {
        return ++index_ >= state_size ? reload_() : temper_(state_[static_cast<std::size_t>(index_)]);
    }

    /// Renews all words of the state and returns the first number drawn from them.
    std::uint32_t reload_() noexcept;

private:
    static constexpr std::int32_t state_size = 624;

    static constexpr std::uint32_t temper_(std::uint32_t y) noexcept {
        y ^= y >> 11;
        y ^= (y << 7) & 0x9D2C5680;
        y ^= (y << 15) & 0xEFC60000;
        return y ^ (y >> 18);
    }

    std::array<std::uint32_t, state_size> state_{};
    std::int32_t index_ = state_size + 1;  ///< The word drawn last; above `state_size` until seeded.
};

/// The state of the 64-bit tiny Mersenne Twister (TinyMT64) and its seeding.
class rng_tmt {
public:
    void seed(std::uint64_t value) noexcept;

    const std::array<std::uint64_t, 2>& status() const noexcept { return status_; }

private:
    std::array<std::uint64_t, 2> status_{};
};

}  // namespace zemtc
