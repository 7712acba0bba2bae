#include "Crypto/Shared/Primitive/EntropyPool.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Crypto::Primitive {

using SynchronizationClient::LockedScope;

EntropyPool& EntropyPool::getInstance() {
    static zemtc::impl::never_destroyed<EntropyPool> pool;
    pool.value.initialize();  // a failure shows in the caller's next `initialize` or `read`
    return pool.value;
}

bool EntropyPool::initialize() {
    const LockedScope scope(m_mutex);
    const std::int32_t process = SystemClient::ProcessInformation::getProcessID();
    if (m_initialized && m_seededProcess == process) {
        return true;
    }
    unsigned int seed[SEED_SIZE / sizeof(unsigned int)];
    m_initialized = gatherEntropy(seed) && m_generator.setSeed(seed, sizeof(seed));
    m_seededProcess = process;
    InterfacesCommon::secureWipe(seed, sizeof(seed));
    return m_initialized;
}

bool EntropyPool::read(void* out, std::size_t count) {
    const LockedScope scope(m_mutex);
    return initialize() && m_generator.read(out, count);
}

bool EntropyPool::gatherEntropy(unsigned int* seed) {
    const LockedScope scope(m_mutex);
    m_gatherer.initialize();
    if (!hashSystemEntropy()) {
        return false;
    }
    m_gatherer.final(seed, SEED_SIZE);
    return true;
}

}  // namespace Crypto::Primitive
