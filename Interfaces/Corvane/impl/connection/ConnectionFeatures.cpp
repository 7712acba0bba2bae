// What the connection takes from a connect reply, and what it tells the application about the outcome.
#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using InterfacesCommon::TracedCall;
using Settings = ConnectionSettings;

constexpr std::int32_t COMPRESSION_AGREED = 0x100 | 0x200;
constexpr std::uint64_t MAX_SHORT_FETCH_SIZE = 32767;

/// A switch of the settings as a feature. Some are there only while they are on.
struct Feature {
    const char* key;
    bool Settings::*member;
    bool onlyWhenOn = false;
};

// clang-format off
constexpr Feature FEATURES[] = {
    {"distribution_no_server_support",          &Settings::distributionNotNegotiated, true},
    {"tavecVarcharMode",                        &Settings::tavecVarcharMode,          true},
    {"splitBatchCommands",                      &Settings::splitBatchCommands,        true},
    {"partition_aware_connection_select",       &Settings::partitionAwareConnectionSelect},
    {"jxrEnabled",                              &Settings::jxrEnabled,                true},
    {"tavecItabParameter",                      &Settings::itabParameterSupported,    true},
    {"scrollableResult",                        &Settings::scrollableResultSet},
    {"nonTransactionalPrepare",                 &Settings::nonTransactionalPrepare},
    {"cachedViewTS",                            &Settings::cachedViewTS},
    {"prefetch",                                &Settings::prefetch},
    {"queryTimeout",                            &Settings::queryTimeoutSupported},
    {"xa_transaction",                          &Settings::xopenXAProtocol},
    {"cloudEdition",                            &Settings::cloudEdition},
    {"tableInputParameterSupport",              &Settings::tableInputParameterSupport},
    {"tableInputParameterImplicitLobStreaming", &Settings::tableInputParameterImplicitLobStreaming},
    {"statementHash",                           &Settings::statementHash},
    {"mixedBatchStatusOK",                      &Settings::mixedBatchStatusOK},
    {"allowReconnectOnSelect",                  &Settings::allowReconnectOnSelect},
    {"disconnectRollback",                      &Settings::disconnectRollback},
    {"allowClientPing",                         &Settings::clientPing},
};
// clang-format on

const char* digitOf(bool value) noexcept {
    return value ? "1" : "0";
}

/// The features have the application's properties already, those of a proxy and a WebSocket among them.
void describeSettings(const Settings& settings, ConnectProperties& features) {
    for (const char* const key : {Message::COMPLETE_ARRAY_EXECUTION, "decimalPrecisionAsLength", "externalTrace"}) {
        features.put(key, "1");
    }
    for (const Feature& feature : FEATURES) {
        if (settings.*feature.member || !feature.onlyWhenOn) {
            features.put(feature.key, digitOf(settings.*feature.member));
        }
    }
    features.put("distribution", ConnectProperties::DistributionModeToString(settings.distributionMode));
    features.put("partitionSelectStrategy", nameOf(settings.partitionSelectStrategy));
    features.put("ignoreTopology", digitOf(settings.isTopologyIgnored()));
    features.setUIntProperty("dataFormatSupport", settings.dataFormatVersion);
    features.setUIntProperty("systemReplication_protocol_version", settings.systemReplicationProtocolVersion);
    features.setUIntProperty("spatialTypes", settings.spatialTypes);
    features.setUIntProperty("isolationLevel", settings.isolationLevel);
    if (const ProxyOptions options = ProxyOptions::read(features); options.usesProxy()) {
        features.setUIntProperty("proxy_port", options.proxyPort);
        if (options.proxyHttp) {
            features.put("proxyHttp", "1");
            features.put("ENCRYPT", digitOf(settings.encrypt));
        }
    }
}

/// The set must not be empty.
void describeSessions(const PhysicalConnectionSet& sessions, std::int32_t primaryID, ConnectProperties& features) {
    EncodedString server(features.getAllocator());
    if (const PhysicalConnection* const anchor = sessions.find(sessions.getAnchorConnectionID())) {
        anchor->getLocation()->getTopologyHostPort(server);
    }
    features.put("currentlyConnectedServer", server.buffer());

    if (const PhysicalConnection* const primary = sessions.find(primaryID)) {
        char id[12] = {};
        std::to_chars(std::begin(id), std::end(id) - 1, primary->getServerConnectionID());
        features.put("connectionId", id);
    }
    features.put("compress", digitOf(sessions.isCompressed()));

    const PhysicalConnection& first = *sessions.begin()->second;
    features.setUIntProperty("packetSize", first.getPacketSize());
    features.setUIntProperty("packetSizeLimit", first.getPacketSizeLimit());
    zemtc::string address(features.getAllocator());
    first.getLocalAddress(address);
    if (!address.empty()) {
        features.put("anchorClientIPAddress", address.c_str());
        features.setUIntProperty("anchorClientPort", first.getLocalPort());
    }
}

void takeSessionOptions(Connection& connection, PhysicalConnection& session, ConnectOptionsPart& options) {
    std::int32_t id = -1;
    options.getConnectionID(id);
    TRACE_LINE(connection, DISTRIBUTION_INFO,
               "PROTOCOL CONNECT OPTIONS RECEIVED FROM SERVER:" << zemtc::endl
                                                                << options);
    TRACE_FORCED(connection, DISTRIBUTION_ERROR,
                 TraceEvent("::CONNECTION REPLY", &connection)
                     << zemtc::endl
                     << "  SERVER CONNECTION ID: " << id << zemtc::endl
                     << "  CLIENT CONNECTION ID: " << session.getClientConnectionID());
    session.setServerConnectionID(id);
    if (zemtc::ostream* const stream = traceStream(connection, Channel::SQL_INFO)) {
        session.sqlTrace(*stream);
    }
    if ((options.getCompressionLevelAndFlags() & COMPRESSION_AGREED) == COMPRESSION_AGREED) {
        session.enableCompression();
        TRACE_LINE(connection, SQL_DEBUG, "NETWORK COMPRESSION ENABLED");
    }
}

/// Lets a property that the application has set overrule `value`.
void overrule(const Connection& connection, bool& value, const char* key, const char* label, TraceChannel channel) {
    if (connection.connectProperties().containsProperty(key, false)) {
        value = connection.connectProperties().getBooleanProperty(key, value);
        if (zemtc::ostream* const stream = traceStream(connection, channel)) {
            *stream << label << int{value} << zemtc::endl;
        }
    }
}

template <class Number>
Number traced(const Connection& connection, const char* method, Number value) {
    return TracedCall(connection.getTraceStreamer(), method, &connection).returns(value);
}

}  // namespace

// ---- The connect reply

Corvane_Retcode Connection::evaluateConnectOptions(PhysicalConnection& session, ConnectOptionsPart& options,
                                                   int nodeCount, bool& forceReconnect, bool isAnchor) {
    const TracedCall call(getTraceStreamer(), "Connection::evaluateConnectOption", this);
    const bool hasOptions = options.firstOption();
    if (hasOptions) {
        takeSessionOptions(*this, session, options);
    } else {
        TRACE_LINE(this, SQL_ERROR, "*** NO VALID CONNECT OPTION REPL ***");
    }
    if (!isAnchor) {
        return call.returns(hasOptions ? CORVANE_OK : CORVANE_NOT_OK);
    }

    const std::int32_t engineDataFormat = options.getEngineDataFormat();
    if (hasOptions) {
        if (!evaluateEnhancedWarnings()) {
            return call.returns(CORVANE_NOT_OK);
        }
        if (!options.getCompleteArrayExecution()) {
            m_diag.errors.setRuntimeError(*this, ErrorCode::KernelNotSupported, "complete array execution not enabled");
        }
        TRACE_LINE(this, SQL_DEBUG, "ENGINE DATA FORMAT VERSION: " << engineDataFormat);
    }
    m_settings.initFromConnectOptionsPart(options, m_connectProperties.get("maxLazyDroppedStatements", nullptr),
                                          m_connectProperties.getUInt4Property("HEARTBEATTIME", 0), getTracer());

    overrule(*this, m_settings.reconnect, "reconnect", "RECONNECT SETTING BY APP: ", Channel::DISTRIBUTION_INFO);
    m_settings.distributionNotNegotiated = false;
    if (hasOptions) {
        requireCompleteClientInfo();
        if (m_settings.tavecVarcharMode && !m_clientInfo.containsProperty("tavecVarcharMode", true)) {
            m_clientInfo.setProperty("tavecVarcharMode", "TRUE", Encoding::Ascii);
        }
        negotiateDistribution(options, nodeCount, forceReconnect);
        overrule(*this, m_settings.statementRoutingWarnings, "statementRoutingWarnings",
                 "ROUTING WARNING SETTING BY APP: ", Channel::DISTRIBUTION_INFO);
        overrule(*this, m_settings.packetCaching, "packetCaching", "PACKET CACHING BY APP: ", Channel::SQL_DEBUG);
        overrule(*this, m_clientRoutingInfoEnabled, "clientRoutingInfo",
                 "CLIENT ROUTING INFO ENABLED: ", Channel::DISTRIBUTION_INFO);
    }

    const bool isRecentServer = m_settings.serverVersionMajor > 2 ||
                                (m_settings.serverVersionMajor == 2 && m_settings.serverVersionRevision >= 50);
    m_secondarySessionFallback = m_connectProperties.getBooleanProperty("secondarySessionFallback", isRecentServer);
    TRACE_FORCED(this, DISTRIBUTION_ERROR,
                 "Secondary Session Fallback: "
                     << (m_secondarySessionFallback ? "Enabled" : "Disabled") << zemtc::endl
                     << "DISTRIBUTION: " << ConnectProperties::DistributionModeToString(m_settings.distributionMode));

    const auto wantedFormat = static_cast<std::uint8_t>(m_connectProperties.getUInt4Property("dataFormatSupport", 0));
    if (wantedFormat > 2 && wantedFormat > engineDataFormat) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::DataFormatNotSupported, engineDataFormat, wantedFormat);
        return call.returns(CORVANE_NOT_OK);
    }

    evaluateClientSideEncryption(options, forceReconnect);
    TRACE_LINE(this, SQL_DEBUG,
               "STALE PARAMETER RE-EXECUTE " << (m_settings.staleParameterReexecute ? "SUPPORTED" : "NOT SUPPORTED"));

    // A reconnect goes to the database that was reached, unless the cloud's front server has chosen that.
    if (m_logon.databaseName.isEmpty() && m_logon.redirectionType != RedirectionTypeEnum::TENANTWITHAZAWARE &&
        m_logon.redirectionType != RedirectionTypeEnum::SMVRREPLICA) {
        std::uint32_t length = 0;
        const char* const name = options.getDatabaseName(length);
        m_logon.databaseName.set(name, length, Encoding::Ascii);
    }
    if (!m_settings.fetchSize32Bit && m_settings.fetchSize > MAX_SHORT_FETCH_SIZE) {
        TRACE_LINE(
            this, SQL_DEBUG,
            "REDUCING FETCHSIZE CONNECTION PROPERTY FROM " << m_settings.fetchSize << " TO " << MAX_SHORT_FETCH_SIZE);
        m_settings.fetchSize = MAX_SHORT_FETCH_SIZE;
    }
    return call.returns(CORVANE_OK);
}

bool Connection::evaluateEnhancedWarnings() {
    overrule(*this, m_diag.enhancedWarnings, "enhancedWarnings", "ENHANCED WARNINGS BY APP: ", Channel::SQL_DEBUG);
    if (m_diag.enhancedWarnings && !m_environment->isWarningAPIEnabled()) {
        m_diag.enhancedWarnings = false;
        m_diag.errors.setRuntimeError(*this, ErrorCode::EnhancedWarningsWithoutWarningApi);
        return false;
    }
    return true;
}

void Connection::negotiateDistribution(ConnectOptionsPart& options, int nodeCount, bool& forceReconnect) {
    if (!m_settings.isTopologyIgnored() && options.findOption(ConnectOptionsEnum::ClientDistributionMode) == PI_OK) {
        const auto mode = static_cast<DistributionMode>(options.getOptionIntValue());
        TRACE_LINE(this, DISTRIBUTION_INFO,
                   "DISTRIBUTION MODE NEGOTIATED IS: " << ConnectProperties::DistributionModeToString(mode));
        updateDistributionMode(mode, nodeCount, forceReconnect);
        return;
    }
    m_settings.distributionMode = DistributionMode::OFF;
    m_settings.distributionNotNegotiated = true;
    TRACE_LINE(this, DISTRIBUTION_WARNING,
               "DISTRIBUTION IS NOT SUPPORTED "
                   << (m_settings.isTopologyIgnored() ? "BECAUSE IGNORETOPOLOGY IS ENABLED" : "BY THE SERVER"));
}

void Connection::evaluateClientSideEncryption(ConnectOptionsPart& options, bool& forceReconnect) {
    updateClientsideEncryptionVersion(options, forceReconnect);
    if (!forceReconnect && m_clientSideEncryption.version != 0) {
        TRACE_LINE(this, SQL_DEBUG, "CLIENTSIDE ENCRYPTION PROTOCOL VERSION: " << m_clientSideEncryption.version);
    } else if (!forceReconnect) {
        TRACE_LINE(this, SQL_DEBUG, "CLIENTSIDE ENCRYPTION NOT SUPPORTED");
    }
    if (const char* const text = m_connectProperties.get("clientside_encryption_alter_table_batchSize", nullptr)) {
        if (const long long rows = std::strtoll(text, nullptr, 10); rows > 0 && rows <= INT32_MAX) {
            m_clientSideEncryption.batchSize = static_cast<std::int32_t>(rows);
        }
    }
}

void Connection::updateClientsideEncryptionVersion(ConnectOptionsPart& options, bool& forceReconnect) {
    const TracedCall call(getTraceStreamer(), "Connection::updateClientsideEncryptionVersion", this);
    const auto offered = static_cast<std::uint32_t>(options.getClientSideColumnEncryptionVersion());
    const std::uint32_t revision = m_settings.serverVersionRevision;
    if (offered == 0 || m_settings.serverVersionMajor != 2 || revision < 10 || revision > 29) {
        m_clientSideEncryption.version = offered;
        return;
    }
    TRACE_LINE(this, METHOD_INFO,
               TraceEvent("::UPDATE CLIENTSIDE ENCRYPTION VERSION", this)
                   << zemtc::endl
                   << "CHANGED FROM " << offered << " TO UNSUPPORTED AS OLDER Quenda 2 SERVER WAS DETECTED(Quenda "
                   << m_settings.serverVersionMajor << " rev." << revision << " patch " << m_settings.serverVersionPatch
                   << " epoch " << m_settings.serverVersionEpoch << ')');
    m_connectProperties.put("clientside_encryption_protocol_version", "0");
    forceReconnect = true;
}

void Connection::evaluateQSRAndSMVRConnectOptions(ConnectOptionsPart& options) {
    const auto flags = static_cast<std::uint32_t>(options.getIntOption(ConnectOptionsEnum::FlagSet1, 0));
    m_settings.smvrRoutingSupported = (flags & FlagSet1::SupportSystemManagedVolumeReplicationRouting) != 0;
    m_settings.smvrPartitionAware = m_settings.smvrRoutingSupported &&
                                    (flags & FlagSet1::SupportSMVRPartitionInfo) != 0 &&
                                    m_connectProperties.getBooleanProperty("smvrPartitionAwareSupport", true);
    if (!options.firstOption()) {
        return;
    }
    const auto version = static_cast<std::uint32_t>(options.getActiveActiveProtocolVersion());
    m_settings.systemReplicationProtocolVersion = version;
    if (version != 0) {
        TRACE_LINE(this, SQL_DEBUG, "SYSTEM REPLICATION PROTOCOL VERSION: " << version);
    } else {
        TRACE_LINE(this, SQL_DEBUG, "SYSTEM REPLICATION NOT SUPPORTED");
    }
    if (m_settings.smvrRoutingSupported) {
        TRACE_LINE(this, SQL_DEBUG, "SERVER SUPPORTS SMVR ROUTING");
    }
}

void Connection::setReattachTokenFromConnectReply(PhysicalConnection& session,
                                                  const Communication::Protocol::ReplySegment& reply) {
    if (!m_settings.sessionReattach) {
        return;
    }
    if (SessionReattachPart part(reply.FindPart(PartKindEnum::SESSION_REATTACH)); part.isValid()) {
        std::uint32_t length = 0;
        if (const char* const token = part.getReattachToken(length)) {
            session.setReattachToken(token, length);
        }
    } else if (session.isQSROrSMVRRouted()) {
        TRACE_LINE(this, DISTRIBUTION_WARNING,
                   "INTERNAL WARNING: QSR OR SMVR ROUTED CONNECT REPLY IS MISSING THE REATTACH TOKEN");
    } else {
        TRACE_FORCED(this, DISTRIBUTION_ERROR, "INTERNAL ERROR: CONNECT REPLY IS MISSING THE REATTACH TOKEN");
    }
}

void Connection::setDBSIDFromConnectOptions(EncodedString& dbsid, ConnectOptionsPart& options) {
    const TracedCall call(getTraceStreamer(), "Connection::setDBSIDFromConnectOptions", this);
    std::uint32_t nameLength = 0;
    std::uint32_t idLength = 0;
    const char* const name = options.getDatabaseName(nameLength);
    const char* const id = options.getSystemID(idLength);

    if (&dbsid == &m_server.dbsid) {  // a further session may turn out to be with another database
        m_server.databaseName.assign(name != nullptr ? name : "", nameLength);
        if (id != nullptr && idLength < sizeof m_server.systemID) {
            *std::copy_n(id, idLength, m_server.systemID) = '\0';
        }
    }
    if (name == nullptr || id == nullptr) {
        TRACE_LINE(this, METHOD_ERROR, "databaseName or systemID not found in ConnectOptionsPart");
        return;
    }
    dbsid.set(name, nameLength, Encoding::CESU8);
    dbsid.append(id, Encoding::CESU8, idLength);
    TRACE_LINE(this, METHOD_DEBUG, "dbsid=" << dbsid);
}

// ---- For the application

Corvane_Retcode Connection::getConnectionFeatures(ConnectProperties& features) {
    const TracedCall call(getTraceStreamer(), "Connection::getConnectionFeatures", this);
    TRACE_LINE(this, SQL_INFO, TraceEvent("::GET CONNECTION FEATURES", this));
    return call.returns(guarded(*this, m_diag.errors, [&] {
        const bool isOwnMap = &features == &m_connectProperties;
        features.put("reconnect", digitOf(m_settings.reconnect));
        if (isClosed()) {
            for (const char* const key : {Message::COMPLETE_ARRAY_EXECUTION, "currentUser", "dataFormatSupport",
                                          "distribution", Message::MANY_PARAMETERS}) {
                features.put(key, m_connectProperties.get(key, nullptr));
            }
            m_diag.errors.setRuntimeError(*this, ErrorCode::SessionNotConnected);
            return CORVANE_NOT_OK;
        }

        if (!isOwnMap) {
            features = m_connectProperties;
        }
        describeSettings(m_settings, features);
        describeSessions(m_physicalConnections, getPrimaryConnection(), features);
        features.put("preferredHosts", m_logon.serverNode.buffer());
        TRACE_LINE(this, SQL_INFO, "CONNECTION FEATURES: " << zemtc::endl << features);
        return CORVANE_OK;
    }));
}

ClientInfo* Connection::getClientInfo() {
    resetDiagnostics();
    return traced(*this, "Connection::getClientInfo", &m_clientInfo);
}

std::uint32_t Connection::getServerVersionMajor() const {
    return traced(*this, "Connection::getServerVersionMajor", m_settings.serverVersionMajor);
}

std::uint32_t Connection::getServerVersionRevision() const {
    return traced(*this, "Connection::getServerVersionRevision", m_settings.serverVersionRevision);
}

std::uint32_t Connection::getServerVersionPatch() const {
    return traced(*this, "Connection::getServerVersionPatch", m_settings.serverVersionPatch);
}

std::uint64_t Connection::getServerVersionEpoch() const {
    return traced(*this, "Connection::getServerVersionEpoch", m_settings.serverVersionEpoch);
}

std::uint32_t Connection::getKernelVersion() const {
    return traced(*this, "Connection::getKernelVersion", std::uint32_t{0});
}

}  // namespace Corvane
