#include "BasisClient/Execution/RunOnce.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace ExecutionClient {

using SynchronizationClient::LockedScope;
using SynchronizationClient::SystemMutex;

namespace {

constinit zemtc::impl::never_destroyed<SystemMutex> s_mutexStorage;
constexpr SystemMutex* s_pRunOnceMutex = &s_mutexStorage.value;

template <bool Checked>
void runLocked(void (*function)(void*), void* argument, std::atomic_ref<bool> done) {
    const LockedScope<SystemMutex, Checked> scope(*s_pRunOnceMutex);
    if (!done.load(std::memory_order_relaxed)) {
        function(argument);
        done.store(true);
    }
}

}  // namespace

void runOnceImpl(void (*function)(void*), void* argument, bool& done, bool checked) {
    (checked ? runLocked<true> : runLocked<false>)(function, argument, std::atomic_ref(done));
}

}  // namespace ExecutionClient
