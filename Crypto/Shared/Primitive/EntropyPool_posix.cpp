#include "Crypto/Shared/Primitive/EntropyPool.hpp"

#include <sys/random.h>

#include <ctime>
#include <utility>

#include "BasisClient/System/ProcessInformation.hpp"
#include "BasisClient/System/SystemCalls.hpp"

namespace Crypto::Primitive {

namespace UX = SystemClient::UX;

bool EntropyPool::hashSystemEntropy() {
    if (m_device == -1) {
        m_device = UX::open("/dev/random", O_RDONLY | O_NONBLOCK | O_CLOEXEC, 0);
    }
    // getrandom comes first because it needs no descriptor, and the pool is what is left when there are none.
    FixedSizeBuffer<SEED_SIZE, true> random;
    if (!std::cmp_equal(::getrandom(random.get_nc(), SEED_SIZE, GRND_NONBLOCK), SEED_SIZE) &&
        (m_device == -1 || !std::cmp_equal(UX::read(m_device, random.get_nc(), SEED_SIZE), SEED_SIZE))) {
        return false;
    }

    const std::int32_t process = SystemClient::ProcessInformation::getProcessID();
    const std::uint32_t user = UX::getuid();
    const std::int64_t now = std::time(nullptr);
    m_gatherer.update(random.get(), SEED_SIZE);
    m_gatherer.update(&process, sizeof(process));
    m_gatherer.update(&user, sizeof(user));
    m_gatherer.update(&now, sizeof(now));
    return true;
}

}  // namespace Crypto::Primitive
