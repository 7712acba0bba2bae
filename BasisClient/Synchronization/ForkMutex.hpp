#pragma once

#include <atomic>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace SynchronizationClient {

/// While a thread holds it, the others wait when they fork, for up to five seconds. It is for set-ups that a child
/// could neither use half done nor begin anew, such as the loading of a library. Take it before their other locks.
SystemMutex& forkMutex() noexcept;

/// Returns the only object of its class, which is never destroyed: threads may outlive `main`. The first call makes it,
/// under the fork mutex. (A child that was forked while another thread makes a `static` object would wait for ever.)
template <class T, class... Arguments>
T& onlyInstance(Arguments&&... arguments) {
    static constinit std::atomic<T*> made = nullptr;
    if (made.load(std::memory_order_acquire) == nullptr) {
        const LockedScope noFork(forkMutex());
        static zemtc::impl::never_destroyed<T> instance(std::forward<Arguments>(arguments)...);
        made.store(&instance.value, std::memory_order_release);
    }
    return *made.load(std::memory_order_relaxed);
}

}  // namespace SynchronizationClient
