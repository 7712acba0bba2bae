#include "Crypto/Shared/Primitive/SysRNG.hpp"

#include <utility>

#include "BasisClient/System/SystemCalls.hpp"

namespace Crypto::Primitive {

namespace UX = SystemClient::UX;

bool SysRNG::read(void* out, std::size_t count) {
    if (m_device == -1) {
        m_device = UX::open("/dev/urandom", O_RDONLY | O_NONBLOCK | O_CLOEXEC, 0);
    }
    if (m_device != -1 && std::cmp_equal(UX::read(m_device, out, count), count)) {
        return true;
    }
    closeDevice();
    return false;
}

void SysRNG::closeDevice() noexcept {
    if (m_device != -1) {
        UX::close(std::exchange(m_device, -1));
    }
}

}  // namespace Crypto::Primitive
