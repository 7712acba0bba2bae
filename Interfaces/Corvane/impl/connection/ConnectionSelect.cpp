#include <iterator>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/TracedChoice.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/RoutingParts.hpp"
#include "zemt/ext/buffer_stream.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;
using ServerID = ServerSiteReplicaVolumeID;

Connection::Target candidate(const Connection& connection, const Connection::Target& target, bool fallBackToSibling) {
    return fallBackToSibling ? connection.routeTo(target).sibling() : target;
}

/// Returns an id that names nothing when there is no such session.
ServerID serverOf(const PhysicalConnectionSet& sessions, std::int32_t id) {
    const PhysicalConnection* const session = sessions.find(id);
    return session != nullptr ? session->getLocation()->siteReplicaVolumeID() : ServerID();
}

// The strategies. With `fallBackToSibling` a hint route gives way to its sibling.

std::optional<std::int32_t> selectPhysicalConnectionRoundRobin(Connection& connection,
                                                               const Connection::Targets& targets,
                                                               std::uint32_t& locationIndex, bool isUpdateCommand,
                                                               Diagnostics& diagnostics, bool fallBackToSibling) {
    std::uint32_t index = locationIndex < targets.size() ? locationIndex : 0;
    if (locationIndex == Connection::NO_LOCATION_INDEX) {
        connection.nextRandomLocationIndex(index, targets);
    }
    const Connection::Target target = candidate(connection, *std::next(targets.begin(), index), fallBackToSibling);
    locationIndex = index + 1 < targets.size() ? index + 1 : 0;
    if (targets.size() > 1) {
        TRACE_LINE(connection, DISTRIBUTION_DEBUG,
                   "SELECTING ROUND ROBIN PCONN FOR " << target << zemtc::endl
                                                      << "(ROUTING LOCATIONS: " << targets << ',' << zemtc::endl
                                                      << " PREV INDEX: " << index << ", NEXT INDEX: " << locationIndex
                                                      << ')');
    }
    return connection.selectPhysicalConnection(target, isUpdateCommand, diagnostics);
}

std::optional<std::int32_t> selectPhysicalConnectionSelectOne(Connection& connection,
                                                              const Connection::Targets& targets,
                                                              std::uint32_t& locationIndex, bool isUpdateCommand,
                                                              Diagnostics& diagnostics, bool fallBackToSibling) {
    if (locationIndex >= targets.size()) {
        connection.nextRandomLocationIndex(locationIndex, targets);
    }
    const Connection::Target target =
        candidate(connection, *std::next(targets.begin(), locationIndex), fallBackToSibling);
    if (targets.size() > 1) {
        TRACE_LINE(connection, DISTRIBUTION_DEBUG,
                   "SELECTING ONE PCONN FOR " << target << zemtc::endl
                                              << "(ROUTING LOCATIONS: " << targets << ',' << zemtc::endl
                                              << " INDEX: " << locationIndex << ')');
    }
    return connection.selectPhysicalConnection(target, isUpdateCommand, diagnostics);
}

std::optional<std::int32_t> selectPhysicalConnectionFirstFit(Connection& connection, const Connection::Targets& targets,
                                                             bool isUpdateCommand, Diagnostics& diagnostics,
                                                             bool fallBackToSibling) {
    for (const Connection::Target& entry : targets) {
        const Connection::Target target = candidate(connection, entry, fallBackToSibling);
        if (connection.sessions().getConnectionBySiteTypeReplicaRoleVolumeID(target) != 0) {
            return connection.selectPhysicalConnection(target, isUpdateCommand, diagnostics);
        }
    }
    for (const Connection::Target& entry : targets) {
        const Connection::Target target = candidate(connection, entry, fallBackToSibling);
        const bool opened = connection.openConnection(target, diagnostics, /*skipReadinessChecks=*/false) != 0;
        if (!opened) {
            TRACE_FORCED(connection, DISTRIBUTION_ERROR,
                         "ATTEMPT TO CREATE SECONDARY CONNECTION TO "
                             << target << " FAILED (ERROR: " << diagnostics.errors.getErrorText() << ')');
        }
        // An error that stayed would fail the next attempt, and start the back-off of a healthy server.
        diagnostics.dropOrDowngradeErrors();
        if (opened) {
            return connection.selectPhysicalConnection(target, isUpdateCommand, diagnostics);
        }
    }
    return connection.getPrimaryConnection();
}

void remarkOnRefusedHintRoute(Connection& connection, const RouteKind& route) {
    const bool writing = connection.transaction().isWriteTransaction();
    if (connection.collectsRoutingInfo() && (writing || connection.getTransactionIsolation() > 1)) {
        zemtc::buffer_stream<128> text;
        text << "The client did not " << route.name() << " route to the " << route.destination() << " because "
             << (writing ? "a write transaction was in progress" : "the isolation level was increased");
        connection.addRoutingRemark(RoutingInfo::Type::AA_FALLBACK_REASON, text.c_str());
    }
}

/// A session to fall back to won't do: it has to be on that very site.
std::optional<std::int32_t> getOrOpenForcedConnection(Connection& connection, const Connection::Target& target,
                                                      std::uint8_t siteID, Diagnostics& diagnostics) {
    std::int32_t id = connection.sessions().getConnectionBySiteTypeReplicaRoleVolumeID(target);
    if (id == 0) {
        id = connection.openConnection(target, diagnostics, /*skipReadinessChecks=*/true);
    }
    if (id == 0) {
        TRACE_FORCED(
            connection, DISTRIBUTION_ERROR,
            "ATTEMPT TO FORCE ROUTE TO " << target << " FAILED (ERROR: " << diagnostics.errors.getErrorText() << ')');
    }
    if (serverOf(connection.sessions(), id).site() != siteID) {
        diagnostics.errors.setRuntimeError(connection, ErrorCode::ForceRoutingInvalidSite);
        return std::nullopt;
    }
    return id;
}

}  // namespace

// ---- One target

std::optional<std::int32_t> Connection::selectPhysicalConnection(const Target& target, bool isUpdateCommand,
                                                                 Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::selectPhysicalConnection", this);
    TRACE_LINE(this, METHOD_DEBUG,
               "siteTypeReplicaRoleVolumeId=" << target << zemtc::endl
                                              << "isUpdateCommand=" << isUpdateCommand);

    const bool isHintRoute = routeTo(target).isHintRoute();
    if (m_writes.isInBranch() || m_settings.isTopologyIgnored() ||
        !(m_settings.hasStatementDistribution() || (isHintRoute && isHintRoutingSupported()))) {
        return call.returns(getPrimaryConnection());
    }
    if (isHintRoute && !shouldQSROrSMVRRoute()) {
        return call.returns(getPrimaryOrSourceSiblingConnection(target));
    }

    if (const std::int32_t id = getOrOpenConnection(target, diagnostics); id != 0) {
        return tracedChoice(call, joinToCurrentTransaction(id, isUpdateCommand, diagnostics));
    }
    if (zemtc::ostream* const stream = traceStream(this, Channel::DISTRIBUTION_INFO)) {
        *stream << "NOT ROUTING: getOrOpenConnection FAILED trying to route to " << target << zemtc::endl;
        m_systemInfo.traceTopology(getTracer());
    }
    return call.returns(getPrimaryConnection());
}

// ---- One of several targets

std::optional<std::int32_t> Connection::selectPhysicalConnection(const Targets& targets, std::uint32_t& locationIndex,
                                                                 bool isUpdateCommand, Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::selectPhysicalConnection", this);
    TRACE_LINE(this, METHOD_DEBUG,
               "locationIndex=" << locationIndex << zemtc::endl
                                << "isUpdateCommand=" << isUpdateCommand);
    if (targets.empty() || m_writes.isInBranch()) {
        return call.returns(getPrimaryConnection());
    }
    const RouteKind route = routeTo(*targets.begin());
    if (!m_settings.hasStatementDistribution() && !(route.isHintRoute() && isHintRoutingSupported())) {
        return call.returns(getPrimaryConnection());
    }

    const bool fallBack = route.isHintRoute() && !shouldQSROrSMVRRoute();
    if (fallBack) {
        remarkOnRefusedHintRoute(*this, route);
    }
    switch (m_settings.partitionSelectStrategy) {
    case PartitionSelectStrategy::RoundRobin:
        return tracedChoice(call, selectPhysicalConnectionRoundRobin(*this, targets, locationIndex, isUpdateCommand,
                                                                     diagnostics, fallBack));
    case PartitionSelectStrategy::SelectOne:
        return tracedChoice(call, selectPhysicalConnectionSelectOne(*this, targets, locationIndex, isUpdateCommand,
                                                                    diagnostics, fallBack));
    default:
        return tracedChoice(call,
                            selectPhysicalConnectionFirstFit(*this, targets, isUpdateCommand, diagnostics, fallBack));
    }
}

// ---- All of several targets

bool Connection::getAllPhysicalConnections(zemtc::set<std::int32_t>& ids, const Targets& targets, bool isUpdateCommand,
                                           Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::getAllPhysicalConnections", this);
    TRACE_LINE(this, METHOD_DEBUG, "isUpdateCommand=" << isUpdateCommand);
    ids.clear();
    if (!m_settings.hasStatementDistribution() || targets.empty() || m_writes.isInBranch()) {
        ids.insert(getPrimaryConnection());
        return call.returns(true);
    }

    receiveAndCachePrefetchReplyBeforeChangeTxn();
    for (const Target& target : targets) {
        const std::optional<std::int32_t> id = selectPhysicalConnection(target, isUpdateCommand, diagnostics);
        if (id == PRIMARY_SESSION) {  // the others are lost with it
            ids.clear();
            ids.insert(PRIMARY_SESSION);
            return call.returns(true);
        }
        // The first session starts the transaction that the others join.
        const bool mustStart = ids.empty() && targets.size() > 1 && !m_transaction.isDistributed() && !mustStayLocal();
        if (!id || (mustStart && !succeeded(xaStart(diagnostics)))) {
            ids.clear();
            return call.returns(false);
        }
        ids.insert(*id);
    }
    return call.returns(true);
}

// ---- A site that the application forces

std::optional<std::int32_t> Connection::selectPhysicalConnectionForceRouted(Diagnostics& diagnostics,
                                                                            std::uint8_t siteID) {
    const TracedCall call(getTraceStreamer(), "Connection::selectPhysicalConnectionForceRouted", this);
    const std::uint32_t site = siteID;
    TRACE_LINE(this, METHOD_DEBUG, "siteId=" << site);
    TRACE_LINE(this, DISTRIBUTION_WARNING, "ATTEMPTING TO FORCE ROUTE TO SITE ID: " << site);

    // A lost primary session is replaced first: what was known of the sites has gone with it.
    std::int32_t primaryID = PRIMARY_SESSION;
    bool reconnected = false;
    const SessionPtr primary = getPhysicalConnectionFromConnectionID(primaryID, reconnected);
    if (!primary) {
        diagnostics.errors.setRuntimeError(*this, ErrorCode::SessionNotConnected);
        return tracedChoice(call, std::nullopt);
    }
    if (!canDoForceRoute()) {
        diagnostics.errors.setRuntimeError(*this, getForceRoutedErrorCode());
        return tracedChoice(call, std::nullopt);
    }
    const SystemInfo::SiteMap& sites = m_systemInfo.siteTypeBySiteID();
    TRACE_LINE(this, DISTRIBUTION_WARNING, "SITE ID TO SITE TYPE MAP: " << sites);
    if (sites.find(siteID) == sites.end()) {
        diagnostics.errors.setRuntimeError(*this, ErrorCode::ForceRoutingInvalidSite);
        return tracedChoice(call, std::nullopt);
    }

    const std::uint32_t volume = primary->getLocation()->siteReplicaVolumeID().volume();
    const Target target = Target::getSiteTypeReplicaRoleVolumeID(ServerID(site << 24 | volume), m_systemInfo);
    const std::optional<std::int32_t> id =
        routeTo(target).staysOnSite() ? primaryID : getOrOpenForcedConnection(*this, target, siteID, diagnostics);
    TRACE_LINE(this, DISTRIBUTION_INFO,
               "  CONNECTION FOR FORCE ROUTED: " << zemtc::endl
                                                 << "  SITE ID       : " << site << zemtc::endl
                                                 << "  ROUTE DEST    : " << target << zemtc::endl
                                                 << "  CONNECTION ID : " << id.value_or(0));
    return tracedChoice(call, id);
}

}  // namespace Corvane
