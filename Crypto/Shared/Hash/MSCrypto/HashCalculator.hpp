#pragma once

#include "Crypto/Shared/Hash/HashCalculator.hpp"
#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"

namespace Crypto::Hash::MSCrypto {

/// MD5, SHA-1 and SHA-2 over CNG. After `final` it starts on a new message.
class HashCalculator final : public Hash::HashCalculator {
public:
    /// Throws `zemtc::runtime_error` for any other type.
    explicit HashCalculator(Provider::HashType type);

    using Hash::HashCalculator::final;
    using Hash::HashCalculator::update;
    void update(const std::uint8_t* data, std::size_t length) override;
    std::size_t final(std::uint8_t* out, std::size_t room) override;

private:
    Provider::MSCrypto::CngAlgorithm m_algorithm;
    Provider::MSCrypto::CngHash m_hash;
};

}  // namespace Crypto::Hash::MSCrypto
