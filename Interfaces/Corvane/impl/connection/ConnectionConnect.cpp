// The connect from the caller's arguments to a connection that is ready, the check of one, and its reset after a loss.
// AnchorSearch finds the server.
#include <algorithm>

#include "Interfaces/Corvane/impl/connection/AnchorSearch.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/Pinger.hpp"
#include "Interfaces/Corvane/impl/connection/UserKey.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/settings/MalformedText.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;

/// Stores a text of the application; a length that is negative, and not the mark for a terminator, counts as 0.
void take(EncodedString& target, const char* text, long long length, Connection::Encoding encoding) {
    if (text != nullptr) {
        target.set(text, length == EncodedString::ZERO_TERMINATED ? length : std::max(length, 0LL), encoding);
    }
}

const char* describeLength(long long length) noexcept {
    if (length == EncodedString::ZERO_TERMINATED) {
        return "AN NTS";
    }
    return length > 0 ? "A" : "NO";
}

/// Gives a variable its present value back when the scope ends.
template <class T>
class Restorer {
public:
    explicit Restorer(T& variable) noexcept : m_variable(variable), m_value(variable) {}
    Restorer(const Restorer&) = delete;
    Restorer& operator=(const Restorer&) = delete;
    ~Restorer() { m_variable = m_value; }

private:
    T& m_variable;
    T m_value;
};

}  // namespace

/// The caller's texts. They may lie in the connection's own members.
struct Connection::ConnectArguments {
    const char* host;
    long long hostLength;
    const char* userName;
    long long userNameLength;
    const char* password;
    long long passwordLength;
    Encoding encoding;
    const ConnectProperties& properties;
    bool isReconnect;
};

Corvane_Retcode Connection::connect(const char* host, long long hostLength, const char* userName,
                                    long long userNameLength, const char* password, long long passwordLength,
                                    Encoding encoding, const ConnectProperties& properties, bool isReconnect,
                                    std::int32_t* anchorConnectionID) {
    const TracedCall call(getTraceStreamer(), "Connection::connect", this);
    const ConnectArguments arguments{host,           hostLength, userName,   userNameLength, password,
                                     passwordLength, encoding,   properties, isReconnect};
    bool hasAnchor = false;
    const Corvane_Retcode result = guarded(*this, m_diag.errors, [&] {
        try {
            AnchorSearch search(*this, isReconnect);
            const Corvane_Retcode found = search.obtainAnchorConnection(prepareForConnect(arguments, search));
            if (!succeeded(found)) {
                return found;
            }
            m_physicalConnections.addAnchorConnection(search.anchor());
            hasAnchor = true;
            const SessionPtr anchor = search.takeAnchor();
            const Corvane_Retcode completed = completeConnect(*anchor, found, isReconnect, anchorConnectionID);
            if (!succeeded(completed)) {
                search.onUselessAnchor(*anchor);
            }
            return completed;
        } catch (const zemtc::exception& exception) {
            if (exception.is_identified_by(CORVANE__ERR_CORVANE_LOGON_CREDENTIAL_MISSING())) {
                clearSessionCookie();
            }
            throw;
        }
    });
    if (hasAnchor && !succeeded(result)) {
        release(true);
        m_transaction.setPrimaryConnectionId(0);
    }
    return call.returns(result);
}

Corvane_Retcode Connection::connect(const char* host, long long hostLength, const char* /*databaseName*/,
                                    long long /*databaseNameLength*/, const char* userName, long long userNameLength,
                                    const char* password, long long passwordLength, Encoding encoding,
                                    const ConnectProperties& properties, std::int32_t* anchorConnectionID) {
    return connect(host, hostLength, userName, userNameLength, password, passwordLength, encoding, properties, false,
                   anchorConnectionID);
}

Corvane_Retcode Connection::connect(const char* host, long long hostLength, const char* databaseName,
                                    long long databaseNameLength, const char* userName, long long userNameLength,
                                    const char* password, long long passwordLength, Encoding encoding) {
    return guarded(*this, m_diag.errors, [&] {
        return connect(host, hostLength, databaseName, databaseNameLength, userName, userNameLength, password,
                       passwordLength, encoding, ConnectProperties(getAllocator()));
    });
}

Corvane_Retcode Connection::connect(const char* /*url*/, long long /*urlLength*/, const char* /*command*/,
                                    long long /*commandLength*/, Encoding /*encoding*/,
                                    const ConnectProperties& /*properties*/) {
    m_diag.errors.addMemoryAllocationFailed();
    return CORVANE_NOT_OK;
}

Corvane_Retcode Connection::prepareForConnect(const ConnectArguments& arguments, AnchorSearch& search) {
    const TracedCall call(getTraceStreamer(), "Connection::prepareForConnect", this);
    if (isClosed()) {
        resetDiagnostics();  // before the first allocation, so that its failure is the only error
    }
    LogonData given(getAllocator());
    take(given.serverNode, arguments.host, arguments.hostLength, Encoding::Ascii);
    if (!arguments.isReconnect) {
        take(given.userName, arguments.userName, arguments.userNameLength, arguments.encoding);
        take(given.password, arguments.password, arguments.passwordLength, arguments.encoding);
    }
    const bool isRefused =
        !arguments.isReconnect && (isMalformed(arguments.userName, arguments.userNameLength, arguments.encoding) ||
                                   isMalformed(arguments.password, arguments.passwordLength, arguments.encoding) ||
                                   isAnyMalformed(arguments.properties));
    if (!startOver(arguments.properties, arguments.isReconnect)) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (isRefused) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::CharacterConversionFailed);
        return call.returns(CORVANE_NOT_OK);
    }

    TRACE_FORCED(this, DISTRIBUTION_ERROR, TraceEvent("::CONNECT", this));
    if (!m_connectProperties.empty()) {
        TRACE_LINE(this, DISTRIBUTION_INFO, "REQUESTED PROPERTIES:" << zemtc::endl << m_connectProperties);
    }
    if (m_connectProperties.getBooleanProperty("simulateFailure", false)) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::ConnectFailureSimulated);
        return call.returns(CORVANE_NOT_OK);
    }
    if (checkProperties() != CORVANE_OK || m_ownTracer.startConnectionTracing(m_connectProperties) != CORVANE_OK ||
        search.prepare() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }

    if (!given.serverNode.isNull()) {
        m_logon.serverNode = given.serverNode;
    }
    if (!arguments.isReconnect) {
        m_sessionVariableDelta = m_sessionVariableCache.createDelta();
        takeCredentials(given, arguments);
    }
    const Corvane_Retcode result = applyUserKey(*this, m_connectProperties, m_logon);
    if (!arguments.isReconnect && m_logon.userName.isEmpty()) {
        m_logon.userNameNotGiven = true;
    }
    m_ownTracer.refreshTraceFilter();
    m_logon.authenticationServerNode = m_logon.serverNode;

    if (const char* const name = m_connectProperties.get("databaseName", nullptr)) {
        m_logon.databaseName.set(name, EncodedString::ZERO_TERMINATED, Encoding::Ascii);
    }
    return call.returns(result);
}

bool Connection::startOver(const ConnectProperties& properties, bool isReconnect) {
    const Restorer timing(m_settings.timing);
    if (!isClosed()) {
        const ConnectProperties kept(properties, getAllocator());  // they may be the own ones, which a close clears
        if (!succeeded(close(Close::IMPLICIT))) {
            return false;
        }
        resetDiagnostics();
        m_connectProperties = kept;
    } else if (&properties != &m_connectProperties) {
        forgetSessionVariables();
        m_connectProperties = properties;
    }
    m_logon.methodType = Authentication::MethodType::None;

    if (!isReconnect) {
        // After a lost session or a failed connect, all that a reconnect needs is still there. None of it may reach
        // the server of this connect.
        m_physicalConnections.closeAll();
        forgetConnect(true);
        endUse({.clearPrimary = true});
        m_writes.onGivenUp();
    }
    return true;
}

void Connection::takeCredentials(const LogonData& given, const ConnectArguments& arguments) {
    if (!given.userName.isEmpty()) {
        TRACE_LINE(this, DISTRIBUTION_DEBUG,
                   "[AUTH] SETTING EXTERNAL USERNAME WITH " << describeLength(arguments.userNameLength)
                                                            << " VALUE, ENCODING: " << arguments.encoding);
        m_logon.userName = given.userName;
        m_connectProperties.setProperty("currentUser", m_logon.userName, false);
    }
    if (arguments.password != nullptr) {
        TRACE_LINE(this, DISTRIBUTION_DEBUG,
                   "[AUTH] SETTING EXTERNAL PASSWORD WITH " << describeLength(arguments.passwordLength)
                                                            << " VALUE, ENCODING: " << arguments.encoding);
        m_logon.password = given.password;
    }
}

Corvane_Retcode Connection::completeConnect(const PhysicalConnection& anchor, Corvane_Retcode logonResult,
                                            bool isReconnect, std::int32_t* anchorConnectionID) {
    const std::int32_t id = anchor.getClientConnectionID();
    if (m_transaction.primaryConnectionId() != id) {
        m_transaction.assertNotQSROrSMVRRouted(id);
        m_transaction.setPrimaryConnectionId(id);
    }
    m_lastExecutedConnectionID = 0;
    if (anchorConnectionID != nullptr) {
        *anchorConnectionID = id;
    }
    m_clientInfo.requireAllEntries();
    if (!m_clientInfo.empty()) {
        m_physicalConnections.signalChangeOfClientInfo();
    }

    m_sessionModes = {};
    // The anchor's, whatever site the application forces: the other sessions hear of it.
    const Corvane_Retcode schemaResult = setCurrentSchema(/*sendDuringReconnect=*/true);
    if (!succeeded(schemaResult) || (!isReconnect && !setRequestedIsolation())) {
        return CORVANE_NOT_OK;
    }

    const zemtc::smart_ptr<Location> location = anchor.getLocation();
    m_server.anchor = {true, anchor.getServerConnectionID(), location->siteType(), location->smvrRole()};
    TRACE_LINE(this, SQL_INFO, "LAST ANCHOR_CONNECTION_ID " << m_server.anchor.serverConnectionID);
    m_ownTracer.refreshTraceFilename();
    m_sessionContextSent = false;  // the application's first request has it, also after statements of the connect

    if (!isReconnect) {
        m_modesOfConnect = m_settings.modes();
        m_schemaOfConnect.clear();
        if (m_settings.currentSchemaFromServer) {
            m_schemaOfConnect = m_settings.currentSchema;
        }
    }
    m_isConnectComplete = true;
    m_server.lastConnectTime.setToNow();
    if (!m_server.initialConnectTime.valid) {
        m_server.initialConnectTime = m_server.lastConnectTime;
    }
    TRACE_LINE(this, DISTRIBUTION_INFO, TraceEvent("::CONNECT END", m_server.lastConnectTime, this));
    return schemaResult == CORVANE_SUCCESS_WITH_INFO ? schemaResult : logonResult;
}

bool Connection::setRequestedIsolation() {
    const std::int32_t level = getIsolationLevel();
    if (level == m_settings.isolationLevel) {
        return true;
    }
    KeptDiagnostics ofLogon(m_diag, KeptDiagnostics::Return::OnRequest);
    if (!succeeded(setTransactionIsolation(level, false, false, false))) {
        return false;
    }
    ofLogon.putBack();
    return true;
}

void Connection::reset(std::int32_t failedConnectionID) {
    const TracedCall call(getTraceStreamer(), "Connection::reset", this);
    if (zemtc::ostream* const stream = forcedTraceStream(this, Channel::DISTRIBUTION_ERROR)) {
        distTrace(*stream << TraceEvent("::RESET BEGIN", this) << zemtc::endl);
    }
    resetDiagnostics();

    ConnectProperties kept(getAllocator());
    for (const char* const key : {"connectDiagnosticInfo", Message::SILENT_RECONNECT}) {
        kept.put(key, m_connectProperties.get(key, nullptr));
    }
    const Restorer reconnect(m_settings.reconnect);
    const Restorer timing(m_settings.timing);
    if (m_settings.reconnect) {
        closeForReconnect(failedConnectionID);
    } else {
        close(Close::AFTER_FAILURE);
    }
    for (const auto& [key, value] : kept) {
        m_connectProperties.setProperty(key.buffer(), value, true);
    }
    TRACE_LINE(this, DISTRIBUTION_INFO, TraceEvent("::RESET END", this));
}

void Connection::closeForReconnect(std::int32_t failedConnectionID) {
    m_transaction.end(true);
    if (failedConnectionID == m_physicalConnections.getAnchorConnectionID()) {
        m_statementContext.clear();
    }
    m_connectProperties.setUIntProperty(Message::FORMER_ANCHOR_ID,
                                        static_cast<std::uint32_t>(m_server.anchor.serverConnectionID));
    m_connectProperties.setUIntProperty(Message::RECONNECT_TIMEOUT,
                                        static_cast<std::uint32_t>(m_settings.clientReconnectWaitTimeout));
    close(Close::FOR_RECONNECT);
    m_physicalConnections.removeConnection(failedConnectionID);
}

Corvane_Retcode Connection::checkConnection(std::uint32_t timeout) {
    const TracedCall call(getTraceStreamer(), "Connection::checkConnection", this);
    TRACE_LINE(this, METHOD_DEBUG, "timeout=" << timeout);

    const Restorer waitTimeout(m_settings.clientReconnectWaitTimeout);
    const Restorer connectTimeout(m_settings.connectTimeout);
    const Restorer legacyServer(m_settings.legacyServer);
    const Restorer checkTimeout(m_checkTimeout);
    m_settings.legacyServer = m_settings.reconnect;  // as with an old server, a failed ping reconnects at once
    m_checkTimeout = timeout;
    applyCheckTimeout();

    return call.returns(guarded(*this, m_diag.errors, [&] {
        if (m_settings.clientPing) {
            receiveAndCachePrefetchReplyBeforeChangeTxn();  // or its session would count as busy
            PingMessage pinger(*this);
            return pingSessions(pinger, timeout);
        }
        PingQuery pinger(*this);
        return pingSessions(pinger, timeout);
    }));
}

void Connection::applyCheckTimeout() noexcept {
    if (m_checkTimeout != 0) {
        m_settings.clientReconnectWaitTimeout = static_cast<std::int32_t>(m_checkTimeout / 1000);
        m_settings.connectTimeout = m_checkTimeout;
    }
}

Corvane_Retcode Connection::pingSessions(Pinger& pinger, std::uint32_t timeout) {
    zemtc::vector<std::int32_t> ids(getAllocator());
    if (m_clientInfo.getTestAllPhysicalConnections()) {
        for (const auto& member : m_physicalConnections) {
            ids.push_back(member.first);
        }
    } else if (const std::int32_t primary = getPrimaryConnection(); primary != 0) {
        ids.push_back(primary);
    }
    if (ids.empty()) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::SessionNotConnected);
        return CORVANE_NOT_OK;
    }

    Corvane_Retcode result = CORVANE_OK;
    for (const std::int32_t id : ids) {
        bool usable = true;
        result = pinger.ping(id, timeout, usable);
        if (!succeeded(result) && !m_diag.errors) {  // a ping keeps its reasons to itself
            if (usable) {
                m_diag.errors.setRuntimeError(*this, ErrorCode::UnusableConnectionWarning);
            } else {
                const Runtime::Error& cause = m_commError.last;
                m_diag.errors.setRuntimeError(*this, ErrorCode::ConnectionDown, cause.code,
                                              static_cast<int>(sizeof cause.text),
                                              static_cast<const char*>(cause.text));
            }
        }
        if (!succeeded(result) || !usable) {
            break;
        }
    }
    return result;
}

}  // namespace Corvane
