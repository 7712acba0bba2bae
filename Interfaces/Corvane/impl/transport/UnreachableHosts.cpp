#include "Interfaces/Corvane/impl/transport/UnreachableHosts.hpp"

#include <algorithm>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using SynchronizationClient::LockedScope;

bool UnreachableHosts::contains(const HostPort& address) const {
    const LockedScope scope(m_lock);
    return std::find(m_addresses.begin(), m_addresses.end(), address) != m_addresses.end();
}

void UnreachableHosts::add(const HostPort& address, Tracer* tracer) {
    const InterfacesCommon::TracedCall call(streamerOf(tracer), "LocationManager::addUnreachable");
    LockedScope scope(m_lock);
    if (contains(address)) {
        return;
    }
    m_addresses.emplace_back(address.hostName.view(), address.port, m_addresses.get_allocator());
    scope.unlock();
    TRACE_LINE(tracer, METHOD_DEBUG, "Adding unreachable " << address);
}

void UnreachableHosts::remove(const HostPort& address, Tracer* tracer) {
    const InterfacesCommon::TracedCall call(streamerOf(tracer), "LocationManager::removeUnreachable");
    LockedScope scope(m_lock);
    const auto found = std::find(m_addresses.begin(), m_addresses.end(), address);
    if (found == m_addresses.end()) {
        return;
    }
    m_addresses.erase(found);
    scope.unlock();
    TRACE_LINE(tracer, METHOD_DEBUG, "Removing unreachable " << address);
}

void UnreachableHosts::trace(zemtc::ostream& stream) const {
    LockedScope scope(m_lock);
    const zemtc::vector<HostPort> addresses(m_addresses);
    scope.unlock();

    if (addresses.empty()) {
        return;
    }
    stream << "Unreachable locations: ";
    for (const HostPort& address : addresses) {
        stream << address << ' ';
    }
    stream << zemtc::endl;
}

}  // namespace Corvane
