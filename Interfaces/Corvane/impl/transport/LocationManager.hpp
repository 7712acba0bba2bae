#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/transport/SystemInfo.hpp"
#include "Interfaces/Corvane/impl/transport/UnreachableHosts.hpp"

namespace Corvane {

class Runtime;

/// An environment's memory of database systems and of hosts that could not be reached, shared by all its connections.
/// Safe from any thread. Every tracer may be null.
///
/// Systems are numbered from 1 and never removed. With any other index an operation does nothing, leaves its outputs
/// alone and returns false.
class LocationManager {
public:
    explicit LocationManager(Runtime& runtime);
    LocationManager(const LocationManager&) = delete;
    LocationManager& operator=(const LocationManager&) = delete;
    ~LocationManager();

    // ---- Systems

    /// Returns the system that was added with the first address of the list that is known; 0 when none is.
    std::uint32_t getSystemIndex(const LocationList& locations, Tracer* tracer);
    /// Returns the system that was added with this address, which is a new and empty one the first time.
    std::uint32_t addSystem(const zemtc::smart_ptr<Location>& location, Tracer* tracer);
    bool isVerified(std::uint32_t systemIndex);

    /// As `SystemInfo::addOrUpdateTopology`. A system that has locations and another `databaseSID` (which may be null
    /// or empty) is emptied instead, and the result is true.
    bool addOrUpdateTopology(std::uint32_t systemIndex, const TopologyRecords& records,
                             const zemtc::smart_ptr<Location>& anchor, const EncodedString* databaseSID,
                             bool& badTopology, bool& reportAsServerError, const char*& message, Tracer* tracer);
    void clearTopology(std::uint32_t systemIndex, Tracer* tracer);

    bool hasMultipleQSRSites(std::uint32_t systemIndex);
    void setMultipleQSRSites(std::uint32_t systemIndex, bool multiple);
    bool hasMultipleSMVRRoles(std::uint32_t systemIndex);
    void setMultipleSMVRRoles(std::uint32_t systemIndex, bool multiple);

    /// Returns an id without a volume for an unknown system.
    ServerSiteReplicaVolumeID getCoordinatorSiteReplicaVolumeID(std::uint32_t systemIndex);
    /// Sets `location` to the target's, or to none.
    void getAddress(std::uint32_t systemIndex, const SiteTypeReplicaRoleVolumeID& target,
                    zemtc::smart_ptr<Location>& location, Tracer* tracer);
    /// Leaves `location` alone for a position outside the system's list.
    void getAddressByIndex(std::uint32_t systemIndex, std::int32_t locationIndex, zemtc::smart_ptr<Location>& location,
                           Tracer* tracer);
    /// Appends the system's locations.
    void getAllLocations(std::uint32_t systemIndex, LocationList& locations);

    /// Appends the addresses of a host list, which may be empty, and turns `locations` into the connect list of the
    /// system. The site of the first address is preferred. After false, `locations` may hold some of the addresses.
    bool getLocationsList(std::uint32_t systemIndex, const EncodedString& preferredHost, LocationList& locations,
                          Communication::Protocol::DistributionMode mode, Tracer* tracer);

    zemtc::ostream& dumpTopology(zemtc::ostream& stream, std::uint32_t systemIndex);
    void dumpTopology(std::uint32_t systemIndex, Tracer* tracer);
    /// Dumps when the SQL or the distribution trace is on.
    void traceTopology(std::uint32_t systemIndex, Tracer* tracer);

    // ---- Host lists, as in HostList.hpp. The locations live in the runtime's allocator.

    bool getPreferredLocations(const EncodedString& hostList, LocationList& locations, Tracer* tracer);
    bool parseLocations(LocationList& locations, const zemtc::string& hostList, Tracer* tracer);
    bool addLocationToList(LocationList& locations, const char* address, std::size_t length, Tracer* tracer);

    // ---- Unreachable hosts

    bool isUnreachable(const HostPort& address) const { return m_unreachable.contains(address); }
    void addUnreachable(const HostPort& address, Tracer* tracer) { m_unreachable.add(address, tracer); }
    void removeUnreachable(const HostPort& address, Tracer* tracer) { m_unreachable.remove(address, tracer); }
    void traceUnreachable(zemtc::ostream& stream) const { m_unreachable.trace(stream); }
    /// Marks the locations of unreachable hosts and moves them to the end; otherwise the order stays.
    void reorderUnreachableLocations(LocationList& locations, Tracer* tracer) const;

private:
    /// Calls `function(system)` under the lock, and returns whether there is such a system.
    template <class Function>
    bool withSystem(std::uint32_t systemIndex, const Function& function);

    zemtc::allocator& m_allocator;
    UnreachableHosts m_unreachable;

    /// Guards the next two and all that is in the systems. No spin lock, since the systems write trace lines under it.
    /// It is taken before the lock of the unreachable hosts.
    SynchronizationClient::SystemMutex m_systemsLock;
    zemtc::vector<zemtc::smart_ptr<SystemInfo>> m_systems;
    zemtc::map<HostPort, std::uint32_t> m_systemIndexByHostPort;
};

}  // namespace Corvane
