#include "BasisClient/Container/FastRegistryLock.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Synchronization/SystemEvent.hpp"

namespace ContainerClient::impl {

using SynchronizationClient::SimpleSystemEvent;

void FastRegistryLockEvent::waitOnBarrier() noexcept {
    SimpleSystemEvent wakeUp(false, false);
    std::uintptr_t found = UNSET;
    if (m_barrier.compare_exchange_strong(found, reinterpret_cast<std::uintptr_t>(&wakeUp))) {
        wakeUp.wait();
        found = m_barrier.load();
    }
    if (found != SET) {
        DiagnoseClient::failAssertion("oldbarrier == (Synchronization::SimpleSystemEvent*) 1",
                                      "Invalid registry $reg$ state, expected cleared barrier, found $barrier$",
                                      zemtc::msgarg_ptr("barrier", reinterpret_cast<void*>(found)),
                                      zemtc::msgarg_ptr("reg", this));
    }
    m_barrier.store(UNSET);
}

void FastRegistryLockEvent::setBarrier() noexcept {
    const std::uintptr_t found = m_barrier.exchange(SET);
    if (found == SET) {
        DiagnoseClient::failAssertion(
            "barrier != (Synchronization::SimpleSystemEvent*) 1",
            "Invalid registry $reg$ state, expected unset or set barrier, found cleaned barrier",
            zemtc::msgarg_ptr("reg", this));
    }
    if (found != UNSET) {
        reinterpret_cast<SimpleSystemEvent*>(found)->set();
    }
}

}  // namespace ContainerClient::impl
