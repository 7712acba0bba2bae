#include "Crypto/Shared/Primitive/Pbkdf2HmacSha256.hpp"

#include <algorithm>

#include "Crypto/Shared/Primitive/HMAC.hpp"
#include "interfaces-common/SecureWipe.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Primitive {
namespace {

using zemtc::impl::storeBigEndian;

constexpr std::size_t DIGEST_SIZE = SHA256::LENGTH;

void checkArguments(const Buffer& salt, std::size_t outputSize, std::size_t rounds) {
    constexpr std::uint64_t LONGEST_KEY = std::uint64_t{UINT32_MAX} * DIGEST_SIZE;
    if (outputSize > LONGEST_KEY) {
        zemtc::raise<zemtc::invalid_argument>("derived key too long: $size$ > $max$",
                                              zemtc::message_argument("size", outputSize),
                                              zemtc::message_argument("max", LONGEST_KEY));
    }
    if (salt.get() == nullptr || salt.empty()) {
        zemtc::raise<zemtc::invalid_argument>("salt is empty");
    }
    if (rounds == 0) {
        zemtc::raise<zemtc::invalid_argument>("rounds must be at least one");
    }
    if (outputSize == 0) {
        zemtc::raise<zemtc::invalid_argument>("outputSize must be set");
    }
}

/// One block of the key: U1 ^ U2 ^ ..., where each U is the HMAC of the one before.
///
/// Both hashes of such an HMAC take a block of padded key and then a digest. The states after the key blocks are the
/// same in every round, and so is the padding after the digest, which leaves two compressions a round.
class KeyBlock {
public:
    /// `salted` has taken in the key and the salt.
    KeyBlock(HMACSHA256 salted, std::uint32_t index) {
        std::uint8_t indexBytes[sizeof(index)];
        storeBigEndian(indexBytes, index);
        salted.update(indexBytes, sizeof(indexBytes));
        salted.final(m_block, DIGEST_SIZE);
        std::copy_n(m_block, DIGEST_SIZE, m_sum);

        m_block[DIGEST_SIZE] = 0x80;
        storeBigEndian<std::uint64_t>(std::end(m_block) - sizeof(std::uint64_t), (MAC::BLOCK_SIZE + DIGEST_SIZE) * 8);
    }

    ~KeyBlock() { InterfacesCommon::secureWipe(this, sizeof(*this)); }

    void addRound(const HMACSHA256& keyed) noexcept {
        hashBehind(keyed.inner());
        hashBehind(keyed.outer());
        for (std::size_t i = 0; i < DIGEST_SIZE; ++i) {
            m_sum[i] ^= m_block[i];
        }
    }

    const std::uint8_t* bytes() const noexcept { return m_sum; }

private:
    /// Replaces the digest in the block by the hash of `keyBlock` and that digest.
    void hashBehind(const SHA256& keyBlock) noexcept {
        std::ranges::copy(keyBlock.chainingValues(), m_state);
        zemt_sha256_compress(m_state, m_block, 1);
        for (std::size_t i = 0; i < std::size(m_state); ++i) {
            storeBigEndian(m_block + i * sizeof(*m_state), m_state[i]);
        }
    }

    std::uint8_t m_block[MAC::BLOCK_SIZE]{};  ///< The latest U with its padding.
    std::uint8_t m_sum[DIGEST_SIZE]{};
    std::uint32_t m_state[8]{};
};

}  // namespace

void Pbkdf2HmacSha256::getDerivedKey(const Buffer& password, const Buffer& salt, std::size_t outputSize,
                                     std::size_t rounds, Buffer& out) {
    checkArguments(salt, outputSize, rounds);

    HMACSHA256 keyed;
    keyed.initialize(password.get(), password.size_used());
    HMACSHA256 salted(keyed);
    salted.update(salt.get(), salt.size_used());

    out.clear();
    out.resize(outputSize);
    std::fill_n(out.getWritable(), out.size_reserved(), 0);

    for (std::uint32_t index = 1; out.size_used() < outputSize; ++index) {
        KeyBlock block(salted, index);
        for (std::size_t round = 1; round < rounds; ++round) {
            block.addRound(keyed);
        }
        out.append(block.bytes(), std::min(DIGEST_SIZE, outputSize - out.size_used()));
    }
}

}  // namespace Crypto::Primitive
