#include "Interfaces/Corvane/impl/connection/TopologyReader.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/RoutingParts.hpp"
#include "zemt/ext/buffer_stream.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::PI_OK;
using Communication::Protocol::ServiceType;
using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;
using Communication::Protocol::TopologyInformationPart;

constexpr std::int32_t MAX_PORT = 65535;

/// Takes the current option over; returns false for one that is unknown.
bool readOption(const TopologyInformationPart& part, TopologyUpdateRecord& record) noexcept {
    using Id = Communication::Protocol::TopologyInformationEnum;
    const std::int32_t number = part.getOptionIntValue();
    switch (part.getOptionID()) {
    case Id::HostName: record.hostName = part.getOptionStringValue(record.hostNameLength); return true;
    case Id::Port: record.port = number; return true;
    case Id::TenantName: record.tenantName = part.getOptionStringValue(record.tenantNameLength); return true;
    case Id::LoadFactor: record.loadFactor = part.getOptionDoubleValue(); return true;
    case Id::SiteReplicaVolumeID:
        record.siteReplicaVolumeID = ServerSiteReplicaVolumeID(static_cast<std::uint32_t>(number));
        return true;
    case Id::IsCoordinator: record.isCoordinator = part.getOptionBoolValue(); return true;
    case Id::IsOwn: record.isOwn = part.getOptionBoolValue(); return true;
    case Id::ServiceType: record.serviceType = static_cast<ServiceType>(number); return true;
    case Id::IsStandby: record.isStandby = part.getOptionBoolValue(); return true;
    case Id::SiteType: record.siteType = static_cast<SiteType>(number); return true;
    case Id::SMVRRole: record.smvrRole = static_cast<SMVRRole>(number); return true;
    }
    return false;
}

bool splitHostAndPort(TopologyUpdateRecord& record) noexcept {
    std::uint16_t port = 0;
    if (!Network::SplitAddressStr(record.hostName, record.hostNameLength, record.hostName, record.hostNameLength,
                                  port)) {
        return false;
    }
    if (port != 0) {
        record.port = port;
    }
    return record.port >= 1 && record.port <= MAX_PORT;
}

/// Host and path go into a URL and into an HTTP request, so neither may hold what would end it there.
bool splitWebSocketAddress(TopologyUpdateRecord& record) noexcept {
    if (!Network::SplitWebSocketAddressStr(record.hostName, record.hostNameLength, record.hostName,
                                           record.hostNameLength, record.port, record.webSocketURLPath,
                                           record.webSocketURLPathLength)) {
        return false;
    }
    const std::uint32_t hostLength = record.hostNameLength;
    const auto isVisible = [](unsigned char character) { return character > ' ' && character != 0x7F; };
    return splitHostAndPort(record) && record.hostNameLength == hostLength &&
           std::all_of(record.webSocketURLPath, record.webSocketURLPath + record.webSocketURLPathLength, isVisible);
}

}  // namespace

bool TopologyReader::read(TopologyInformationPart& part) {
    for (std::int32_t lines = part.getArgumentCount(); lines > 0; --lines) {
        TopologyUpdateRecord record = readLine(part);
        count(record);
        if (!validateAndUpdateTopologyRecord(record)) {
            if (zemtc::ostream* const stream = forcedTraceStream(m_tracer, Channel::DISTRIBUTION_ERROR)) {
                *stream << record;
                m_tracer->flushTrace();
            }
            return false;
        }
        if (record.isOwn) {
            m_ownID = record.siteReplicaVolumeID;
        }
        m_records.push_back(record);
    }
    return true;
}

/// A line that can't be read to its last option has no host. To go on with the lines before it would remove the other
/// servers as stale.
TopologyUpdateRecord TopologyReader::readLine(TopologyInformationPart& part) const {
    TopologyUpdateRecord record;
    if (part.nextLine() != PI_OK) {
        return record;
    }
    std::int32_t options = 0;
    for (bool more = part.firstOption(); more; more = part.nextOption() == PI_OK) {
        ++options;
        if (!readOption(part, record)) {
            TRACE_LINE(m_tracer, METHOD_WARNING, "Unknown topology option: " << static_cast<int>(part.getOptionID()));
        }
    }
    return options == part.getOptionCount() ? record : TopologyUpdateRecord();
}

void TopologyReader::count(const TopologyUpdateRecord& record) noexcept {
    const ServiceType service = record.serviceType;
    if (!record.siteReplicaVolumeID.isValid() ||
        (service != ServiceType::NAME && service != ServiceType::INDEX && service != ServiceType::COMPUTE)) {
        return;
    }
    m_sites[record.siteReplicaVolumeID.site()] = true;
    if (record.smvrRole == SMVRRole::REPLICA) {
        m_hasReplica = true;
    } else {
        ++m_nodes;
    }
}

bool TopologyReader::validateAndUpdateTopologyRecord(TopologyUpdateRecord& record) {
    TopologyUpdateRecord split = record;
    if (!(m_expected.webSocket ? splitWebSocketAddress(split) : splitHostAndPort(split))) {
        TRACE_FORCED(m_tracer, DISTRIBUTION_ERROR,
                     "IGNORING TOPOLOGY DUE TO INVALID HOST \""
                         << std::string_view(record.hostName, record.hostNameLength) << "\" OR PORT " << record.port
                         << (m_expected.webSocket ? " FOR WEBSOCKET CONNECTION" : ""));
        return refuse("INVALID TOPOLOGY HOST OR PORT", IgnoreTopologyEnum::InvalidTopology);
    }
    record = split;

    if (record.isOwn && record.port != m_expected.sessionPort) {
        TRACE_FORCED(m_tracer, DISTRIBUTION_ERROR,
                     "IGNORING TOPOLOGY UPDATE IN PORT FORWARDING ENVIRONMENT - FOUND DIFFERENT SERVER PORT ("
                         << record.port << ") FROM CLIENT PORT (" << m_expected.sessionPort << ") UPON CONNECT");
        return refuse("PORT FORWARDING", IgnoreTopologyEnum::PortForwarding);
    }
    return usesOnlyAnnouncedFeatures(record) ||
           refuse("TOPOLOGY INCLUDED QSR OR SMVR DETAILS BUT THEY ARE NOT SUPPORTED",
                  IgnoreTopologyEnum::InvalidTopology);
}

bool TopologyReader::usesOnlyAnnouncedFeatures(const TopologyUpdateRecord& record) const {
    const ServerSiteReplicaVolumeID id = record.siteReplicaVolumeID;
    zemtc::buffer_stream<256> message;
    const auto complain = [&](const char* detail, const auto& value, const char* feature) {
        message << "TOPOLOGY INCLUDED " << detail << ' ' << value << " BUT " << feature << " IS NOT SUPPORTED";
    };

    if (!m_expected.qsrSupported) {
        if (record.siteType != SiteType::NONE) {
            complain("SITE TYPE", traceNameOf(record.siteType), "QSR");
        } else if (id.site() != 0) {
            complain("SITE ID", id.site(), "QSR");
        }
    }
    if (!m_expected.smvrSupported) {
        if (record.smvrRole != SMVRRole::NONE) {
            complain("SMVR ROLE", traceNameOf(record.smvrRole), "SMVR");
        } else if (id.replica() != 0) {
            complain("REPLICA ID", id.replica(), "SMVR");
        }
    }
    if (message.size() != 0) {
        TRACE_FORCED(m_tracer, DISTRIBUTION_ERROR, message.view());
    }
    return message.size() == 0;
}

bool TopologyReader::refuse(const char* reason, IgnoreTopologyEnum mode) {
    TRACE_FORCED(m_tracer, DISTRIBUTION_ERROR, "IGNORING TOPOLOGY AND DISABLING DISTRIBUTION");
    m_reason = reason;
    m_ignoreMode = mode;
    return false;
}

}  // namespace Corvane
