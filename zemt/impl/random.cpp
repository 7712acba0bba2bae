#include "zemt/random.hpp"

namespace zemtc {

double rng_48::dRand() noexcept {
    constexpr std::uint64_t multiplier = 0x2875A2E7B175;
    constexpr std::uint64_t stateMask = (std::uint64_t{1} << 48) - 1;
    constexpr std::uint64_t restart = 0x12875A2E7B174;  // a state of 0 would stay 0 for ever

    const std::uint64_t next = (static_cast<std::uint64_t>(state_) * multiplier) & stateMask;
    state_ = static_cast<std::int64_t>(next != 0 ? next : restart);
    return static_cast<double>((state_ >> 4) & 0x7FFFFFFF) * 0x1p-31;
}

void rng_mt::sRand(std::int64_t seed) noexcept {
    std::uint32_t next = static_cast<std::uint32_t>((seed >> 32) ^ seed) | 1;
    for (std::uint32_t& word : state_) {
        word = next;
        next *= 69069;
    }
    index_ = state_size - 1;
}

std::uint32_t rng_mt::reload_() noexcept {
    constexpr std::int64_t defaultSeed = 4357;
    constexpr std::size_t shift = 397;

    if (index_ > state_size) {
        sRand(defaultSeed);
    }
    index_ = 0;
    for (std::size_t k = 0; k < state_.size(); ++k) {
        const std::uint32_t y = (state_[k] & 0x80000000) | (state_[(k + 1) % state_.size()] & 0x7FFFFFFF);
        state_[k] = state_[(k + shift) % state_.size()] ^ (y >> 1) ^ ((y & 1) != 0 ? 0x9908B0DF : 0);
    }
    return temper_(state_[0]);
}

void rng_tmt::seed(std::uint64_t value) noexcept {
    status_ = {value ^ 0xFA051F4000000000, 0x58D02FFE006F0048};
    for (std::size_t i = 1; i <= 7; ++i) {
        const std::uint64_t previous = status_[(i - 1) % 2];
        status_[i % 2] ^= i + 6364136223846793005 * (previous ^ (previous >> 62));
    }
    // The full period needs one of the 127 significant bits set.
    if ((status_[0] << 1) == 0 && status_[1] == 0) {
        status_ = {'T', 'M'};
    }
}

}  // namespace zemtc
