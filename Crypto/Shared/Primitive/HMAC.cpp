#include "Crypto/Shared/Primitive/HMAC.hpp"

#include <algorithm>

#include "interfaces-common/SecureWipe.hpp"

namespace Crypto::Primitive {

zemtc::auto_ptr<HMAC> HMAC::create(Type type, zemtc::allocator& allocator) {
    switch (type) {
    case Type::MD5: return zemtc::make_auto<HMACMD5>(allocator);
    case Type::SHA1: return zemtc::make_auto<HMACSHA1>(allocator);
    case Type::SHA256: return zemtc::make_auto<HMACSHA256>(allocator);
    }
    return nullptr;
}

template <class Hash>
void HMACOver<Hash>::initialize(const void* key, std::size_t keyLength) {
    constexpr std::uint8_t INNER_PAD = 0x36;
    constexpr std::uint8_t OUTER_PAD = 0x5C;

    std::uint8_t block[MAC::BLOCK_SIZE]{};
    if (keyLength > sizeof(block)) {
        m_inner.initialize();
        m_inner.update(key, keyLength);
        m_inner.final(block, LENGTH);
    } else if (key != nullptr) {
        std::copy_n(static_cast<const std::uint8_t*>(key), keyLength, block);
    }

    const auto start = [&block](Hash& hash, std::uint8_t mask) {
        for (std::uint8_t& byte : block) {
            byte ^= mask;
        }
        hash.initialize();
        hash.update(block, sizeof(block));
    };
    start(m_inner, INNER_PAD);
    start(m_outer, INNER_PAD ^ OUTER_PAD);
    InterfacesCommon::secureWipe(block, sizeof(block));
}

template <class Hash>
void HMACOver<Hash>::final(void* out, std::size_t outLength) {
    std::uint8_t digest[LENGTH]{};
    m_inner.final(digest, LENGTH);
    m_outer.update(digest, LENGTH);
    m_outer.final(digest, LENGTH);
    std::copy_n(digest, std::min(outLength, LENGTH), static_cast<std::uint8_t*>(out));
    InterfacesCommon::secureWipe(digest, LENGTH);
}

template class HMACOver<MD5>;
template class HMACOver<SHA1>;
template class HMACOver<SHA256>;

}  // namespace Crypto::Primitive
