#include "Crypto/Shared/Primitive/SHA1PRNG.hpp"

#include <algorithm>

#include "Crypto/Shared/Primitive/EntropyPool.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Crypto::Primitive {

SHA1PRNG::~SHA1PRNG() {
    InterfacesCommon::secureWipe(m_key, sizeof(m_key));
    InterfacesCommon::secureWipe(m_value, sizeof(m_value));
}

bool SHA1PRNG::read(void* out, std::size_t count) {
    if (m_seedState == SeedState::NotSeeded && !seedFromPool()) {
        return false;
    }
    for (std::size_t done = 0; done < count; done += sizeof(m_value)) {
        nextValue();
        std::copy_n(m_value, std::min(sizeof(m_value), count - done), static_cast<std::uint8_t*>(out) + done);
    }
    nextKey(0x00, nullptr, 0);
    nextValue();
    return true;
}

bool SHA1PRNG::setSeed(const void* seed, std::size_t length) {
    m_seedState = SeedState::SeededByCaller;
    initialize(seed, length);
    return true;
}

void SHA1PRNG::initialize(const void* seed, std::size_t length) {
    std::ranges::fill(m_key, 0x00);
    std::ranges::fill(m_value, 0x01);
    addEntropy(seed, length);
}

void SHA1PRNG::addEntropy(const void* data, std::size_t length) {
    nextKey(0x00, data, length);
    nextValue();
    nextKey(0x01, data, length);
    nextValue();
}

bool SHA1PRNG::seedFromPool() {
    FixedSizeBuffer<EntropyPool::SEED_SIZE, true> seed;
    if (!EntropyPool::getInstance().read(seed.get_nc(), seed.size_reserved())) {
        return false;
    }
    initialize(seed.get(), seed.size_reserved());
    m_seedState = SeedState::SeededFromPool;
    return true;
}

/// K = HMAC(K, V | separator | data)
void SHA1PRNG::nextKey(std::uint8_t separator, const void* data, std::size_t length) {
    m_hmac.initialize(m_key, sizeof(m_key));
    m_hmac.update(m_value, sizeof(m_value));
    m_hmac.update(&separator, sizeof(separator));
    if (length != 0) {
        m_hmac.update(data, length);
    }
    m_hmac.final(m_key, sizeof(m_key));
}

/// V = HMAC(K, V)
void SHA1PRNG::nextValue() {
    m_hmac.initialize(m_key, sizeof(m_key));
    m_hmac.update(m_value, sizeof(m_value));
    m_hmac.final(m_value, sizeof(m_value));
}

}  // namespace Crypto::Primitive
