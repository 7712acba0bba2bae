#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "zemt/map.hpp"
#include "zemt/set.hpp"

namespace Corvane {

class LocationManager;
class Tracer;

using LocationList = zemtc::vector<zemtc::smart_ptr<Location>>;
using TopologyRecords = zemtc::vector<TopologyUpdateRecord>;

/// What the client knows about the servers of one database system. The location manager keeps one for each system,
/// under its lock, and every connection one of its own. Not locked. Every tracer may be null.
class SystemInfo {
public:
    using SiteType = Communication::Protocol::SiteType;
    using SiteMap = zemtc::map<std::uint8_t, SiteType>;                            ///< By site id.
    using RoleMap = zemtc::map<std::uint32_t, Communication::Protocol::SMVRRole>;  ///< By the whole server id.

    /// Empty. The manager keeps the unreachable hosts, and must outlive the object.
    SystemInfo(LocationManager* locationManager, zemtc::allocator& allocator);
    SystemInfo(const SystemInfo&) = delete;
    SystemInfo& operator=(const SystemInfo&) = delete;

    /// Applies the records of one topology reply and returns whether the locations changed. `anchor` is the location
    /// of the session that received the reply: when it is an address of the connect string, the session's own server
    /// is from now on reached under that host name.
    ///
    /// Records that contradict each other set `badTopology` and `message`, and the result is false. The records before
    /// the refused one stay applied, and no location is removed.
    bool addOrUpdateTopology(const TopologyRecords& records, const zemtc::smart_ptr<Location>& anchor,
                             bool& badTopology, bool& reportAsServerError, const char*& message, Tracer* tracer);
    /// Applies one record and returns whether it added or changed a location.
    bool updateTopology(const TopologyUpdateRecord& record, Tracer* tracer);

    /// Return an empty pointer, and trace why, for volume 0 and for an unknown server.
    zemtc::smart_ptr<Location> getLocation(const SiteTypeReplicaRoleVolumeID& target, Tracer* tracer) const;
    zemtc::smart_ptr<Location> getLocation(const ServerSiteReplicaVolumeID& id, Tracer* tracer) const;
    bool isKnown(const SiteTypeReplicaRoleVolumeID& target) const noexcept;

    /// Returns the coordinator among the servers of that service, on the primary site and in the source system; an id
    /// that names nothing when there is none.
    ServerSiteReplicaVolumeID getCoordinatorSiteReplicaVolumeID(Communication::Protocol::ServiceType service) const;
    /// The same among the index servers, or else among the name servers.
    ServerSiteReplicaVolumeID getCoordinatorSiteReplicaVolumeID() const;

    /// Returns the site type of the server that has this name in any case, or `NONE`.
    SiteType getSiteTypeFromHost(const zemtc::string& hostName, Tracer* tracer) const;

    /// Turns the candidates in `list` into the list that a connect tries in order (see ConnectList.hpp).
    void getLocations(LocationList& list, Communication::Protocol::DistributionMode mode, SiteType requestedSiteType,
                      bool zulmMode, Tracer* tracer);

    /// In the order in which topologies have named them.
    const LocationList& locations() const noexcept { return m_locations; }
    bool hasLocations() const noexcept { return !m_locations.empty(); }
    void setLocations(const LocationList& locations);
    /// Removes that very object.
    void removeLocation(const zemtc::smart_ptr<Location>& location);
    /// Forgets locations, sites, roles and volumes; all else stays.
    void forgetAll() noexcept;

    const SiteMap& siteTypeBySiteID() const noexcept { return m_siteTypeBySiteID; }

    bool hasMultipleQSRSites() const noexcept { return m_multipleQSRSites; }
    void setMultipleQSRSites(bool multiple) noexcept { m_multipleQSRSites = multiple; }
    bool hasMultipleSMVRRoles() const noexcept { return m_multipleSMVRRoles; }
    void setMultipleSMVRRoles(bool multiple) noexcept { m_multipleSMVRRoles = multiple; }

    const EncodedString& getDatabaseSID() const noexcept { return m_databaseSID; }
    void setDatabaseSID(const EncodedString& sid) { m_databaseSID = sid; }

    void traceTopology(Tracer* tracer) const;
    /// Writes the table of the servers, and the unreachable hosts.
    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo& system);

private:
    friend struct SiteTypeReplicaRoleVolumeID;
    class Update;

    LocationManager* m_locationManager;
    LocationList m_locations;
    std::uint32_t m_rotationIndex = 0;  ///< Where the next connect list of connection distribution starts.
    bool m_multipleQSRSites = false;
    bool m_multipleSMVRRoles = false;
    // Every update rebuilds these three.
    SiteMap m_siteTypeBySiteID;
    RoleMap m_smvrRoleBySiteReplicaVolumeID;
    zemtc::set<std::uint32_t> m_volumeIDs;
    EncodedString m_databaseSID;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo& system);
zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo::SiteMap& sites);
zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo::RoleMap& roles);

/// Returns whether successive connects go round the servers: the modes CONNECTION and ALL.
constexpr bool distributesConnections(Communication::Protocol::DistributionMode mode) noexcept {
    return mode == Communication::Protocol::DistributionMode::CONNECTION ||
           mode == Communication::Protocol::DistributionMode::ALL;
}

}  // namespace Corvane
