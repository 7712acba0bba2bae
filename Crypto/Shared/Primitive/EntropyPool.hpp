#pragma once

#include <cstddef>
#include <cstdint>

#include "BasisClient/Synchronization/Mutex.hpp"
#include "Crypto/Shared/Primitive/SHA1PRNG.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace Crypto::Primitive {

/// The process-wide generator that seeds other generators. Safe from any thread, and never destroyed.
///
/// It delivers nothing that doesn't rest on the operating system's entropy: without that its operations return false,
/// and try again the next time. A forked child seeds its pool anew.
class EntropyPool {
public:
    static constexpr std::size_t SEED_SIZE = SHA1::LENGTH;

    /// The pool, seeded if that is possible.
    static EntropyPool& getInstance();

    /// Seeds the pool unless it has a seed of this process.
    bool initialize();
    [[nodiscard]] bool read(void* out, std::size_t count);

    /// Writes `SEED_SIZE` bytes: the digest of the operating system's random bytes and of facts about the process.
    [[nodiscard]] bool gatherEntropy(unsigned int* seed);

private:
    friend zemtc::impl::never_destroyed<EntropyPool>;
    EntropyPool() noexcept = default;

    /// The operating system's share of `gatherEntropy`: feeds `m_gatherer`. False when it has too little.
    bool hashSystemEntropy();

    SynchronizationClient::Mutex m_mutex{"Crypto/Shared/Primitive/EntropyPool", zemtc::quenda_component(7)};
    bool m_initialized = false;
    std::int32_t m_seededProcess = 0;
    std::int32_t m_device = -1;  ///< Stays open once it is, so that a later lack of descriptors does no harm.
    SHA1 m_gatherer;
    SHA1PRNG m_generator;  ///< Read only when seeded: else it would ask this pool.
};

}  // namespace Crypto::Primitive
