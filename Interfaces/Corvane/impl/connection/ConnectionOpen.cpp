// The session for a routing target, and the steps that the opening of every session has in common. SessionOpening opens
// a further one.
#include <utility>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectionScopes.hpp"
#include "Interfaces/Corvane/impl/connection/IdlePing.hpp"
#include "Interfaces/Corvane/impl/connection/SessionOpening.hpp"
#include "Interfaces/Corvane/impl/connection/TracedChoice.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/RoutingParts.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;

namespace {

/// Returns a session that has refused the latest isolation level and is to be replaced, as long as it has writes in the
/// open transaction: a new one would wait for their locks. Returns 0 when there is none, or when the session may have
/// been retired for another reason, a switch to another user or of the DDL auto-commit.
std::int32_t findRetiredWriter(const Connection& connection, const Connection::Target& target) {
    if (connection.logonData().userSwitchedBySQL || !connection.settings().ddlAutocommit) {
        return 0;
    }
    for (const auto& [id, session] : connection.sessions()) {
        if (connection.sessions().isRetired(id) && connection.transaction().isWriteTransactionParticipant(id) &&
            session->getLocation()->routingTarget() == target) {
            return id;
        }
    }
    return 0;
}

}  // namespace

std::int32_t Connection::getOrOpenConnection(const Target& target, Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::getOrOpenConnection", this);
    TRACE_LINE(this, METHOD_DEBUG, "routeDest=" << target);

    const RouteKind route = routeTo(target);
    if (route.isHintRoute() && !isSecondaryOrReplicaReady()) {
        return call.returns(SessionOpening(*this, target, diagnostics).fallBackFromPausedHintRoute());
    }
    if (!m_settings.isTopologyIgnored() && (!target.isValid() || target.notFoundInTopology)) {
        reportUnknownTarget(target, diagnostics);
        if (!target.isValid() || route.isRefused()) {
            return call.returns(getPrimaryConnection());
        }
        TRACE_LINE(this, DISTRIBUTION_INFO, "ATTEMPTING TO ROUTE EVEN WITH UNKNOWN SITE ID OR REPLICA ID");
    }
    if (const std::int32_t existing = m_physicalConnections.getConnectionBySiteTypeReplicaRoleVolumeID(target)) {
        return call.returns(existing);
    }
    if (const std::int32_t writer = findRetiredWriter(*this, target)) {
        return call.returns(writer);
    }

    const std::int32_t lastOldID = m_lastClientConnectionID;
    const std::int32_t id = openConnection(target, diagnostics, false);
    if (id == 0) {
        TRACE_FORCED(this, DISTRIBUTION_ERROR,
                     "ATTEMPT TO CREATE SECONDARY CONNECTION TO "
                         << target << " FAILED (ERROR: " << diagnostics.errors.getErrorText() << ')');
    }
    diagnostics.dropOrDowngradeErrors();
    if (id == 0) {
        return call.returns(0);
    }

    // Another site or role than was asked for: a fall-back, or a takeover that the connection has not heard of.
    const PhysicalConnection* const session = m_physicalConnections.find(id);
    const Target reached = session != nullptr ? session->getLocation()->routingTarget() : Target();
    if (const RouteKind detour(reached.siteType, reached.smvrRole, target);
        detour.isHintRoute() || detour.isRefused()) {
        m_physicalConnections.closeAllQSROrSMVRRouted();
        if (id > lastOldID && !route.isHintRoute()) {
            m_physicalConnections.removeConnection(id);
            return call.returns(getPrimaryConnection());
        }
    }
    return call.returns(id);
}

void Connection::reportUnknownTarget(const Target& target, Diagnostics& diagnostics) {
    using Remark = Communication::Protocol::ClientRoutingInfoDescriptionType;
    const bool isVolumeUnknown = !target.isValid();
    const char* const message =
        isVolumeUnknown
            ? "The route destination returned by the server contained a volume ID that was not in the topology"
            : "The route destination returned by the server contained a site id or replica id that was not in the "
              "topology";
    TRACE_LINE(this, DISTRIBUTION_ERROR, message);
    if (traceStream(this, Channel::DISTRIBUTION_INFO) != nullptr) {
        m_systemInfo.traceTopology(getTracer());
    }
    if (isVolumeUnknown || !std::exchange(m_routing.warnedOfUnknownSite, true)) {
        setStatementRoutingWarning(diagnostics, target, message);
    }
    addRoutingRemark(isVolumeUnknown ? Remark::ROUTING_WARNING : Remark::AA_FALLBACK_REASON, message);
}

std::int32_t Connection::openConnection(const Target& target, Diagnostics& diagnostics, bool skipReadinessChecks) {
    const TracedCall call(getTraceStreamer(), "Connection::openConnection", this);
    return call.returns(SessionOpening(*this, target, diagnostics).run(skipReadinessChecks));
}

std::int32_t Connection::getPrimaryOrSourceSiblingConnection(Target target) {
    const TracedCall call(getTraceStreamer(), "Connection::getPrimaryOrSourceSiblingConnection", this);
    if (m_settings.hasStatementDistribution()) {
        // An older error of the connection would fail the open, and start the back-off of a healthy server.
        Diagnostics opening(getAllocator(), m_diag.warningAPIEnabled, m_diag.enhancedWarnings);
        // Of a target on the secondary site and in the replica, the sibling is a hint route again; its own is not.
        const std::int32_t id = getOrOpenConnection(routeTo(target).sibling(), opening);
        m_diag.takeWarningsOf(opening);
        if (id != 0) {
            return call.returns(joinToCurrentTransaction(id, false, m_diag).value_or(0));
        }
    }
    return call.returns(getPrimaryConnection());
}

std::int32_t Connection::getCoordinatorConnection(Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::getCoordinatorConnection", this);
    if (!m_systemInfo.hasLocations()) {
        return call.returns(0);
    }
    const Target coordinator{m_systemInfo.getCoordinatorSiteReplicaVolumeID().volume(),
                             m_physicalConnections.getAnchorSiteType(), m_physicalConnections.getAnchorSMVRRole(),
                             false};
    return call.returns(getOrOpenConnection(coordinator, diagnostics));
}

std::optional<std::int32_t> Connection::getOrUpdatePrimaryConnection(std::int32_t lostConnectionID,
                                                                     Diagnostics& diagnostics) {
    const TracedCall call(getTraceStreamer(), "Connection::getOrUpdatePrimaryConnection", this);
    if (lostConnectionID == m_transaction.primaryConnectionId()) {
        updatePrimaryConnection(m_physicalConnections.getAnchorConnectionID());
    }
    return tracedChoice(call, joinToCurrentTransaction(m_transaction.primaryConnectionId(), false, diagnostics));
}

// ---- For the anchor and further sessions alike

SessionVariableCache::DeltaPtr Connection::copySessionVariables() {
    if (!m_sessionVariableDelta) {
        m_sessionVariableDelta = m_sessionVariableCache.createDelta();
    }
    return m_sessionVariableCache.createDeltaCopy(*m_sessionVariableDelta);
}

Connection::SessionPtr Connection::makeSession(const zemtc::smart_ptr<Location>& location,
                                               const SessionVariableCache::DeltaPtr& variables, bool qsrRouted,
                                               bool smvrRouted) {
    const RuntimeItem& item = *this;
    SessionPtr session =
        zemtc::make_shared<PhysicalConnection>(getAllocator(), ++m_lastClientConnectionID, item, locationManager(),
                                               location, variables, qsrRouted, smvrRouted);
    if (m_ownTracer.shared()) {
        session->setConnTracer(m_ownTracer.shared());
    }
    return session;
}

bool Connection::openSession(PhysicalConnection& session, Diagnostics& diagnostics, const support::StopWatch& watch,
                             bool isAdditional) {
    ServerTimeScope time(*this);
    if (!succeeded(session.open(*this, diagnostics, watch, time.sink(), isAdditional, false))) {
        return false;
    }
    count(CORVANE_PROFILE_PHYSICAL_CONNECTIONS);
    return true;
}

void Connection::startIdlePing(const SessionPtr& session) {
    if (m_settings.idlePingInterval == 0) {
        return;
    }
    zemtc::allocator& allocator = getRuntime().global_allocator();  // the idle thread may keep it beyond the connection
    IdlePing* const ping = getRuntime().getFactory().createIdlePing(session, m_settings.idlePingInterval,
                                                                    m_settings.idlePingDuringRequest, allocator);
    m_environment->getIdleThread().addWork(zemtc::shared_ptr<Work>(ping, allocator));
}

}  // namespace Corvane
