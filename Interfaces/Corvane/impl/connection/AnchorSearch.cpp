#include "Interfaces/Corvane/impl/connection/AnchorSearch.hpp"

#include <algorithm>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectReply.hpp"
#include "Interfaces/Corvane/impl/connection/SessionLogon.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using InterfacesCommon::TracedCall;

constexpr int MAX_FORCED_RECONNECTS = 2;
constexpr std::uint16_t CLOUD_PORT = 443;

const char* masked(const EncodedString& secret) noexcept {
    return secret.isEmpty() ? "<none>" : "***";
}

/// Writes "(db1:30015,db2:30015)".
void createLocationListString(zemtc::ostream& stream, const Connection::Locations& locations) {
    const char* separator = "";
    stream << '(';
    for (const zemtc::smart_ptr<Location>& location : locations) {
        const HostPort address = location->hostPort();
        Network::CombineAddressStrAndPort(address.hostName.c_str(), address.hostName.size(), address.port,
                                          stream << std::exchange(separator, ","));
    }
    stream << ')';
}

}  // namespace

AnchorSearch::AnchorSearch(Connection& connection, bool isReconnect)
    : m_connection(connection),
      m_settings(connection.m_settings),
      m_properties(connection.m_connectProperties),
      m_logon(connection.m_logon),
      m_errors(connection.error()),
      m_locationManager(connection.getEnvironment().getLocationManager()),
      m_isReconnect(isReconnect),
      m_listed(connection.getAllocator()),
      m_locations(connection.getAllocator()),
      m_lastError(connection.getAllocator()) {}

Corvane_Retcode AnchorSearch::prepare() {
    m_requestedSiteType = m_connection.getRequestedSiteType(m_isReconnect);
    if ((m_requestedSiteType == SiteType::PRIMARY || m_requestedSiteType == SiteType::SECONDARY) &&
        m_settings.isTopologyIgnored()) {
        setError(ErrorCode::SiteTypeConflict, "ignoreTopology");
        return CORVANE_NOT_OK;
    }
    if (const AnchorRecord& last = m_connection.m_server.anchor; m_isReconnect && last.isValid) {
        m_requestedRole = last.smvrRole == SMVRRole::NONE ? SMVRRole::SOURCE : last.smvrRole;
    } else {
        m_requestedRole = m_connection.getRequestedReplicationRole(m_isReconnect);
    }
    m_watch = support::StopWatch(m_settings.connectTimeout);
    return CORVANE_OK;
}

bool AnchorSearch::checkCloudIsPort443() const {
    Connection::Locations named(m_connection.getAllocator());
    m_locationManager.getPreferredLocations(m_logon.serverNode, named, nullptr);  // the search traces what is wrong
    return std::ranges::any_of(named, [](const LocationPtr& server) { return server->hostPort().port == CLOUD_PORT; });
}

// ---- The whole search

Corvane_Retcode AnchorSearch::obtainAnchorConnection(Corvane_Retcode preparation) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::obtainAnchorConnection", &m_connection);
    traceRequest();
    if (checkCloudIsPort443() && !m_properties.isPropertySetExplicitlyFalse("ENCRYPT")) {
        TRACE_LINE(m_connection, SQL_INFO, "LOCATION IS USING PORT 443, AUTOMATICALLY ENABLING ENCRYPTION");
        m_properties.put("ENCRYPT", "1");
    }
    if (!m_properties.empty()) {
        TRACE_LINE(m_connection, SQL_INFO, "CONNECT PROPERTIES:" << zemtc::endl << m_properties);
    }
    if (preparation != CORVANE_OK) {
        return call.returns(preparation);
    }

    for (int forcedReconnects = 0;; ++forcedReconnects) {
        const Attempt outcome = listLocations() ? walk() : Attempt::Failed;
        if (outcome == Attempt::Failed) {
            return call.returns(CORVANE_NOT_OK);
        }
        if (outcome == Attempt::GoOn) {
            TRACE_LINE(m_connection, SQL_INFO, "Connection::connect(), no physical connection");
            if (m_settings.sqlMode != SQLMode::OrvikZULM || forcedReconnects > MAX_FORCED_RECONNECTS ||
                m_settings.isTopologyIgnored()) {
                return call.returns(failWithoutSession());
            }
            m_connection.m_useSystemLocations = true;
            TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                         zemtc::endl
                             << "CONNECT TO WORKER IN ORVIKZULM MODE NOT ALLOWED, FORCING RECONNECT");
            continue;
        }

        const bool startsOver = m_forceReconnect || hasCoordinatorChanged();
        TRACE_LINE(m_connection, SQL_INFO, "OK");
        if (!startsOver) {
            return call.returns(m_hasWarnings ? CORVANE_SUCCESS_WITH_INFO : CORVANE_OK);
        }
        TRACE_LINE(m_connection, SQL_INFO, "Connection::connect(), forcing reconnect");
        dropSession();
        if (forcedReconnects >= MAX_FORCED_RECONNECTS) {
            setError(ErrorCode::NoReachableHost);
            return call.returns(CORVANE_NOT_OK);
        }
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                     zemtc::endl
                         << "FOUND MISMATCHING CONNECT OPTIONS, FORCING RECONNECT");
    }
}

void AnchorSearch::traceRequest() const {
    zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_INFO);
    if (stream == nullptr) {
        return;
    }
    *stream << "LOCATION: '" << m_logon.serverNode << "'" << zemtc::endl
            << "DATABASE: '" << m_logon.databaseName << "'" << zemtc::endl
            << "USER    : '" << m_logon.userName << "'" << zemtc::endl
            << "PASSWORD: " << masked(m_logon.password) << zemtc::endl;
    const ProxyOptions options = ProxyOptions::read(m_properties);
    if (!options.usesWebSocket()) {
        *stream << "PROTOCOL: " << (m_properties.getBooleanProperty("ENCRYPT", false) ? "TLS OVER TCP" : "TCP")
                << zemtc::endl;
    } else {
        *stream << "PROTOCOL: "
                << (m_properties.isPropertySetExplicitlyFalse("ENCRYPT") ? "WEBSOCKET" : "TLS OVER WEBSOCKET")
                << zemtc::endl
                << "WEBSOCKET URL SUFFIX: ***" << zemtc::endl
                << "WEBSOCKET PING TIMEOUT: " << options.webSocketPingTimeout << zemtc::endl;
    }
    if (options.usesProxy()) {
        traceProxy(*stream, options);
    }
}

void AnchorSearch::traceProxy(zemtc::ostream& stream, const ProxyOptions& options) const {
    stream << "PROXY TYPE: " << (options.proxyHttp || options.usesWebSocket() ? "HTTP" : "SOCKS5") << zemtc::endl
           << "PROXY HOST: '" << options.proxyHost << "'" << zemtc::endl
           << "PROXY PORT: '" << options.proxyPort << "'" << zemtc::endl;
    if (*options.proxyTvwAccount != '\0') {
        stream << "PROXY TVW ACCOUNT/LOCATION ID: '" << options.proxyTvwAccount << "'" << zemtc::endl;
    } else if (*options.proxyUserId != '\0') {  // it may be a token
        stream << "PROXY USERID: '***'" << zemtc::endl
               << "SOCKS PROXY PASSWORD: " << masked(m_settings.proxyPassword) << zemtc::endl;
    }
    if (*options.proxyRegion != '\0') {
        stream << "PROXY REGION: '" << options.proxyRegion << "'" << zemtc::endl;
    }
}

bool AnchorSearch::listLocations() {
    Tracer* const tracer = m_connection.getTracer();
    m_locations.clear();
    if (!m_locationManager.getPreferredLocations(m_logon.serverNode, m_locations, tracer)) {
        setError(ErrorCode::InvalidServerNode, m_logon.serverNode.buffer());
        return false;
    }

    m_coordinator = {};
    std::uint32_t& systemIndex = m_connection.m_systemIndex;
    SystemInfo& ownSystem = m_connection.m_systemInfo;
    if (m_settings.hasConnectionDistribution()) {
        systemIndex = m_locationManager.getSystemIndex(m_locations, tracer);
    }
    if (m_settings.hasConnectionDistribution() && systemIndex != 0) {
        Connection::Locations ofSystem(m_connection.getAllocator());
        if (m_locationManager.getLocationsList(systemIndex, m_logon.serverNode, ofSystem, m_settings.distributionMode,
                                               tracer)) {
            m_locations.swap(ofSystem);
        } else {
            TRACE_LINE(m_connection, SQL_FATAL, "INTERNAL ERROR: lm.getLocationsList failed");
        }
        m_coordinator = m_locationManager.getCoordinatorSiteReplicaVolumeID(systemIndex);
    } else if (m_connection.m_useSystemLocations && ownSystem.hasLocations()) {
        ownSystem.getLocations(m_locations, m_settings.distributionMode, m_workerSiteType, true, tracer);
        m_coordinator = ownSystem.getCoordinatorSiteReplicaVolumeID();
    } else {
        m_locationManager.reorderUnreachableLocations(m_locations, tracer);
    }
    m_listed = m_locations;
    TRACE_LINE(m_connection, SQL_INFO, "HOST LIST : " << m_locations);
    TRACE_LINE(m_connection, SQL_INFO, "HOST LIST LENGTH : " << m_locations.size());
    return true;
}

/// Returns `GoOn` when the list is used up.
AnchorSearch::Attempt AnchorSearch::walk() {
    m_position = 0;
    m_triedPosition.reset();
    m_preferredLocation = {};
    m_metWrongSiteType = false;
    m_metWrongRole = false;

    Attempt outcome = Attempt::GoOn;
    while (outcome == Attempt::GoOn && m_position < m_locations.size()) {
        outcome = connectToLocation();
        if (outcome != Attempt::Connected) {
            dropSession();
        }
    }
    return outcome;
}

bool AnchorSearch::hasCoordinatorChanged() const {
    if (!m_coordinator.isValid()) {
        return false;
    }
    const ServerSiteReplicaVolumeID current = m_connection.m_systemInfo.getCoordinatorSiteReplicaVolumeID();
    if (!current.isValid() || current == m_coordinator) {
        return false;
    }
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 zemtc::endl
                     << "FOUND CHANGE OF COORDINATOR SITE/REPLICA/VOLUME ID FROM " << m_coordinator << " TO " << current
                     << ", FORCING RECONNECT");
    return true;
}

Corvane_Retcode AnchorSearch::failWithoutSession() {
    if (m_watch.remaining() == 0) {
        passTurnOn();
    }
    if (m_metWrongSiteType) {
        m_connection.setWrongSiteTypeError(m_requestedSiteType);
    } else if (m_metWrongRole) {
        m_connection.setWrongReplicationRoleError(m_requestedRole);
    } else if (!m_errors && m_lastError) {
        m_errors.assign(m_lastError);
    }
    requireFailure();
    return CORVANE_NOT_OK;
}

// ---- One attempt

AnchorSearch::Attempt AnchorSearch::connectToLocation() {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::connectToLocation", &m_connection);
    const LocationPtr location = m_locations[m_position];
    TRACE_LINE(m_connection, SQL_INFO, "HOST : " << *location);
    m_lastError.assign(m_errors);
    m_connection.resetDiagnostics();

    std::uint32_t timeout = m_settings.nodeConnectTimeout;
    if (m_watch.hasLimit()) {
        const std::uint32_t left = m_watch.remaining();
        if (left == 0) {
            return failWithTimeout();
        }
        if (m_triedPosition != m_position) {
            m_triedPosition = m_position;
            m_timeLeftAtFirst = left;
        }
        timeout = timeout != 0 ? std::min(timeout, left) : left;
    }
    if (!getPhysicalConnection(location, support::StopWatch(timeout), true)) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO, "Connection::connect(), getPhysicalConnection failed");
        return leaveUnreachableLocation();
    }
    if (m_watch.expired()) {
        TRACE_LINE(m_connection, DISTRIBUTION_ERROR, "Connection::connect(), stopwatch expired");
        return failWithTimeout();
    }

    const bool hadCookie = m_logon.sessionCookie.isPresent;
    LocationPtr redirectTarget;
    bool isLost = false;
    const Corvane_Retcode result = doConnection(redirectTarget, isLost);
    if (isLost) {
        return leaveUnreachableLocation();
    }
    if (redirectTarget) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   "Connection::connect(), doConnection failed with error and a redirect target");
        if (m_settings.retryPreferredAddressOnRedirectFail) {
            m_preferredLocation = m_session->getLocation();
        }
        m_locations[m_position] = redirectTarget;
        return Attempt::GoOn;
    }
    if (!succeeded(result)) {
        if (hadCookie && !m_logon.sessionCookie.isPresent && !m_isReconnect) {
            return Attempt::GoOn;  // the cookie of a server passed over: now try the credentials on this one
        }
        requireFailure();
        TRACE_LINE(m_connection, DISTRIBUTION_ERROR,
                   "Connection::connect(), doConnection failed with error " << m_errors.getErrorText());
        return Attempt::Failed;
    }
    m_hasWarnings = result == CORVANE_SUCCESS_WITH_INFO;
    TRACE_LINE(m_connection, DISTRIBUTION_INFO,
               "Connection::connect(), doConnection " << (m_hasWarnings ? "failed with warning" : "succeeded"));

    if (!isSuitable(*m_session->getLocation())) {
        stepOn();
        return Attempt::GoOn;
    }
    m_session->setCommunicationTimeout(m_settings.communicationTimeout);
    m_connection.startIdlePing(m_session);
    TRACE_LINE(m_connection, DISTRIBUTION_INFO, "Connection::connect(), connected to location");
    return Attempt::Connected;
}

AnchorSearch::Attempt AnchorSearch::leaveUnreachableLocation() {
    requireFailure();
    if (m_session->hasSendRecvFailed()) {
        mark(*m_session->getLocation());  // as the opening of a socket does that fails
    }
    TRACE_LINE(
        m_connection, DISTRIBUTION_INFO,
        "Connection::connect(), getPhysicalConnection returned error, " << m_errors.getErrorText() << ", continuing");
    if (m_preferredLocation && m_preferredLocation.get() != m_locations[m_position].get() &&
        !isProperty("replicationRole", "REPLICA")) {
        TRACE_LINE(m_connection, DISTRIBUTION_WARNING,
                   "Connection::connect(), cloud redirect failed. Falling back to original Quenda Cloud address");
        m_logon.redirectionType = RedirectionTypeEnum::DISABLED;
        m_properties.put("disableCloudRedirect", "true");
        m_locations[m_position] = std::exchange(m_preferredLocation, {});
    } else {
        stepOn();
    }
    return Attempt::GoOn;
}

void AnchorSearch::stepOn() {
    ++m_position;
    if (m_logon.redirectionType == RedirectionTypeEnum::SMVRREPLICA) {
        m_logon.forgetRedirect();  // the next server may know another replica
    }
}

AnchorSearch::Attempt AnchorSearch::failWithTimeout() {
    passTurnOn();
    zemtc::ostringstream list(m_connection.getAllocator());
    createLocationListString(list, m_locations);
    setError(ErrorCode::ConnectTimeout, list.rdbuf()->str(m_connection.getAllocator()).c_str());
    return Attempt::Failed;
}

/// After a connect whose time has run out the next one begins with another server; or with the last one tried, if those
/// before it have left it less than half of the time.
void AnchorSearch::passTurnOn() {
    if (!m_triedPosition) {
        return;
    }
    Location& server = *m_listed[*m_triedPosition];
    if (*m_triedPosition > 0 && m_timeLeftAtFirst < m_watch.limit / 2) {
        unmark(server);
        return;
    }
    mark(server);
    const auto isMarked = [this](const LocationPtr& other) {
        return m_locationManager.isUnreachable(other->hostPort());
    };
    if (std::ranges::all_of(m_listed, isMarked)) {  // the list would keep its order
        takeMarksBack();
        mark(server);
    }
}

void AnchorSearch::onUselessAnchor(const PhysicalConnection& anchor) {
    if (anchor.hasSendRecvFailed()) {
        mark(*anchor.getLocation());
    } else {
        takeMarksBack();
    }
}

void AnchorSearch::mark(Location& server) {
    if (m_connection.marksUnreachableServers()) {
        server.setReachable(false);
        m_locationManager.addUnreachable(server.hostPort(), m_connection.getTracer());
    }
}

void AnchorSearch::unmark(Location& server) {
    if (m_connection.marksUnreachableServers()) {
        server.setReachable(true);
        m_locationManager.removeUnreachable(server.hostPort(), m_connection.getTracer());
    }
}

void AnchorSearch::takeMarksBack() {
    for (const LocationPtr& server : m_listed) {
        unmark(*server);
    }
}

bool AnchorSearch::isSuitable(const Location& location) {
    if (m_requestedSiteType == SiteType::NONE && m_settings.cloudEdition &&
        m_properties.get("siteType", nullptr) == nullptr) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   "Connection::connect(), Quenda Cloud detected without SiteType, assuming SiteType=PRIMARY");
        m_requestedSiteType = SiteType::PRIMARY;
    }
    if (m_requestedSiteType != SiteType::NONE && !isProperty("siteType", "ANY") &&
        (location.siteType() == SiteType::SECONDARY) != (m_requestedSiteType == SiteType::SECONDARY)) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO, "Connection::connect(), wrong anchor site type");
        m_metWrongSiteType = true;
        return false;
    }
    if (m_requestedRole != SMVRRole::NONE && !isProperty("replicationRole", "ANY") &&
        (location.smvrRole() == SMVRRole::REPLICA) != (m_requestedRole == SMVRRole::REPLICA)) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO, "Connection::connect(), wrong anchor replication role");
        m_metWrongRole = true;
        return false;
    }
    const bool isWorker =
        !location.isCoordinator() && !location.isStandby() && location.serviceType() != ServiceType::STATS;
    if (m_settings.sqlMode == SQLMode::OrvikZULM && isWorker && m_settings.hasStatementDistribution()) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO, "Connection::connect(), wrong Orvik ZULM location");
        m_workerSiteType = location.siteType();
        return false;
    }
    return true;
}

// ---- The socket

bool AnchorSearch::getPhysicalConnection(const LocationPtr& location, const support::StopWatch& watch,
                                         bool databaseNameLookup) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::getPhysicalConnection", &m_connection);
    m_session = m_connection.makeSession(location, m_connection.copySessionVariables(), false, false);

    EncodedString address(m_connection.getAllocator());
    if (!location->getHostPortUsedForConnect(address)) {
        TRACE_LINE(m_connection, SQL_ERROR, "UNABLE TO OBTAIN HOST/PORT");
        return false;
    }
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, "CONNECT TO: " << address);
    if (!m_connection.openSession(*m_session, m_connection.diagnostics(), watch, false)) {
        return false;
    }
    if (m_logon.firstHost.empty() && m_logon.firstPort == 0) {
        const HostPort first = location->hostPort();
        m_logon.firstHost.assign(first.hostName.c_str());
        m_logon.firstPort = first.port;
    }
    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_INFO)) {
        *stream << "CONNECTION HANDLE : " << InterfacesCommon::tracepointer(m_session->getCommunication().get())
                << zemtc::endl
                << "SERVER            : " << *location << zemtc::endl
                << "PACKET SIZE       : " << m_session->getPacketSize() << zemtc::endl
                << "CONNECTION OBJECT : " << InterfacesCommon::tracepointer(&m_connection) << zemtc::endl;
    }
    return !databaseNameLookup || m_logon.databaseName.isEmpty() || followDatabaseName(watch);
}

/// Asks the server where the database runs, and moves there.
bool AnchorSearch::followDatabaseName(const support::StopWatch& watch) {
    bool isHere = false;
    std::int32_t port = 0;
    zemtc::string host(m_connection.getAllocator());
    try {
        if (!succeeded(m_session->getCoordinatorIndexServerByDBName(
                m_connection, m_logon.databaseName, m_settings.networkGroup, isHere, port, host, watch,
                m_connection.getAllocator(), m_connection.diagnostics()))) {
            return false;
        }
    } catch (const zemtc::exception& exception) {
        const zemtc::error_code& nonsense = CORVANE__ERR_CORVANE_PROTOCOL_ERROR();
        if (!exception.is_identified_by(nonsense)) {
            throw;
        }
        exception.mark_processed();
        Runtime::Error cause;
        cause.set(nonsense.value(), nonsense.text());
        m_session->setConnectErrorFromRuntimeError(m_errors, cause);
        return false;
    }
    m_connection.addServerTime(m_session->getLastSendDuration());
    m_connection.addServerTime(m_session->getLastReceiveDuration());
    if (!isHere && (port < 1 || host.empty())) {
        return false;
    }

    m_logon.redirectionType = RedirectionTypeEnum::DBNAMEBASED;
    m_logon.redirectHost = host;
    m_logon.redirectPort = static_cast<std::uint16_t>(port);
    if (isHere) {
        return true;
    }
    if (m_settings.ignoreTopology == IgnoreTopologyEnum::Explicit) {
        TRACE_LINE(m_connection, SQL_ERROR,
                   "FOUND IGNORETOPOLOGY=1 AND DATABASE NAME REDIRECTION IS REQUESTED, CANNOT CONNECT");
        TRACE_LINE(
            m_connection, SQL_ERROR,
            "UNSET IGNORETOPOLOGY OR SPECIFY CORRECT HOST:PORT FOR DATABASENAME '" << m_logon.databaseName << "'");
        setError(ErrorCode::CannotSendDatabaseName);
        return false;
    }

    dropSession();
    m_coordinator = m_settings.hasConnectionDistribution()
                        ? m_locationManager.getCoordinatorSiteReplicaVolumeID(m_connection.m_systemIndex)
                        : ServerSiteReplicaVolumeID();
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 zemtc::endl
                     << "FOUND HOSTNAME '" << m_logon.serverNode << "' FOR DATABASE '" << m_logon.databaseName
                     << "', FORCING RECONNECT");
    return getPhysicalConnection(makeLocation(host.view(), m_logon.redirectPort), watch, false);
}

// ---- The logon

Corvane_Retcode AnchorSearch::doConnection(LocationPtr& redirectTarget, bool& isLost) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::doConnection", &m_connection);
    SessionLogon logon(m_connection, *m_session, m_connection.diagnostics());
    if (!m_isReconnect) {
        logon.setReplayText(m_properties.get("replayContextInfo", nullptr));
    }
    if (m_logon.redirectionType != RedirectionTypeEnum::NONE) {
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   "[AUTH] INITIAL CLOUD REDIRECTION TYPE: " << m_logon.redirectionType);
    }

    const SessionLogon::Verdict verdict =
        logon.run(m_watch.hasLimit() ? m_watch : support::StopWatch(m_settings.nodeConnectTimeout));
    isLost = verdict == SessionLogon::Verdict::Lost;
    if (isLost || verdict == SessionLogon::Verdict::Refused) {
        return call.returns(onRefusal(logon));
    }
    if (logon.usedCookie()) {
        TRACE_LINE(m_connection, DISTRIBUTION_WARNING, "SESSION COOKIE      : [SESSION COOKIE]");
        TRACE_LINE(m_connection, DISTRIBUTION_WARNING, "USER                : '" << m_logon.userName << "'");
    } else {
        TRACE_LINE(m_connection, SQL_INFO, "USER                : '" << m_logon.userName << "'");
    }

    if (verdict == SessionLogon::Verdict::Redirect) {
        return call.returns(cloudRedirectHelper(redirectTarget));
    }
    const Corvane_Retcode result = evaluateReply(logon);
    if (!succeeded(result)) {
        takeMarksBack();
    }
    return call.returns(result);
}

Corvane_Retcode AnchorSearch::cloudRedirectHelper(LocationPtr& redirectTarget) {
    if (m_properties.getBooleanProperty("disableCloudRedirect", false)) {
        setError(ErrorCode::InternalError, "Attempting cloud redirection when disableCloudRedirect=TRUE");
    } else if (m_logon.redirectHost.empty() || m_logon.redirectPort == 0) {
        setError(ErrorCode::InternalError, "Attempting cloud redirection but redirect host and/or port is not set");
    } else {
        redirectTarget = makeLocation(m_logon.redirectHost.view(), m_logon.redirectPort);
    }
    return CORVANE_NOT_OK;
}

Corvane_Retcode AnchorSearch::onRefusal(const SessionLogon& logon) {
    const std::int32_t code = m_errors.getErrorCode();
    if (code > 0 && code != SqlCode::AUTHENTICATION_FAILED) {
        takeMarksBack();
    }
    if (code == SqlCode::PROTOCOL_ERROR && logon.requestedReplica()) {
        m_errors.clear();
        setError(ErrorCode::ReplicationRoleRoutingUnsupported, "REPLICA");
        return CORVANE_NOT_OK;
    }
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "AUTHENTICATION FAILED " << code << " / " << m_errors.getErrorText());
    m_connection.release(code != SqlCode::AUTHENTICATION_FAILED && code != SqlCode::PROTOCOL_ERROR);
    return CORVANE_NOT_OK;
}

Corvane_Retcode AnchorSearch::evaluateReply(const SessionLogon& logon) {
    TRACE_LINE(m_connection, DISTRIBUTION_INFO, "SESSION ID          : " << m_session->getSessionID());
    AnchorReply reply(m_connection, *m_session, logon.reply(), m_properties, m_logon);
    EncodedString& dbsid = m_connection.m_server.dbsid;

    m_connection.setFlagsFromConnectionProperties(m_isReconnect);
    if (reply.hasOptions()) {
        reply.takeServerIdentity(m_connection.m_server);
        TRACE_LINE(m_connection, METHOD_DEBUG, "Connection DBSID: " << dbsid);
    }
    reply.evaluateQSRAndSMVRConnectOptions();

    std::int32_t nodeCount = 0;
    if (m_connection.updateTopology(*m_session, logon.reply(), nodeCount, &dbsid) != CORVANE_OK) {
        reply.setVolumeZeroError(m_errors);
        return CORVANE_NOT_OK;
    }
    m_forceReconnect = false;
    if (reply.evaluateConnectOptions(nodeCount, m_forceReconnect) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    reply.setReattachTokenFromConnectReply();
    return logon.hasWarnings() ? CORVANE_SUCCESS_WITH_INFO : CORVANE_OK;
}

// ---- Helpers

AnchorSearch::LocationPtr AnchorSearch::makeLocation(std::string_view host, std::uint16_t port) const {
    // The environment's topologies may come to share it, and outlive the connection.
    zemtc::allocator& allocator = m_connection.getRuntime().global_allocator();
    HostPort address(host, port, allocator);
    address.lowerHostName();
    return zemtc::make_smart<Location>(allocator, address.hostName.view(), port, allocator);
}

bool AnchorSearch::isProperty(const char* key, const char* word) const {
    const char* const value = m_properties.get(key, nullptr);
    return value != nullptr && BasisClient::strcasecmp(value, word) == 0;
}

void AnchorSearch::requireFailure() {
    if (!m_errors) {
        setError(ErrorCode::NoReachableHost);
    }
}

void AnchorSearch::dropSession() noexcept {
    if (const Connection::SessionPtr session = std::exchange(m_session, {})) {
        session->close();
    }
}

}  // namespace Corvane
