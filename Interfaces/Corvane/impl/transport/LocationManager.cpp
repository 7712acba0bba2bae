#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/ConnectList.hpp"
#include "Interfaces/Corvane/impl/transport/HostList.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;
using SynchronizationClient::LockedScope;

LocationManager::LocationManager(Runtime& runtime)
    : m_allocator(runtime.global_allocator()),
      m_unreachable(m_allocator),
      m_systems(m_allocator),
      m_systemIndexByHostPort(m_allocator) {}

LocationManager::~LocationManager() = default;

template <class Function>
bool LocationManager::withSystem(std::uint32_t systemIndex, const Function& function) {
    const LockedScope scope(m_systemsLock);
    if (systemIndex == 0 || systemIndex > m_systems.size()) {
        return false;
    }
    function(*m_systems[systemIndex - 1]);
    return true;
}

// ---- Systems

std::uint32_t LocationManager::getSystemIndex(const LocationList& locations, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::getSystemIndex");
    const LockedScope scope(m_systemsLock);
    for (const zemtc::smart_ptr<Location>& location : locations) {
        const auto found = m_systemIndexByHostPort.find(location->hostPort());
        if (found != m_systemIndexByHostPort.end()) {
            return call.returns(found->second);
        }
    }
    return call.returns(0U);
}

std::uint32_t LocationManager::addSystem(const zemtc::smart_ptr<Location>& location, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::addSystem");
    const HostPort given = location->hostPort();
    const HostPort address(given.hostName.view(), given.port, m_allocator);

    LockedScope scope(m_systemsLock);
    if (const auto found = m_systemIndexByHostPort.find(address); found != m_systemIndexByHostPort.end()) {
        return call.returns(found->second);
    }
    m_systems.push_back(zemtc::make_smart<SystemInfo>(m_allocator, this, m_allocator));
    const auto systemIndex = static_cast<std::uint32_t>(m_systems.size());
    try {
        m_systemIndexByHostPort.insert(address, systemIndex);
    } catch (...) {
        m_systems.pop_back();
        throw;
    }
    scope.unlock();

    if (traceStream(tracer, Channel::METHOD_FATAL) != nullptr) {
        traceTopology(systemIndex, tracer);
    }
    return call.returns(systemIndex);
}

bool LocationManager::isVerified(std::uint32_t systemIndex) {
    return withSystem(systemIndex, [](const SystemInfo& /*system*/) {});
}

bool LocationManager::addOrUpdateTopology(std::uint32_t systemIndex, const TopologyRecords& records,
                                          const zemtc::smart_ptr<Location>& anchor, const EncodedString* databaseSID,
                                          bool& badTopology, bool& reportAsServerError, const char*& message,
                                          Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::addOrUpdateTopology");
    badTopology = false;
    bool changed = false;
    withSystem(systemIndex, [&](SystemInfo& system) {
        if (databaseSID != nullptr && !databaseSID->isEmpty()) {
            if (!system.hasLocations()) {
                system.setDatabaseSID(*databaseSID);
            } else if (*databaseSID != system.getDatabaseSID()) {
                TRACE_FORCED(tracer, DISTRIBUTION_ERROR,
                             "Received DBSID:" << *databaseSID << " does not match with existing topology DBSID:"
                                               << system.getDatabaseSID());
                system.forgetAll();
                changed = true;
                return;
            }
        }
        changed = system.addOrUpdateTopology(records, anchor, badTopology, reportAsServerError, message, tracer);
    });
    return call.returns(changed);
}

void LocationManager::clearTopology(std::uint32_t systemIndex, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::clearTopology");
    withSystem(systemIndex, [](SystemInfo& system) {
        if (system.hasLocations()) {
            system.forgetAll();
        }
    });
}

bool LocationManager::hasMultipleQSRSites(std::uint32_t systemIndex) {
    bool multiple = false;
    withSystem(systemIndex, [&](const SystemInfo& system) { multiple = system.hasMultipleQSRSites(); });
    return multiple;
}

void LocationManager::setMultipleQSRSites(std::uint32_t systemIndex, bool multiple) {
    withSystem(systemIndex, [&](SystemInfo& system) { system.setMultipleQSRSites(multiple); });
}

bool LocationManager::hasMultipleSMVRRoles(std::uint32_t systemIndex) {
    bool multiple = false;
    withSystem(systemIndex, [&](const SystemInfo& system) { multiple = system.hasMultipleSMVRRoles(); });
    return multiple;
}

void LocationManager::setMultipleSMVRRoles(std::uint32_t systemIndex, bool multiple) {
    withSystem(systemIndex, [&](SystemInfo& system) { system.setMultipleSMVRRoles(multiple); });
}

ServerSiteReplicaVolumeID LocationManager::getCoordinatorSiteReplicaVolumeID(std::uint32_t systemIndex) {
    ServerSiteReplicaVolumeID id(ServerSiteReplicaVolumeID::NO_VOLUME);
    withSystem(systemIndex, [&](const SystemInfo& system) { id = system.getCoordinatorSiteReplicaVolumeID(); });
    return id;
}

void LocationManager::getAddress(std::uint32_t systemIndex, const SiteTypeReplicaRoleVolumeID& target,
                                 zemtc::smart_ptr<Location>& location, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::getAddress");
    TRACE_LINE(tracer, METHOD_DEBUG,
               "systemIndex=" << systemIndex << zemtc::endl
                              << "siteTypeReplicaRoleVolumeId=" << target);
    withSystem(systemIndex, [&](const SystemInfo& system) { location = system.getLocation(target, tracer); });
}

void LocationManager::getAddressByIndex(std::uint32_t systemIndex, std::int32_t locationIndex,
                                        zemtc::smart_ptr<Location>& location, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::getAddressByIndex");
    TRACE_LINE(tracer, METHOD_DEBUG, "systemIndex=" << systemIndex << zemtc::endl << "locationIndex=" << locationIndex);
    withSystem(systemIndex, [&](const SystemInfo& system) {
        if (locationIndex >= 0 && static_cast<std::size_t>(locationIndex) < system.locations().size()) {
            location = system.locations()[locationIndex];
        }
    });
}

void LocationManager::getAllLocations(std::uint32_t systemIndex, LocationList& locations) {
    withSystem(systemIndex, [&](const SystemInfo& system) {
        locations.append(system.locations().begin(), system.locations().end());
    });
}

bool LocationManager::getLocationsList(std::uint32_t systemIndex, const EncodedString& preferredHost,
                                       LocationList& locations, Communication::Protocol::DistributionMode mode,
                                       Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::getLocationsList");
    TRACE_LINE(tracer, METHOD_DEBUG, "systemIndex=" << systemIndex << zemtc::endl << "preferredHost=" << preferredHost);

    zemtc::string text(m_allocator);
    preferredHost.convert(text, Corvane_StringEncodingType::Ascii);
    if (!parseLocations(locations, text, tracer) && !text.empty()) {
        return call.returns(false);
    }
    return call.returns(withSystem(systemIndex, [&](SystemInfo& system) {
        const SystemInfo::SiteType siteType =
            locations.empty() ? SystemInfo::SiteType::NONE
                              : system.getSiteTypeFromHost(locations.front()->getHostNameUsedForConnect(), tracer);
        system.getLocations(locations, mode, siteType, /*zulmMode=*/false, tracer);
    }));
}

zemtc::ostream& LocationManager::dumpTopology(zemtc::ostream& stream, std::uint32_t systemIndex) {
    withSystem(systemIndex, [&](const SystemInfo& system) {
        if (system.hasLocations()) {
            stream << system;
        }
    });
    return stream;
}

void LocationManager::dumpTopology(std::uint32_t systemIndex, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::dumpTopology");
    withSystem(systemIndex, [&](const SystemInfo& system) {
        if (!system.hasLocations()) {
            TRACE_LINE(tracer, METHOD_ERROR, "System Index Based Topology Not Found");
            return;
        }
        TRACE_LINE(tracer, METHOD_DEBUG, "System Index Based Topology:");
        if (zemtc::ostream* const stream = tracer != nullptr ? tracer->getTraceStreamer().getStream() : nullptr) {
            *stream << system;
        }
    });
}

void LocationManager::traceTopology(std::uint32_t systemIndex, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "LocationManager::traceTopology");
    if (forcedTraceStream(tracer, Channel::DISTRIBUTION_ERROR) != nullptr) {
        dumpTopology(systemIndex, tracer);
    }
}

// ---- Host lists and unreachable hosts

bool LocationManager::getPreferredLocations(const EncodedString& hostList, LocationList& locations, Tracer* tracer) {
    zemtc::string text(m_allocator);
    hostList.convert(text, Corvane_StringEncodingType::UTF8);
    return HostList::parse(text.c_str(), locations, m_allocator, tracer);
}

bool LocationManager::parseLocations(LocationList& locations, const zemtc::string& hostList, Tracer* tracer) {
    return HostList::parse(hostList.view(), locations, m_allocator, tracer);
}

bool LocationManager::addLocationToList(LocationList& locations, const char* address, std::size_t length,
                                        Tracer* tracer) {
    return HostList::addAddress({address, length}, locations, m_allocator, tracer);
}

void LocationManager::reorderUnreachableLocations(LocationList& locations, Tracer* tracer) const {
    const TracedCall call(streamerOf(tracer), "LocationManager::reorderUnreachableLocations");
    ConnectList(locations, *this, tracer).reorderUnreachable();
}

}  // namespace Corvane
