#include "BasisClient/Synchronization/SystemEvent.hpp"

#include <utility>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/impl/Countdown.hpp"

namespace SynchronizationClient {

using EventScope = LockedScope<SystemMutex, true>;

bool SystemEvent::set() noexcept {
    // Waking inside the mutex keeps the waiter, on whose stack the event may lie, from leaving before we are done.
    EventScope const scope(m_mutex);
    if (std::exchange(m_isSet, true)) {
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
    return std::exchange(m_isSet, false);
}

bool SystemEvent::isSet() const noexcept {
    EventScope const scope(m_mutex);
    return m_isSet;
}

bool SystemEvent::pass(std::uint64_t timeout, bool leaveSet) noexcept {
    EventScope const scope(m_mutex);
    impl::Countdown const countdown(timeout);
    while (!m_isSet) {
        auto const remaining = countdown.remaining();
        if (!remaining || m_changed.timedWait(m_mutex, *remaining)) {
            return true;
        }
    }
    m_isSet = leaveSet;
    return false;
}

}  // namespace SynchronizationClient
