#include "BasisClient/Synchronization/Semaphore.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"

namespace SynchronizationClient {

void Semaphore::signal(unsigned count) noexcept {
    DIAGNOSE_ASSERT(count > 0);
    m_units.signal(count);
}

}  // namespace SynchronizationClient
