#include "Interfaces/Corvane/impl/transport/ConnectList.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;

const void* addressOf(const zemtc::smart_ptr<Location>& location) noexcept {
    return location.get();
}

/// Whether a server that the application has not named may take the connect.
bool joins(const Location& server, const SystemInfo& system, const ConnectList::Wish& wish) {
    if (!wish.distributesConnections && !(wish.zulmMode && (server.isCoordinator() || server.isStandby()))) {
        return false;
    }
    const bool siteFits =
        wish.siteType == SiteType::NONE ? !system.hasMultipleQSRSites() : server.siteType() == wish.siteType;
    const ServiceType service = server.serviceType();
    return siteFits && server.smvrRole() != SMVRRole::REPLICA &&
           (service == ServiceType::NAME || service == ServiceType::INDEX);
}

}  // namespace

/// A stable partition that asks about every entry once.
template <class Predicate>
void ConnectList::moveToEnd(const Predicate& isUnreachable) {
    auto entry = m_list.begin();
    for (std::size_t left = m_list.size(); left != 0; --left) {
        if (isUnreachable(**entry)) {
            TRACE_LINE(m_tracer, METHOD_WARNING,
                       "moving unreachable location " << addressOf(*entry) << " with "
                                                      << (*entry)->siteReplicaVolumeID() << " to end of location list");
            std::rotate(entry, entry + 1, m_list.end());
        } else {
            ++entry;
        }
    }
}

void ConnectList::build(const SystemInfo& system, const Wish& wish, std::uint32_t& rotationIndex) {
    trace("locations passed in:");

    LocationList unreachable(m_list.get_allocator());
    for (const zemtc::smart_ptr<Location>& server : system.locations()) {
        if (!matchCandidate(*server, wish, unreachable) && joins(*server, system, wish)) {
            addServer(server, wish, unreachable);
        }
    }
    moveToEnd([&](const Location& entry) { return !entry.isReachable() || m_manager.isUnreachable(entry.hostPort()); });
    m_list.append(unreachable.begin(), unreachable.end());

    if (wish.distributesConnections && !wish.zulmMode && m_list.size() >= 2) {
        rotate(rotationIndex);
    }
    trace("locations returned:");
}

void ConnectList::reorderUnreachable() {
    trace("in order list of locations passed in:");
    moveToEnd([&](Location& entry) {
        const bool unreachable = m_manager.isUnreachable(entry.hostPort());
        if (unreachable) {
            entry.setReachable(false);
        }
        return unreachable;
    });
    trace("in order list of locations returned:");
}

/// Places the entry that stands for `server`, and returns whether the list had one.
bool ConnectList::matchCandidate(Location& server, const Wish& wish, LocationList& unreachable) {
    const auto entry = std::find_if(m_list.begin(), m_list.end(), [&](const zemtc::smart_ptr<Location>& candidate) {
        return server.isSameTarget(candidate->hostPort());
    });
    if (entry == m_list.end()) {
        return false;
    }

    if (m_manager.isUnreachable((*entry)->hostPort())) {
        server.setReachable(false);
    }
    const bool reachable = server.isReachable();
    (*entry)->setReachable(reachable);
    if (!reachable) {
        TRACE_LINE(m_tracer, METHOD_WARNING, "moving unreachable location " << addressOf(*entry) << " to end ");
        unreachable.push_back(*entry);
        m_list.erase(entry);
    } else if (wish.zulmMode && server.isCoordinator()) {
        TRACE_LINE(m_tracer, METHOD_DEBUG,
                   "moving coordinator location " << addressOf(*entry) << " to begining for ZULM mode ");
        std::rotate(m_list.begin(), entry, entry + 1);
    }
    return true;
}

void ConnectList::addServer(const zemtc::smart_ptr<Location>& server, const Wish& wish, LocationList& unreachable) {
    if (!server->isReachable()) {
        TRACE_LINE(m_tracer, METHOD_DEBUG,
                   "adding additional unreachable location " << addressOf(server) << " to unreachableLocationsToAdd");
        unreachable.push_back(server);
    } else if (wish.zulmMode && server->isCoordinator()) {
        TRACE_LINE(m_tracer, METHOD_DEBUG,
                   "adding coordinator location " << addressOf(server) << " to begining for ZULM mode ");
        m_list.insert(m_list.begin(), server);
    } else {
        TRACE_LINE(m_tracer, METHOD_DEBUG, "adding additional reachable location " << addressOf(server) << " to end");
        m_list.push_back(server);
    }
}

void ConnectList::rotate(std::uint32_t& rotationIndex) {
    std::uint32_t start = rotationIndex < m_list.size() ? rotationIndex : 0;
    if (m_list[start]->isStandby()) {
        start = (start + 1) % m_list.size();
    }
    std::rotate(m_list.begin(), m_list.begin() + start, m_list.end());
    rotationIndex = start + 1;
}

void ConnectList::trace(const char* heading) const {
    if (zemtc::ostream* const stream = traceStream(m_tracer, Channel::METHOD_DEBUG)) {
        *stream << heading << zemtc::endl;
        for (const zemtc::smart_ptr<Location>& entry : m_list) {
            *stream << "l=" << addressOf(entry) << zemtc::endl;
        }
    }
}

}  // namespace Corvane
