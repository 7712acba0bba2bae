#include "BasisClient/Synchronization/ForkMutex.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace SynchronizationClient {

SystemMutex& forkMutex() noexcept {
    static constinit zemtc::impl::never_destroyed<SystemMutex> mutex;  // for no fork, but those who hold it rely on it
    return mutex.value;
}

}  // namespace SynchronizationClient
