#include "BasisClient/Synchronization/SystemEvent.hpp"

#include "BasisClient/Synchronization/Countdown.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"

namespace SynchronizationClient {

using EventScope = LockedScope<SystemMutex, true>;

/// Called with the mutex. Returns whether the state was another.
inline bool SystemEvent::change(bool isSet) noexcept {
    const bool wasSet = looksSet();
    m_isSet.store(isSet, std::memory_order_relaxed);
    return wasSet != isSet;
}

bool SystemEvent::set() noexcept {
    // Waking inside the mutex keeps the waiter, on whose stack the event may lie, from leaving before we are done.
    const EventScope scope(m_mutex);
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
    const EventScope scope(m_mutex);
    return change(false);
}

bool SystemEvent::isSet() const noexcept {
    const EventScope scope(m_mutex);
    return looksSet();
}

bool SystemEvent::pass(std::uint64_t timeout, bool leaveSet) noexcept {
    const EventScope scope(m_mutex);
    const Countdown countdown(timeout);
    while (!looksSet()) {
        const auto remaining = countdown.remaining();
        if (!remaining || m_changed.timedWait(m_mutex, *remaining)) {
            return true;
        }
    }
    change(leaveSet);
    return false;
}

}  // namespace SynchronizationClient
