#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/TopologyReader.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "protocol/RoutingParts.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::TopologyInformationPart;
using InterfacesCommon::TracedCall;
using ServerID = ServerSiteReplicaVolumeID;

void writeRecords(zemtc::ostream& stream, const Location& location, const char* heading,
                  const TopologyRecords& records) {
    stream << "CONNECTED TO: " << location << zemtc::endl
           << "=== " << heading << ": (" << records.size() << ')' << zemtc::endl;
    for (const TopologyUpdateRecord& record : records) {
        stream << record;
    }
}

std::uint8_t secondarySiteOf(const SystemInfo& system) noexcept {
    for (const auto& site : system.siteTypeBySiteID()) {
        if (site.second == Communication::Protocol::SiteType::SECONDARY) {
            return site.first;
        }
    }
    return ServerID::NO_SITE;
}

const char* isolationName(std::int32_t level) noexcept {
    switch (level) {
    case 2: return "REPEATABLE READ";
    case 3: return "SERIALIZABLE";
    default: return "READ COMMITTED";
    }
}

}  // namespace

LocationManager& Connection::locationManager() const noexcept {
    return m_environment->getLocationManager();
}

// ---- A new topology

Corvane_Retcode Connection::updateTopology(PhysicalConnection& session,
                                           const Communication::Protocol::ReplySegment& reply, int& nodeCount,
                                           const EncodedString* dbsid) {
    const TracedCall call(getTraceStreamer(), "Connection::updateTopology", this);
    if (m_settings.isTopologyIgnored()) {
        TRACE_LINE(this, METHOD_INFO, "IGNORING TOPOLOGY UPDATE");
        return call.returns(CORVANE_OK);
    }
    nodeCount = 0;
    TopologyInformationPart part(reply.FindPart(Communication::Protocol::PartKindEnum::TOPOLOGY_INFORMATION));
    if (!part.isValid() || part.getArgumentCount() <= 0) {
        return call.returns(CORVANE_OK);
    }
    return call.returns(doUpdateTopology(session, part, nodeCount, dbsid));
}

Corvane_Retcode Connection::doUpdateTopology(PhysicalConnection& session, TopologyInformationPart& part, int& nodeCount,
                                             const EncodedString* dbsid) {
    const TracedCall call(getTraceStreamer(), "Connection::doUpdateTopology", this);
    const SessionPtr keptAlive = m_physicalConnections.getConnection(session.getClientConnectionID());
    const zemtc::smart_ptr<Location> location = session.getLocation();
    if (traceStream(this, Channel::METHOD_FATAL) != nullptr) {
        m_systemInfo.traceTopology(getTracer());
        if (m_settings.hasConnectionDistribution()) {
            locationManager().traceTopology(m_systemIndex, getTracer());
        }
    }

    TopologyReader reader({.sessionPort = location->hostPort().port,
                           .webSocket = ProxyOptions::read(m_connectProperties).usesWebSocket(),
                           .qsrSupported = m_settings.systemReplicationProtocolVersion != 0,
                           .smvrSupported = m_settings.smvrRoutingSupported},
                          getAllocator(), getTracer());
    const bool usable = reader.read(part);
    nodeCount = reader.nodeCount();
    if (!usable) {
        return call.returns(ignoreTopology(reader.reason(), reader.ignoreMode()));
    }
    if (zemtc::ostream* const stream = traceStream(this, Channel::METHOD_DEBUG)) {
        writeRecords(*stream, *location, "UPDATE RECORDS", reader.records());
    }
    if (!reader.ownID().isValid()) {
        return call.returns(traceAndIgnoreBadTopology(
            session, reader.records(),
            "SERVER INTERNAL ERROR - MISSING OWN TOPOLOGY: The server did not return a topology entry for itself",
            IgnoreTopologyEnum::InvalidTopology));
    }

    m_routing.distributedNodes = nodeCount;
    m_systemInfo.setMultipleQSRSites(reader.hasMultipleQSRSites());
    m_systemInfo.setMultipleSMVRRoles(reader.hasMultipleSMVRRoles());
    if (!storeTopology(reader.records(), location, dbsid) || !moveToOwnLocation(session, reader.ownID())) {
        return call.returns(traceAndIgnoreBadTopology(session, reader.records(),
                                                      "CLIENT OR SERVER INTERNAL ERROR - DETECTED BAD TOPOLOGY",
                                                      IgnoreTopologyEnum::InvalidTopology));
    }
    closeHintRoutesAfterTakeover(location->siteReplicaVolumeID(), session.getLocation()->siteReplicaVolumeID());
    removeIdleDroppedSecondaryPconns(session.getClientConnectionID());
    return call.returns(CORVANE_OK);
}

/// Gives the records to the environment, if connects are distributed, and to the connection's own topology. Returns
/// false when they contradict each other.
bool Connection::storeTopology(const TopologyRecords& records, const zemtc::smart_ptr<Location>& location,
                               const EncodedString* dbsid) {
    Tracer* const tracer = getTracer();
    bool bad = false;
    bool reportAsServerError = false;
    const char* message = nullptr;

    if (m_settings.hasConnectionDistribution()) {
        LocationManager& manager = locationManager();
        if (m_systemIndex == 0) {
            m_systemIndex = manager.addSystem(location, tracer);
        }
        manager.setMultipleQSRSites(m_systemIndex, m_systemInfo.hasMultipleQSRSites());
        manager.setMultipleSMVRRoles(m_systemIndex, m_systemInfo.hasMultipleSMVRRoles());
        if (manager.addOrUpdateTopology(m_systemIndex, records, location, dbsid, bad, reportAsServerError, message,
                                        tracer)) {
            manager.traceTopology(m_systemIndex, tracer);
        }
    }
    if (!bad && m_systemInfo.addOrUpdateTopology(records, location, bad, reportAsServerError, message, tracer)) {
        m_systemInfo.traceTopology(tracer);
    }
    return !bad;
}

bool Connection::moveToOwnLocation(PhysicalConnection& session, ServerID ownID) {
    const Target target = Target::getSiteTypeReplicaRoleVolumeID(ownID, m_systemInfo);
    zemtc::smart_ptr<Location> own = m_systemInfo.getLocation(target, getTracer());
    if (!own) {
        TRACE_FORCED(this, DISTRIBUTION_ERROR,
                     "INTERNAL ERROR PROCESSING TOPOLOGY - ownSiteRepVolId is "
                         << ownID << " but cannot find location for siteTypeReplicaRoleVolumeId of " << target);
        return false;
    }
    session.setLocation(std::move(own));
    return true;
}

/// When sites or replicas have changed places, the sessions to the secondary site or the replica lead elsewhere.
void Connection::closeHintRoutesAfterTakeover(ServerID before, ServerID now) {
    const auto closeIfChanged = [this](const char* subject, std::uint32_t from, std::uint32_t to) {
        if (from != to) {
            TRACE_LINE(this, DISTRIBUTION_INFO,
                       subject << " CHANGED FROM " << from << " TO " << to << " - CLOSE ALL QSR OR SMVR ROUTED");
            m_physicalConnections.closeAllQSROrSMVRRouted();
        }
    };
    if (before.site() != ServerID::NO_SITE) {
        closeIfChanged("SITE ID FOR PCONN", before.site(), now.site());
    }
    if (before.replica() != ServerID::NO_REPLICA) {
        closeIfChanged("REPLICA ID FOR PCONN", before.replica(), now.replica());
    }
    const std::uint8_t secondarySite = secondarySiteOf(m_systemInfo);
    closeIfChanged("SITE ID FOR SECONDARY", std::exchange(m_routing.secondarySiteID, secondarySite), secondarySite);
}

void Connection::removeIdleDroppedSecondaryPconns(std::int32_t skippedID) {
    if (m_physicalConnections.size() <= 1) {
        return;
    }
    const TracedCall call(getTraceStreamer(), "Connection::removeIdleDroppedSecondaryPconns", this);
    if (!m_connectProperties.getBooleanProperty("removeDroppedSecondary", true)) {
        TRACE_LINE(this, METHOD_INFO, "skipping removeIdleDroppedSecondaryPconns");
        return;
    }
    const std::int32_t anchorID = m_physicalConnections.getAnchorConnectionID();
    const std::int32_t primaryID = getPrimaryConnection();
    TRACE_LINE(this, METHOD_INFO,
               "IN removeIdleDroppedSecondaryPconns, skipCcid: " << skippedID << ", anchorCcid: " << anchorID
                                                                 << ", primaryCcid: " << primaryID);

    zemtc::vector<std::int32_t> dropped(getAllocator());
    bool transactionTraced = false;
    for (const auto& member : m_physicalConnections) {
        const std::int32_t id = member.first;
        if (id == skippedID || id == anchorID || id == primaryID) {
            TRACE_LINE(this, METHOD_INFO, "SKIPPING CLIENT CONNECTION ID " << id);
            continue;
        }
        if (!std::exchange(transactionTraced, true)) {
            TRACE_LINE(this, METHOD_INFO, m_transaction);
        }
        TRACE_LINE(this, METHOD_INFO,
                   "CHECKING IF CLIENT CONNECTION ID " << id << " IS NOT PART OF A TXN AND CAN BE DROPPED");
        if (m_transaction.isOpen() &&
            (getTransactionIsolation() != 1 || m_transaction.islastExecutedWriteTransactionMember(id))) {
            continue;
        }

        TRACE_LINE(this, METHOD_INFO, "CHECKING IF PCONN IS DROPPED");
        PhysicalConnection& session = *member.second;
        if (Runtime::Error error; session.isSessionDropped(error)) {
            TRACE_FORCED(this, DISTRIBUTION_ERROR,
                         "REMOVING DROPPED SECONDARY PCONN WITH CLIENT CONNECTION ID: "
                             << id << ", SERVER CONNECTION ID: " << session.getServerConnectionID()
                             << ", SITE/REPLICA/VOLUME ID: " << session.getLocation()->siteReplicaVolumeID()
                             << " (DETECTED WHILE PROCESSING TOPOLOGY)");
            TRACE_FORCED(this, DISTRIBUTION_ERROR, "ERROR INFO: " << error.code << " : " << error.text);
            dropped.push_back(id);
        }
    }
    for (const std::int32_t id : dropped) {
        m_physicalConnections.removeConnection(id);
    }
}

// ---- A topology that can't be trusted

Corvane_Retcode Connection::traceAndIgnoreBadTopology(PhysicalConnection& session, const TopologyRecords& records,
                                                      const char* message, IgnoreTopologyEnum mode) {
    const TracedCall call(getTraceStreamer(), "Connection::traceAndIgnoreBadTopology", this);
    if (zemtc::ostream* const stream = forcedTraceStream(this, Channel::DISTRIBUTION_ERROR)) {
        *stream << message << zemtc::endl;
        writeRecords(*stream, *session.getLocation(), "BAD UPDATE RECORDS", records);
        *stream << "IGNORING TOPOLOGY AND DISABLING DISTRIBUTION" << zemtc::endl;
        getTracer()->flushTrace();
    }
    return call.returns(ignoreTopology(message, mode));
}

Corvane_Retcode Connection::ignoreTopology(const char* reason, IgnoreTopologyEnum mode) {
    return m_settings.setIgnoreTopology(m_connectProperties, m_diag.errors, *this, reason, mode);
}

// ---- Trace

zemtc::ostream& Connection::distTrace(zemtc::ostream& stream) {
    const auto line = [&](const char* label, const auto&... values) {
        stream << label;
        (stream << ... << values) << zemtc::endl;
    };
    const auto idLine = [&](const char* label, bool valid, std::int32_t id) {
        valid ? line(label, id) : line(label, "[INVALID ID]");
    };
    const auto errorLine = [&](const char* label) {
        if (m_diag.errors) {
            line(label, m_diag.errors.getErrorCode(), " / ", m_diag.errors.getErrorText());
        }
    };

    stream << TraceEvent("==CONNECTION TRACE -", this) << zemtc::endl;
    const bool connected = m_physicalConnections.isConnected();
    line("  LAST KNOWN STATE    : ", connected ? "CONNECTED" : "DISCONNECTED");
    line("  CONNECTED AT        : ", m_server.lastConnectTime);
    if (!connected) {
        line("  DISCONNECTED AT     : ", m_server.disconnectTime);
        errorLine("  LAST SQL ERROR      :");
        return stream << "==END CONNECTION TRACE" << zemtc::endl;
    }

    if (m_server.disconnectTime.valid) {
        line("  LAST DISCONNECTED AT: ", m_server.disconnectTime);
    }
    const SessionPtr anchor = m_physicalConnections.getAnchorConnection();
    idLine("  SERVER CONNECTION ID: ", bool{anchor}, anchor ? anchor->getServerConnectionID() : 0);
    idLine("  CLIENT CONNECTION ID: ", bool{anchor}, m_physicalConnections.getAnchorConnectionID());
    idLine("  PRIMARY CONNECTION ID: ", m_transaction.primaryConnectionId() != 0, m_transaction.primaryConnectionId());
    line("  ISOLATION LEVEL     : ", isolationName(m_settings.isolationLevel), " (", m_settings.isolationLevel, ')');
    line("  DISTRIBUTION MODE   : ", ConnectProperties::DistributionModeToString(m_settings.distributionMode));
    line("  IGNORE TOPOLOGY?    : ", m_settings.isTopologyIgnored() ? "YES" : "NO");
    line("  TRANSACTION STATUS  : ", m_transaction.status());
    line("  DISTRIBUTED TRANS?  : ", m_transaction.isDistributed() ? "YES" : "NO");
    line("  # OF STATEMENTS     : ", m_statements.size());
    errorLine("  CURRENT SQL ERROR   : ");
    m_physicalConnections.distTrace(stream);
    return stream << "==END CONNECTION TRACE" << zemtc::endl;
}

}  // namespace Corvane
