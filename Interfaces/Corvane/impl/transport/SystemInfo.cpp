#include "Interfaces/Corvane/impl/transport/SystemInfo.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/ConnectList.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::DistributionMode;
using Communication::Protocol::ServiceType;
using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;
using InterfacesCommon::TracedCall;
using ServerID = ServerSiteReplicaVolumeID;

/// All of a server's id but the replica number.
constexpr std::uint32_t SITE_AND_VOLUME = 0xFF0FFFFF;

template <class Predicate>
zemtc::smart_ptr<Location> findLocation(const LocationList& locations, const Predicate& matches) {
    for (const zemtc::smart_ptr<Location>& location : locations) {
        if (matches(*location)) {
            return location;
        }
    }
    return nullptr;
}

/// The look-up of a server that a statement is routed to.
template <class Name, class Predicate>
zemtc::smart_ptr<Location> findDestination(const LocationList& locations, std::uint32_t volume, const char* kind,
                                           const Name& name, Tracer* tracer, const Predicate& matches) {
    if (volume == 0) {
        TRACE_FORCED(tracer, DISTRIBUTION_ERROR,
                     "SERVER INTERNAL ERROR: THE SERVER ASKED THE CLIENT TO ROUTE TO VOLUMEID 0");
        if (tracer != nullptr) {
            tracer->flushTrace();
        }
        return nullptr;
    }
    zemtc::smart_ptr<Location> location = findLocation(locations, matches);
    if (!location) {
        TRACE_FORCED(tracer, DISTRIBUTION_ERROR,
                     "THE SERVER ASKED THE CLIENT TO ROUTE TO UNKNOWN " << kind << " of " << name);
    }
    return location;
}

bool describes(const TopologyUpdateRecord& record, const Location& location) noexcept {
    return record.siteReplicaVolumeID == location.siteReplicaVolumeID() && record.siteType == location.siteType() &&
           record.smvrRole == location.smvrRole();
}

/// Writes a column of the topology table, aligned to the right, and the blank after it.
template <class Value>
void writeColumn(zemtc::ostream& stream, const Value& value, std::size_t width) {
    zemtc::buffer_stream<32> text;
    text << value;
    for (std::size_t length = text.size(); length < width; ++length) {
        stream << ' ';
    }
    stream << text.view() << ' ';
}

void writeNumberColumn(zemtc::ostream& stream, std::uint32_t number, std::uint32_t none, std::string_view noneText) {
    if (number == none) {
        stream << noneText << ' ';
    } else {
        writeColumn(stream, number, noneText.size());
    }
}

/// `letters` stand for 0, for 1, and for anything else.
template <class Enum>
char letterOf(Enum value, const char (&letters)[4]) noexcept {
    return letters[std::min(static_cast<std::uint32_t>(value), 2U)];
}

void writeRow(zemtc::ostream& stream, const Location& location) {
    const ServerID id = location.siteReplicaVolumeID();
    const HostPort address = location.hostPort();
    writeColumn(stream, letterOf(location.siteType(), "NPS"), 3);
    writeNumberColumn(stream, id.site(), ServerID::NO_SITE, "XXXX");
    writeColumn(stream, letterOf(location.smvrRole(), "NSR"), 4);
    writeNumberColumn(stream, id.replica(), ServerID::NO_REPLICA, "XX ");
    writeNumberColumn(stream, id.volume(), ServerID::NO_VOLUME, "XXXXXXXXX");
    stream << (location.isCoordinator() ? "X " : "  ") << (location.isStandby() ? "X " : "  ");
    writeColumn(stream, address.port, 7);
    writeColumn(stream, location.serviceType(), 7);
    if (const zemtc::string path = location.webSocketURLPath(); !path.empty()) {
        stream << "ws://" << address << path;
    } else {
        stream << address.hostName;
    }
    if (const zemtc::string name = location.networkHostName(); !name.empty()) {
        stream << '(' << name << ')';
    }
    stream << ' ' << static_cast<const void*>(&location);
}

}  // namespace

/// Applies the records of one reply to a system, and checks on the way that they agree with each other.
class SystemInfo::Update {
public:
    Update(SystemInfo& system, const TopologyRecords& records, Tracer* tracer)
        : m_system(system), m_records(records), m_tracer(tracer), m_siteVolumes(records.get_allocator()) {}

    /// Returns false when the records are refused.
    bool run(const Location& anchor) {
        m_system.m_siteTypeBySiteID.clear();
        m_system.m_smvrRoleBySiteReplicaVolumeID.clear();
        m_system.m_volumeIDs.clear();
        const auto applies = [this](const TopologyUpdateRecord& record) { return apply(record); };
        if (!std::all_of(m_records.begin(), m_records.end(), applies) || !checkSites() || !checkReplicas()) {
            return false;
        }
        // After a takeover the own id names a stale location as well, so that has to go first.
        removeStaleLocations();
        nameOwnLocation(anchor);
        return true;
    }

    bool changed = false;
    bool reportAsServerError = true;
    const char* message = nullptr;

private:
    template <class... Details>
    bool refuse(const char* text, const Details&... details) {
        message = text;
        if (zemtc::ostream* const stream = forcedTraceStream(m_tracer, Channel::DISTRIBUTION_ERROR)) {
            *stream << "SERVER INTERNAL ERROR: " << text;
            static_cast<void>((*stream << ... << details));
            *stream << zemtc::endl;
        }
        return false;
    }

    template <class Value>
    bool any(Value TopologyUpdateRecord::*field, Value value) const {
        return std::any_of(m_records.begin(), m_records.end(),
                           [&](const TopologyUpdateRecord& record) { return record.*field == value; });
    }
    bool any(SiteType siteType) const { return any(&TopologyUpdateRecord::siteType, siteType); }
    bool any(SMVRRole role) const { return any(&TopologyUpdateRecord::smvrRole, role); }

    bool apply(const TopologyUpdateRecord& record) {
        const ServerID id = record.siteReplicaVolumeID;
        if (record.isOwn) {
            if (m_own != nullptr) {
                return refuse("Server sent topology with multiple own records");
            }
            m_own = &record;
        }
        if (!id.isValid()) {
            return refuse("Server sent topology with invalid SiteReplicaVolumeID");
        }
        // Statements are never routed to volume 0, so it may have several servers.
        const auto role = m_system.m_smvrRoleBySiteReplicaVolumeID.insert(id.value(), record.smvrRole);
        if (!role.second && id.volume() != 0) {
            return refuse("Server sent topology with duplicate SiteReplicaVolumeID", " of ", id);
        }
        role.first->second = record.smvrRole;
        m_system.m_volumeIDs.insert(id.volume());
        m_siteVolumes.insert(id.value() & SITE_AND_VOLUME);

        const auto site = m_system.m_siteTypeBySiteID.insert(static_cast<std::uint8_t>(id.site()), record.siteType);
        if (site.first->second != record.siteType) {
            return refuse("Server topology has multiple siteTypes for siteID", " ", id.site());
        }
        changed |= m_system.updateTopology(record, m_tracer);
        return true;
    }

    bool checkSites() {
        const SiteMap& sites = m_system.m_siteTypeBySiteID;
        const bool hasPrimary = any(SiteType::PRIMARY);
        const bool hasSecondary = any(SiteType::SECONDARY);
        if (hasPrimary || hasSecondary) {
            TRACE_LINE(m_tracer, DISTRIBUTION_INFO, "SITE ID TO SITE TYPE MAP IS: " << sites);
        }
        if (sites.size() != 1 && sites.size() != 2) {
            return refuse("Server topology must have 1 or 2 unique site ids", " but has ", sites.size());
        }
        if (sites.size() == 2 && !(hasPrimary && hasSecondary)) {
            reportAsServerError = !(hasSecondary && any(SiteType::NONE));
            return refuse("Server topology has 2 site ids but the site types are NOT Primary and Secondary");
        }
        return true;
    }

    /// A volume of a site stands alone, or as a source with its replica.
    bool checkReplicas() {
        if (any(SMVRRole::SOURCE) || any(SMVRRole::REPLICA)) {
            if (zemtc::ostream* const stream = traceStream(m_tracer, Channel::DISTRIBUTION_INFO)) {
                *stream << "SITE REPLICA VOLUME ID TO SMVR ROLE MAP IS:" << zemtc::endl
                        << m_system.m_smvrRoleBySiteReplicaVolumeID;
            }
        }
        if (m_siteVolumes.size() == m_records.size()) {
            return true;
        }
        return std::all_of(m_siteVolumes.begin(), m_siteVolumes.end(),
                           [this](std::uint32_t key) { return ServerID(key).volume() == 0 || checkPair(key); });
    }

    bool checkPair(std::uint32_t siteVolume) {
        int count = 0;
        bool hasSource = false;
        bool hasReplica = false;
        for (const TopologyUpdateRecord& record : m_records) {
            if ((record.siteReplicaVolumeID.value() & SITE_AND_VOLUME) == siteVolume) {
                ++count;
                hasSource |= record.smvrRole == SMVRRole::SOURCE;
                hasReplica |= record.smvrRole == SMVRRole::REPLICA;
            }
        }
        if (count > 2) {
            return refuse("Server sent topology with more than two replication ids for SiteVolumeID", " ",
                          ServerID(siteVolume));
        }
        if (count == 2 && !(hasSource && hasReplica)) {
            return refuse(
                "Server sent topology with two replication ids for SiteVolumeID but their roles are not "
                "Source and Replica",
                " ", ServerID(siteVolume));
        }
        return true;
    }

    /// The addresses of a connect string have no id, and stay.
    void removeStaleLocations() {
        const auto isStale = [this](const zemtc::smart_ptr<Location>& location) {
            return location->siteReplicaVolumeID().isValid() &&
                   std::none_of(m_records.begin(), m_records.end(), [&](const TopologyUpdateRecord& record) {
                       return describes(record, *location) && record.serviceType == location->serviceType();
                   });
        };
        LocationList& locations = m_system.m_locations;
        const auto firstStale = std::remove_if(locations.begin(), locations.end(), isStale);
        changed |= firstStale != locations.end();
        locations.erase(firstStale, locations.end());
    }

    void nameOwnLocation(const Location& anchor) {
        if (m_own == nullptr || anchor.siteReplicaVolumeID().isValid()) {
            return;
        }
        if (const zemtc::smart_ptr<Location> own = m_system.getLocation(m_own->siteReplicaVolumeID, m_tracer)) {
            own->setNetworkHostName(anchor.hostPort().hostName.view());
        }
    }

    SystemInfo& m_system;
    const TopologyRecords& m_records;
    Tracer* m_tracer;
    const TopologyUpdateRecord* m_own = nullptr;
    zemtc::set<std::uint32_t> m_siteVolumes;  ///< The ids without their replica numbers.
};

SystemInfo::SystemInfo(LocationManager* locationManager, zemtc::allocator& allocator)
    : m_locationManager(locationManager),
      m_locations(allocator),
      m_siteTypeBySiteID(allocator),
      m_smvrRoleBySiteReplicaVolumeID(allocator),
      m_volumeIDs(allocator),
      m_databaseSID(allocator) {}

// ---- Changes

bool SystemInfo::addOrUpdateTopology(const TopologyRecords& records, const zemtc::smart_ptr<Location>& anchor,
                                     bool& badTopology, bool& reportAsServerError, const char*& message,
                                     Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "SystemInfo::addOrUpdateTopology");
    Update update(*this, records, tracer);
    badTopology = !update.run(*anchor);
    reportAsServerError = update.reportAsServerError;
    if (badTopology) {
        message = update.message;
    }
    return call.returns(update.changed && !badTopology);
}

bool SystemInfo::updateTopology(const TopologyUpdateRecord& record, Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "SystemInfo::updateTopology");
    if (const auto known = findLocation(m_locations, [&](const Location& entry) { return describes(record, entry); })) {
        // `update` passes over a change of the service alone, after which the location would count as stale.
        const bool changed = known->update(record) || known->serviceType() != record.serviceType;
        known->setServiceType(record.serviceType);
        return call.returns(changed);
    }

    try {
        zemtc::allocator& allocator = m_locations.get_allocator();
        const auto location = zemtc::make_smart<Location>(allocator, record, allocator);
        if (record.isStandby) {
            location->setReachable(false);
            m_locationManager->addUnreachable(location->hostPort(), tracer);
        }
        m_locations.push_back(location);
    } catch (const zemtc::bad_alloc&) {
        TRACE_LINE(tracer, METHOD_FATAL,
                   "Out of Memory while updating topology with site/replica/volume id " << record.siteReplicaVolumeID);
        throw;
    }
    return call.returns(true);
}

void SystemInfo::setLocations(const LocationList& locations) {
    m_locations = locations;
    m_rotationIndex = 0;
}

void SystemInfo::removeLocation(const zemtc::smart_ptr<Location>& location) {
    if (const auto found = std::find(m_locations.begin(), m_locations.end(), location); found != m_locations.end()) {
        m_locations.erase(found);
    }
}

void SystemInfo::forgetAll() noexcept {
    m_locations.clear();
    m_siteTypeBySiteID.clear();
    m_smvrRoleBySiteReplicaVolumeID.clear();
    m_volumeIDs.clear();
}

// ---- Look-ups

SiteTypeReplicaRoleVolumeID SiteTypeReplicaRoleVolumeID::getSiteTypeReplicaRoleVolumeID(const ServerID& id,
                                                                                        const SystemInfo& system) {
    SiteTypeReplicaRoleVolumeID target;
    if (system.m_volumeIDs.find(id.volume()) != system.m_volumeIDs.end()) {
        target.volumeID = id.volume();
    }

    bool unknown = false;
    const SystemInfo::SiteMap& sites = system.m_siteTypeBySiteID;
    if (const auto site = sites.find(static_cast<std::uint8_t>(id.site())); site != sites.end()) {
        target.siteType = site->second;
    } else {
        unknown = id.site() != 0;
    }
    const SystemInfo::RoleMap& roles = system.m_smvrRoleBySiteReplicaVolumeID;
    if (const auto role = roles.find(id.value()); role != roles.end()) {
        target.smvrRole = role->second;
    } else {
        unknown |= id.replica() != 0 && target.isValid();
    }
    target.notFoundInTopology = unknown && system.m_locations.size() >= 2;
    return target;
}

zemtc::smart_ptr<Location> SystemInfo::getLocation(const SiteTypeReplicaRoleVolumeID& target, Tracer* tracer) const {
    return findDestination(m_locations, target.volumeID, "SiteTypeReplicaRoleVolumeID", target, tracer,
                           [&](const Location& location) { return location.routingTarget() == target; });
}

zemtc::smart_ptr<Location> SystemInfo::getLocation(const ServerID& id, Tracer* tracer) const {
    return findDestination(m_locations, id.volume(), "SiteReplicaVolumeID", id, tracer,
                           [&](const Location& location) { return location.siteReplicaVolumeID() == id; });
}

bool SystemInfo::isKnown(const SiteTypeReplicaRoleVolumeID& target) const noexcept {
    return std::any_of(m_locations.begin(), m_locations.end(),
                       [&](const zemtc::smart_ptr<Location>& location) { return location->routingTarget() == target; });
}

ServerID SystemInfo::getCoordinatorSiteReplicaVolumeID(ServiceType service) const {
    const auto coordinator = findLocation(m_locations, [&](const Location& location) {
        return location.serviceType() == service && location.isCoordinator() &&
               !(m_multipleQSRSites && location.siteType() == SiteType::SECONDARY) &&
               !(m_multipleSMVRRoles && location.smvrRole() == SMVRRole::REPLICA);
    });
    return coordinator ? coordinator->siteReplicaVolumeID() : ServerID();
}

ServerID SystemInfo::getCoordinatorSiteReplicaVolumeID() const {
    const ServerID id = getCoordinatorSiteReplicaVolumeID(ServiceType::INDEX);
    return id.isValid() ? id : getCoordinatorSiteReplicaVolumeID(ServiceType::NAME);
}

SiteType SystemInfo::getSiteTypeFromHost(const zemtc::string& hostName, Tracer* tracer) const {
    const TracedCall call(streamerOf(tracer), "SystemInfo::getSiteTypeFromHost");
    const auto named = findLocation(m_locations, [&](const Location& location) {
        return zemtc::ascii::equalIgnoringCase(location.hostPort().hostName.view(), hostName.view()) ||
               zemtc::ascii::equalIgnoringCase(location.networkHostName().view(), hostName.view());
    });
    return call.returns(named ? named->siteType() : SiteType::NONE);
}

void SystemInfo::getLocations(LocationList& list, DistributionMode mode, SiteType requestedSiteType, bool zulmMode,
                              Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "SystemInfo::getLocations");
    ConnectList(list, *m_locationManager, tracer)
        .build(*this, {distributesConnections(mode), zulmMode, requestedSiteType}, m_rotationIndex);
}

// ---- Trace

void SystemInfo::traceTopology(Tracer* tracer) const {
    const TracedCall call(streamerOf(tracer), "SystemInfo::traceTopology");
    zemtc::ostream* const stream = forcedTraceStream(tracer, Channel::DISTRIBUTION_ERROR);
    if (stream == nullptr) {
        return;
    }
    if (!hasLocations()) {
        TRACE_LINE(tracer, METHOD_ERROR, "Connection Topology Not Found");
        return;
    }
    TRACE_LINE(tracer, METHOD_INFO, "Connection Topology:");
    *stream << *this;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo& system) {
    constexpr int RULE_LENGTH = 118;
    stream << zemtc::endl
           << "TOPOLOGY OF SYSTEM" << zemtc::endl
           << "QSR SITE SMVR REP VOLUME ID C S SQLPORT SERVICE HOSTNAME (NETWORK HOST)" << zemtc::endl;
    for (int i = 0; i < RULE_LENGTH; ++i) {
        stream << '-';
    }
    stream << zemtc::endl;
    for (const zemtc::smart_ptr<Location>& location : system.m_locations) {
        if (location) {
            writeRow(stream, *location);
        } else {
            stream << " invalid entry found";
        }
        stream << zemtc::endl;
    }
    system.m_locationManager->traceUnreachable(stream);
    return stream << zemtc::endl;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo::SiteMap& sites) {
    const char* separator = "";
    for (const auto& site : sites) {
        stream << separator << unsigned{site.first} << " -> " << traceNameOf(site.second);
        separator = ", ";
    }
    return stream;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const SystemInfo::RoleMap& roles) {
    for (const auto& role : roles) {
        stream << "    " << ServerID(role.first) << " -> " << traceNameOf(role.second) << zemtc::endl;
    }
    return stream;
}

}  // namespace Corvane
