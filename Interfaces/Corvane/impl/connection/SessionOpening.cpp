#include "Interfaces/Corvane/impl/connection/SessionOpening.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/ConnectReply.hpp"
#include "Interfaces/Corvane/impl/connection/SessionLogon.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "protocol/RoutingParts.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::tracepointer;
using Remark = Communication::Protocol::ClientRoutingInfoDescriptionType;

/// Returns the pieces as one text.
template <class... Pieces>
zemtc::string joined(const Connection& connection, const Pieces&... pieces) {
    zemtc::ostringstream stream(connection.getAllocator());
    (stream << ... << pieces);
    return stream.rdbuf()->str(connection.getAllocator());
}

/// Returns the time that a statement may spend on this server, in milliseconds; 0 for no limit.
std::uint32_t smallerLimit(const ConnectionSettings& settings) noexcept {
    const auto [smaller, larger] = std::minmax(settings.connectTimeout, settings.nodeConnectTimeout);
    return smaller != 0 ? smaller : larger;
}

}  // namespace

SessionOpening::SessionOpening(Connection& connection, const Connection::Target& target,
                               Diagnostics& diagnostics) noexcept
    : m_connection(connection), m_target(target), m_route(connection.routeTo(target)), m_diagnostics(diagnostics) {}

SessionOpening::~SessionOpening() {
    if (m_session && m_connection.sessions().find(m_session->getClientConnectionID()) == nullptr) {
        m_session->close();
    }
}

std::int32_t SessionOpening::run(bool skipReadinessChecks) {
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "ATTEMPTING TO CREATE SECONDARY CONNECTION TO " << m_target << tracepointer(&m_connection));
    try {
        return open(skipReadinessChecks);
    } catch (const zemtc::bad_alloc&) {
        m_diagnostics.errors.addMemoryAllocationFailed();
        return 0;
    } catch (const zemtc::exception& exception) {
        m_connection.setStatementRoutingWarning(m_diagnostics, m_target,
                                                m_route.isHintRoute()
                                                    ? "internal error while opening the connection"
                                                    : "internal error while opening the distributed node connection");
        if (!m_route.isHintRoute()) {
            m_diagnostics.errors.setUnexpectedException(m_connection, exception, ErrorCode::UnhandledException);
        }
        return backOff();
    }
}

std::int32_t SessionOpening::open(bool skipReadinessChecks) {
    if (!checkValidOpenConnection()) {
        return 0;
    }
    if (!skipReadinessChecks && m_route.isHintRoute() && !m_connection.isSecondaryOrReplicaReady()) {
        return fallBackFromPausedHintRoute();
    }
    if ((!skipReadinessChecks && isStatementRoutePaused()) || !isTargetFree()) {
        return 0;
    }

    m_location = m_connection.systemInfo().getLocation(m_target, m_connection.getTracer());
    if (!m_location) {
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::NoReachableHost);
    }
    if (m_diagnostics.errors) {
        return handleOpenConnectionGenericError(m_diagnostics.errors.getErrorText());
    }

    // The sessions of one site hear of a variable from each other; one on the secondary site must be told everything.
    const bool isQSR = m_route.isPrimaryToSecondary();
    m_session =
        m_connection.makeSession(m_location,
                                 isQSR ? m_connection.copySessionVariables()
                                       : m_connection.sessions().getAnchorConnection()->shareVariableCacheDelta(),
                                 isQSR, m_route.isSourceToReplica());

    const support::StopWatch watch(smallerLimit(m_connection.settings()));
    if (!m_connection.openSession(*m_session, m_diagnostics, watch, true)) {
        return handleOpenConnectionGenericError(m_diagnostics.errors.getErrorText());
    }
    traceEstablished();
    return logOn(watch);
}

// ---- Before the socket

bool SessionOpening::checkValidOpenConnection() {
    if (!m_connection.systemInfo().hasLocations() || m_connection.settings().isTopologyIgnored()) {
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::NoReachableHost);
        return false;
    }
    if (const Connection::SessionPtr anchor = m_connection.sessions().getAnchorConnection();
        !anchor || !anchor->isConnected()) {
        return refuse("secondary connect", "no anchor connection");
    }

    RoutingState& state = m_connection.m_routing;
    if (m_route.isSecondaryToPrimary()) {
        return refuse("secondary connect", "invalid route from secondary to primary");
    }
    if (m_route.isPrimaryToSecondary()) {
        if (state.smvrRouted) {
            return refuse("secondary connect", "Cannot both SMVR and QSR route on the same connection");
        }
        state.qsrRouted = true;
    }
    if (m_route.isReplicaToSource()) {
        return refuse("secondary connect", "invalid route from replica to source");
    }
    if (m_route.isSourceToReplica()) {
        if (state.qsrRouted) {
            return refuse("secondary connect", "Cannot both QSR and SMVR route on the same connection");
        }
        state.smvrRouted = true;
    }
    return true;
}

std::int32_t SessionOpening::fallBackFromPausedHintRoute() {
    const zemtc::string warning =
        joined(m_connection, "The ", m_route.destination(),
               " is not ready (recently was unreachable or failed with a communication error), falling back to the ",
               m_route.origin(), '.');
    TRACE_LINE(m_connection, DISTRIBUTION_ERROR, warning);
    m_connection.setStatementRoutingWarning(m_diagnostics, m_target, warning.c_str());
    if (m_connection.collectsRoutingInfo()) {
        m_connection.addRoutingRemark(
            Remark::AA_FALLBACK_REASON,
            joined(m_connection, "A recent client attempt to create or use a ", m_route.name(),
                   " routed connection failed ", m_connection.m_routing.secondsSinceHintRouteFailed(), " seconds ago")
                .c_str());
    }
    return m_connection.getPrimaryOrSourceSiblingConnection(m_target);
}

bool SessionOpening::isStatementRoutePaused() {
    if (m_route.isHintRoute() || m_connection.settings().forceRerouteScope ||
        m_connection.shouldStatementRoute(m_target)) {
        return false;
    }
    const char* const warning =
        "The distributed node is not ready (recently was unreachable or failed with a communication error), falling "
        "back to the primary/anchor connection.";
    TRACE_LINE(m_connection, DISTRIBUTION_ERROR, warning);
    m_connection.setStatementRoutingWarning(m_diagnostics, m_target, warning);
    if (m_connection.collectsRoutingInfo()) {
        m_connection.addRoutingRemark(
            Remark::ROUTING_WARNING,
            joined(m_connection, "A recent client attempt to create or use a statement routed connection failed ",
                   m_connection.getStatementRoutingBackoffTimerElapsedSeconds(m_target), " seconds ago")
                .c_str());
    }
    return true;
}

bool SessionOpening::isTargetFree() {
    const PhysicalConnectionSet& sessions = m_connection.sessions();
    if (m_target == Connection::Target{sessions.getAnchorID().volume(), sessions.getAnchorSiteType(),
                                       sessions.getAnchorSMVRRole(), false}) {
        return refuse("reconnect", "Cannot reconnect anchor connection as a secondary connection");
    }
    if (sessions.getConnectionBySiteTypeReplicaRoleVolumeID(m_target) != 0) {
        m_diagnostics.errors.setRuntimeError(
            m_connection, ErrorCode::InternalError,
            "Attempt to open multiple physical connections to the same SiteType, SMVRRole and VolumeID");
        return false;
    }
    return true;
}

// ---- The session

void SessionOpening::traceEstablished() const {
    if (zemtc::ostream* const stream = forcedTraceStream(m_connection, Channel::DISTRIBUTION_ERROR)) {
        *stream << zemtc::endl
                << "::DISTRIBUTED CONNECT TO " << m_target << TraceEvent(" ESTABLISHED", &m_connection) << zemtc::endl;
        if (m_route.isPrimaryToSecondary()) {
            *stream << "  (CONNECTION FOR QSR ROUTING FROM PRIMARY ANCHOR TO SECONDARY)" << zemtc::endl;
        } else if (m_route.isSourceToReplica()) {
            *stream << "  (CONNECTION FOR SMVR ROUTING FROM SOURCE ANCHOR TO REPLICA)" << zemtc::endl;
        }
        *stream << "  SERVER            : " << *m_location << zemtc::endl;
    }
    TRACE_LINE(m_connection, DISTRIBUTION_INFO,
               "  CONNECTION HANDLE : " << tracepointer(m_session->getCommunication().get()) << zemtc::endl
                                        << "  PACKET SIZE       : " << m_session->getPacketSize());
}

std::int32_t SessionOpening::logOn(const support::StopWatch& watch) {
    SessionLogon logon(m_connection, *m_session, m_diagnostics);
    switch (logon.run(watch)) {
    case SessionLogon::Verdict::Session: break;
    case SessionLogon::Verdict::Redirect: return failWithInternalError("Secondary cloud redirect");
    case SessionLogon::Verdict::Reattached: return failWithInternalError("Unexpected reattach");
    case SessionLogon::Verdict::Refused:
    case SessionLogon::Verdict::Lost:
        return handleOpenConnectionGenericError(joined(m_connection, "AUTHENTICATION FAILED ",
                                                       m_diagnostics.errors.getErrorCode(), " / ",
                                                       m_diagnostics.errors.getErrorText())
                                                    .c_str());
    }
    m_session->setCommunicationTimeout(m_connection.settings().communicationTimeout);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, "SESSION ID        : " << m_session->getSessionID());
    return evaluateReply(logon);
}

std::int32_t SessionOpening::evaluateReply(const SessionLogon& logon) {
    ConnectReply reply(m_connection, *m_session, logon.reply());
    if (reply.hasOptions() && !isSameDatabase(reply)) {
        return m_connection.getPrimaryConnection();
    }

    int nodeCount = 0;
    if (m_connection.updateTopology(*m_session, logon.reply(), nodeCount, &m_connection.m_server.dbsid) != CORVANE_OK) {
        if (!m_route.isHintRoute()) {
            reply.setVolumeZeroError(m_diagnostics.errors);
        }
        return handleOpenConnectionGenericError("internal error while updating topology");
    }
    if (m_connection.settings().isTopologyIgnored()) {
        refuse("connect for routing", "starting to ignore topology");
        return handleOpenConnectionGenericError("Starting to ignore topology");
    }
    if (const char* const mismatch = checkLocation()) {
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InternalError, mismatch);
        return handleOpenConnectionGenericError(mismatch);
    }

    join(reply);
    if (const zemtc::string refusal = passModes(); !refusal.empty()) {
        m_connection.physicalConnections().removeConnection(m_session->getClientConnectionID());
        return handleOpenConnectionGenericError(refusal.c_str());
    }
    if (logon.hasWarnings()) {
        return backOff();
    }
    if (m_route.isHintRoute()) {
        m_connection.updateTimerSuccessQSROrSMVRRouted();
    } else {
        m_connection.updateTimerSuccessStatementRouted(m_target);
    }
    return m_session->getClientConnectionID();
}

bool SessionOpening::isSameDatabase(ConnectReply& reply) {
    const EncodedString& ofAnchor = m_connection.m_server.dbsid;
    EncodedString received(Connection::Encoding::CESU8, m_connection.getAllocator());
    reply.setDBSIDFromConnectOptions(received);
    TRACE_LINE(m_connection, SQL_INFO, "Received DBSID (Secondary Connection): " << received);
    if (received == ofAnchor) {
        return true;
    }
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "Received DBSID:" << received << " does not match with anchor DBSID:" << ofAnchor);
    if (m_connection.settings().hasConnectionDistribution()) {
        m_connection.locationManager().clearTopology(m_connection.m_systemIndex, m_connection.getTracer());
    }
    return false;
}

const char* SessionOpening::checkLocation() {
    const Connection::Target reached = m_session->getLocation()->routingTarget();
    if (const RouteKind detour(reached.siteType, reached.smvrRole, m_target);
        detour.isHintRoute() || detour.isRefused()) {
        m_connection.physicalConnections().closeAllQSROrSMVRRouted();
        return detour.staysOnSite() ? "New routed connection has unexpected SMVR Role"
                                    : "New routed connection has unexpected Site Type";
    }
    return reached.volumeID != m_target.volumeID ? "New routed connection has unexpected Volume ID" : nullptr;
}

void SessionOpening::join(ConnectReply& reply) {
    m_connection.clientInfo().requireAllEntries();
    reply.evaluateConnectOptions();  // they may be missing
    reply.setReattachTokenFromConnectReply();
    TRACE_LINE(m_connection, SQL_INFO, "OK");

    if (m_session->isQSROrSMVRRouted()) {
        m_connection.transaction().addHintRoutedConnection(m_session->getClientConnectionID());
    }
    m_session->setClientInfoChanged(!m_connection.clientInfo().empty());
    m_connection.physicalConnections().addConnection(m_session);
    m_connection.startIdlePing(m_session);
    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::DISTRIBUTION_INFO)) {
        m_connection.distTrace(*stream);
    }
}

zemtc::string SessionOpening::passModes() {
    zemtc::string refusal(m_connection.getAllocator());
    const KeptDiagnostics kept(m_connection.error());
    if (!m_session->isQSROrSMVRRouted() && !succeeded(m_connection.passModesTo(m_session->getClientConnectionID()))) {
        refusal.assign(m_connection.error().getErrorText());
    }
    return refusal;
}

// ---- Failures

std::int32_t SessionOpening::handleOpenConnectionGenericError(const char* text) {
    const zemtc::string reason(text, m_connection.getAllocator());  // it may lie in the diagnostics, which change
    zemtc::string address(m_connection.getAllocator());
    if (m_location) {
        const HostPort server = m_location->hostPort();
        address = joined(m_connection, server.hostName, ':', server.port);
    }
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "FAILED TO CREATE SECONDARY CONNECTION TO " << m_target << ' ' << address << ": " << reason);
    m_connection.setStatementRoutingWarning(m_diagnostics, m_target, reason.c_str());
    if (m_connection.collectsRoutingInfo()) {
        const bool isHint = m_route.isHintRoute();
        m_connection.addRoutingRemark(
            isHint ? Remark::AA_FALLBACK_REASON : Remark::ROUTING_WARNING,
            joined(m_connection, "An attempt to establish a new ", isHint ? m_route.name() : "statement",
                   " routed connection failed: ", address, " (", reason, ')')
                .c_str());
    }
    return backOff();
}

std::int32_t SessionOpening::failWithInternalError(const char* text) {
    m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InternalError, text);
    return handleOpenConnectionGenericError(m_diagnostics.errors.getErrorText());
}

std::int32_t SessionOpening::backOff() {
    if (!m_route.isHintRoute()) {
        m_connection.updateTimerFailedStatementRouted(m_target);
        return 0;
    }
    m_connection.updateTimerFailedQSROrSMVRRouted();
    return m_connection.getPrimaryOrSourceSiblingConnection(m_target);
}

bool SessionOpening::refuse(const char* step, const char* reason) {
    m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::ConnectFailed, step, reason, "");
    return false;
}

}  // namespace Corvane
