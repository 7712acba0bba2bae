#pragma once

#include "Crypto/Shared/Hash/HashCalculator.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"

namespace Crypto::Hash::OpenSSL {

/// After `final` it starts on a new message.
class HashCalculator final : public Hash::HashCalculator {
public:
    /// Throws `zemtc::runtime_error` for a type that the library doesn't have.
    HashCalculator(Provider::HashType type, const Provider::OpenSSL& api);

    using Hash::HashCalculator::final;
    using Hash::HashCalculator::update;
    void update(const std::uint8_t* data, std::size_t length) override;
    std::size_t final(std::uint8_t* out, std::size_t room) override;

private:
    void startIfNeeded();

    const Provider::OpenSSL& m_api;
    Provider::Owned<EVP_MD> m_digest;
    Provider::Owned<EVP_MD_CTX> m_context;
    bool m_isStarted = false;
};

}  // namespace Crypto::Hash::OpenSSL
