#include "BasisClient/Synchronization/SystemSemaphore.hpp"

#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;

bool SemaphoreBase::tryWait(std::uint64_t count) noexcept {
    for (std::uint64_t taken = 0; taken < count; ++taken) {
        if (!tryWait()) {
            signal(taken);
            return false;
        }
    }
    return true;
}

SystemTimedSemaphore::~SystemTimedSemaphore() {
    checkSystemCall(destroyNative(), Synchronization__ERR_SYS_SEM_DESTROY, "false");
}

bool SystemTimedSemaphore::isInUse() noexcept {
    if (!tryWait()) {
        return true;
    }
    signal();
    return false;
}

}  // namespace SynchronizationClient
