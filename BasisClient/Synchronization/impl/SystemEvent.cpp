#include "BasisClient/Synchronization/SystemEvent.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/impl/Countdown.hpp"

namespace SynchronizationClient {

using EventScope = LockedScope<SystemMutex, true>;

/// Called with the mutex. Returns whether the state was another.
inline bool SystemEvent::change(bool isSet) noexcept {
    bool const wasSet = looksSet();
    m_isSet.store(isSet, std::memory_order_relaxed);
    return wasSet != isSet;
}

bool SystemEvent::set() noexcept {
    // Waking inside the mutex keeps the waiter, on whose stack the event may lie, from leaving before we are done.
    EventScope const scope(m_mutex);
    if (!change(true)) {
        return false;
    }
    if (m_manualReset) {
        m_changed.broadcast();
    } else {
        m_changed.signal();
    }
    return true;
}

bool SystemEvent::reset() noexcept {
    EventScope const scope(m_mutex);
    return change(false);
}

bool SystemEvent::isSet() const noexcept {
    EventScope const scope(m_mutex);
    return looksSet();
}

bool SystemEvent::pass(std::uint64_t timeout, bool leaveSet) noexcept {
    EventScope const scope(m_mutex);
    impl::Countdown const countdown(timeout);
    while (!looksSet()) {
        auto const remaining = countdown.remaining();
        if (!remaining || m_changed.timedWait(m_mutex, *remaining)) {
            return true;
        }
    }
    change(leaveSet);
    return false;
}

}  // namespace SynchronizationClient
