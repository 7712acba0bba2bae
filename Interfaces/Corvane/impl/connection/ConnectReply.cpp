#include "Interfaces/Corvane/impl/connection/ConnectReply.hpp"

#include <algorithm>
#include <cstdlib>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using InterfacesCommon::TracedCall;
using Encoding = Corvane_StringEncodingType::Encoding;

constexpr std::int32_t COMPRESSION_AGREED = 0x100 | 0x200;
constexpr std::uint64_t MAX_SHORT_FETCH_SIZE = 32767;

/// Lets a property that the application has set overrule `value`.
void overrule(const Connection& connection, bool& value, const char* key, const char* label, TraceChannel channel) {
    if (connection.connectProperties().containsProperty(key, false)) {
        value = connection.connectProperties().getBooleanProperty(key, value);
        if (zemtc::ostream* const stream = traceStream(connection, channel)) {
            *stream << label << int{value} << zemtc::endl;
        }
    }
}

}  // namespace

ConnectReply::ConnectReply(Connection& connection, PhysicalConnection& session, const Segment& segment) noexcept
    : m_connection(connection),
      m_settings(connection.settings()),
      m_session(session),
      m_segment(segment),
      m_options(segment.FindPart(PartKindEnum::CONNECTOPTIONS)) {}

// ---- Of every session

void ConnectReply::setDBSIDFromConnectOptions(EncodedString& dbsid) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::setDBSIDFromConnectOptions", &m_connection);
    std::uint32_t nameLength = 0;
    std::uint32_t idLength = 0;
    const char* const name = m_options.getDatabaseName(nameLength);
    const char* const id = m_options.getSystemID(idLength);

    if (name == nullptr || id == nullptr) {
        TRACE_LINE(m_connection, METHOD_ERROR, "databaseName or systemID not found in ConnectOptionsPart");
        return;
    }
    dbsid.set(name, nameLength, Encoding::CESU8);
    dbsid.append(id, Encoding::CESU8, idLength);
    TRACE_LINE(m_connection, METHOD_DEBUG, "dbsid=" << dbsid);
}

Corvane_Retcode ConnectReply::evaluateConnectOptions() {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::evaluateConnectOption", &m_connection);
    return call.returns(takeSessionOptions() ? CORVANE_OK : CORVANE_NOT_OK);
}

bool ConnectReply::takeSessionOptions() {
    if (!m_options.firstOption()) {
        TRACE_LINE(m_connection, SQL_ERROR, "*** NO VALID CONNECT OPTION REPL ***");
        return false;
    }
    std::int32_t id = -1;
    m_options.getConnectionID(id);
    TRACE_LINE(m_connection, DISTRIBUTION_INFO,
               "PROTOCOL CONNECT OPTIONS RECEIVED FROM SERVER:" << zemtc::endl
                                                                << m_options);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 TraceEvent("::CONNECTION REPLY", &m_connection)
                     << zemtc::endl
                     << "  SERVER CONNECTION ID: " << id << zemtc::endl
                     << "  CLIENT CONNECTION ID: " << m_session.getClientConnectionID());
    m_session.setServerConnectionID(id);
    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_INFO)) {
        m_session.sqlTrace(*stream);
    }
    if ((m_options.getCompressionLevelAndFlags() & COMPRESSION_AGREED) == COMPRESSION_AGREED) {
        m_session.enableCompression();
        TRACE_LINE(m_connection, SQL_DEBUG, "NETWORK COMPRESSION ENABLED");
    }
    return true;
}

void ConnectReply::setReattachTokenFromConnectReply() {
    if (!m_settings.sessionReattach) {
        return;
    }
    if (SessionReattachPart part(m_segment.FindPart(PartKindEnum::SESSION_REATTACH)); part.isValid()) {
        std::uint32_t length = 0;
        if (const char* const token = part.getReattachToken(length)) {
            m_session.setReattachToken(token, length);
        }
    } else if (m_session.isQSROrSMVRRouted()) {
        TRACE_LINE(m_connection, DISTRIBUTION_WARNING,
                   "INTERNAL WARNING: QSR OR SMVR ROUTED CONNECT REPLY IS MISSING THE REATTACH TOKEN");
    } else {
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, "INTERNAL ERROR: CONNECT REPLY IS MISSING THE REATTACH TOKEN");
    }
}

void ConnectReply::setVolumeZeroError(Error& errors) const {
    zemtc::string address(m_connection.getAllocator());
    m_session.buildAddressInfoForError(address);
    errors.setRuntimeError(m_connection, ErrorCode::ServerVolumeIdZero, address.c_str());
}

// ---- Of the anchor

void AnchorReply::takeServerIdentity(ServerIdentity& server) {
    std::uint32_t nameLength = 0;
    std::uint32_t idLength = 0;
    const char* const name = m_options.getDatabaseName(nameLength);
    const char* const id = m_options.getSystemID(idLength);
    server.databaseName.assign(name != nullptr ? name : "", nameLength);
    if (id != nullptr && idLength < sizeof server.systemID) {
        *std::copy_n(id, idLength, server.systemID) = '\0';
    }
    setDBSIDFromConnectOptions(server.dbsid);
}

void AnchorReply::evaluateQSRAndSMVRConnectOptions() {
    const auto flags = static_cast<std::uint32_t>(m_options.getIntOption(ConnectOptionsEnum::FlagSet1, 0));
    m_settings.smvrRoutingSupported = (flags & FlagSet1::SupportSystemManagedVolumeReplicationRouting) != 0;
    m_settings.smvrPartitionAware = m_settings.smvrRoutingSupported &&
                                    (flags & FlagSet1::SupportSMVRPartitionInfo) != 0 &&
                                    m_properties.getBooleanProperty("smvrPartitionAwareSupport", true);
    if (!m_options.firstOption()) {
        return;
    }
    const auto version = static_cast<std::uint32_t>(m_options.getActiveActiveProtocolVersion());
    m_settings.systemReplicationProtocolVersion = version;
    if (version != 0) {
        TRACE_LINE(m_connection, SQL_DEBUG, "SYSTEM REPLICATION PROTOCOL VERSION: " << version);
    } else {
        TRACE_LINE(m_connection, SQL_DEBUG, "SYSTEM REPLICATION NOT SUPPORTED");
    }
    if (m_settings.smvrRoutingSupported) {
        TRACE_LINE(m_connection, SQL_DEBUG, "SERVER SUPPORTS SMVR ROUTING");
    }
}

Corvane_Retcode AnchorReply::evaluateConnectOptions(int nodeCount, bool& forceReconnect) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::evaluateConnectOption", &m_connection);
    const bool hasOptions = takeSessionOptions();
    const std::int32_t engineDataFormat = m_options.getEngineDataFormat();
    if (hasOptions) {
        if (!evaluateEnhancedWarnings()) {
            return call.returns(CORVANE_NOT_OK);
        }
        if (!m_options.getCompleteArrayExecution()) {
            m_connection.error().setRuntimeError(m_connection, ErrorCode::KernelNotSupported,
                                                 "complete array execution not enabled");
        }
        TRACE_LINE(m_connection, SQL_DEBUG, "ENGINE DATA FORMAT VERSION: " << engineDataFormat);
    }
    m_settings.initFromConnectOptionsPart(m_options, m_properties.get("maxLazyDroppedStatements", nullptr),
                                          m_properties.getUInt4Property("HEARTBEATTIME", 0), m_connection.getTracer());

    overrule(m_connection, m_settings.reconnect, "reconnect", "RECONNECT SETTING BY APP: ", Channel::DISTRIBUTION_INFO);
    m_settings.distributionNotNegotiated = false;
    if (hasOptions) {
        ClientInfo& clientInfo = m_connection.clientInfo();
        clientInfo.requireAllEntries();
        if (m_settings.tavecVarcharMode && !clientInfo.containsProperty("tavecVarcharMode", true)) {
            clientInfo.setProperty("tavecVarcharMode", "TRUE", Encoding::Ascii);
        }
        negotiateDistribution(nodeCount, forceReconnect);
        overrule(m_connection, m_settings.statementRoutingWarnings, "statementRoutingWarnings",
                 "ROUTING WARNING SETTING BY APP: ", Channel::DISTRIBUTION_INFO);
        overrule(m_connection, m_settings.packetCaching, "packetCaching",
                 "PACKET CACHING BY APP: ", Channel::SQL_DEBUG);
        overrule(m_connection, m_settings.clientRoutingInfoEnabled, "clientRoutingInfo",
                 "CLIENT ROUTING INFO ENABLED: ", Channel::DISTRIBUTION_INFO);
    }

    const bool isRecentServer = m_settings.serverVersionMajor > 2 ||
                                (m_settings.serverVersionMajor == 2 && m_settings.serverVersionRevision >= 50);
    m_settings.secondarySessionFallback = m_properties.getBooleanProperty("secondarySessionFallback", isRecentServer);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "Secondary Session Fallback: "
                     << (m_settings.secondarySessionFallback ? "Enabled" : "Disabled") << zemtc::endl
                     << "DISTRIBUTION: " << ConnectProperties::DistributionModeToString(m_settings.distributionMode));

    const auto wantedFormat = static_cast<std::uint8_t>(m_properties.getUInt4Property("dataFormatSupport", 0));
    if (wantedFormat > 2 && wantedFormat > engineDataFormat) {
        m_connection.error().setRuntimeError(m_connection, ErrorCode::DataFormatNotSupported, engineDataFormat,
                                             wantedFormat);
        return call.returns(CORVANE_NOT_OK);
    }

    evaluateClientSideEncryption(forceReconnect);
    TRACE_LINE(m_connection, SQL_DEBUG,
               "STALE PARAMETER RE-EXECUTE " << (m_settings.staleParameterReexecute ? "SUPPORTED" : "NOT SUPPORTED"));

    // A reconnect goes to the database that was reached, unless the cloud's front server has chosen that.
    if (m_logon.databaseName.isEmpty() && m_logon.redirectionType != RedirectionTypeEnum::TENANTWITHAZAWARE &&
        m_logon.redirectionType != RedirectionTypeEnum::SMVRREPLICA) {
        std::uint32_t length = 0;
        const char* const name = m_options.getDatabaseName(length);
        m_logon.databaseName.set(name, length, Encoding::Ascii);
    }
    if (!m_settings.fetchSize32Bit && m_settings.fetchSize > MAX_SHORT_FETCH_SIZE) {
        TRACE_LINE(
            m_connection, SQL_DEBUG,
            "REDUCING FETCHSIZE CONNECTION PROPERTY FROM " << m_settings.fetchSize << " TO " << MAX_SHORT_FETCH_SIZE);
        m_settings.fetchSize = MAX_SHORT_FETCH_SIZE;
    }
    return call.returns(CORVANE_OK);
}

bool AnchorReply::evaluateEnhancedWarnings() {
    bool& enhancedWarnings = m_connection.diagnostics().enhancedWarnings;
    overrule(m_connection, enhancedWarnings, "enhancedWarnings", "ENHANCED WARNINGS BY APP: ", Channel::SQL_DEBUG);
    if (enhancedWarnings && !m_connection.getEnvironment().isWarningAPIEnabled()) {
        enhancedWarnings = false;
        m_connection.error().setRuntimeError(m_connection, ErrorCode::EnhancedWarningsWithoutWarningApi);
        return false;
    }
    return true;
}

void AnchorReply::negotiateDistribution(int nodeCount, bool& forceReconnect) {
    if (!m_settings.isTopologyIgnored() && m_options.findOption(ConnectOptionsEnum::ClientDistributionMode) == PI_OK) {
        const auto mode = static_cast<DistributionMode>(m_options.getOptionIntValue());
        TRACE_LINE(m_connection, DISTRIBUTION_INFO,
                   "DISTRIBUTION MODE NEGOTIATED IS: " << ConnectProperties::DistributionModeToString(mode));
        updateDistributionMode(mode, nodeCount, forceReconnect);
        return;
    }
    m_settings.distributionMode = DistributionMode::OFF;
    m_settings.distributionNotNegotiated = true;
    TRACE_LINE(m_connection, DISTRIBUTION_WARNING,
               "DISTRIBUTION IS NOT SUPPORTED "
                   << (m_settings.isTopologyIgnored() ? "BECAUSE IGNORETOPOLOGY IS ENABLED" : "BY THE SERVER"));
}

void AnchorReply::updateDistributionMode(DistributionMode mode, int nodeCount, bool& forceReconnect) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::updateDistributionMode", &m_connection);
    TRACE_LINE(m_connection, METHOD_DEBUG, "distributionMode=" << static_cast<std::int32_t>(mode));
    if (mode < DistributionMode::OFF || mode > DistributionMode::ALL) {
        mode = DistributionMode::OFF;
    }
    const DistributionMode current = m_settings.distributionMode;
    if (mode == current) {
        return;
    }

    const char* const name = ConnectProperties::DistributionModeToString(mode);
    if (nodeCount != 1 && distributesConnections(mode) != distributesConnections(current)) {
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                     TraceEvent("::UPDATE DISTRIBUTION MODE", &m_connection)
                         << zemtc::endl
                         << "CHANGED FROM " << ConnectProperties::DistributionModeToString(current) << " TO " << name
                         << " WITH " << nodeCount << " DISTRIBUTED NODES, FORCING RECONNECT");
        forceReconnect = true;
    }
    m_properties.put("distribution", name);
    m_settings.distributionMode = mode;
}

void AnchorReply::evaluateClientSideEncryption(bool& forceReconnect) {
    updateClientsideEncryptionVersion(forceReconnect);
    if (!forceReconnect && m_settings.clientSideEncryptionVersion != 0) {
        TRACE_LINE(m_connection, SQL_DEBUG,
                   "CLIENTSIDE ENCRYPTION PROTOCOL VERSION: " << m_settings.clientSideEncryptionVersion);
    } else if (!forceReconnect) {
        TRACE_LINE(m_connection, SQL_DEBUG, "CLIENTSIDE ENCRYPTION NOT SUPPORTED");
    }
    if (const char* const text = m_properties.get("clientside_encryption_alter_table_batchSize", nullptr)) {
        if (const long long rows = std::strtoll(text, nullptr, 10); rows > 0 && rows <= INT32_MAX) {
            m_settings.clientSideEncryptionBatchSize = static_cast<std::int32_t>(rows);
        }
    }
}

void AnchorReply::updateClientsideEncryptionVersion(bool& forceReconnect) {
    const TracedCall call(m_connection.getTraceStreamer(), "Connection::updateClientsideEncryptionVersion",
                          &m_connection);
    const auto offered = static_cast<std::uint32_t>(m_options.getClientSideColumnEncryptionVersion());
    const std::uint32_t revision = m_settings.serverVersionRevision;
    if (offered == 0 || m_settings.serverVersionMajor != 2 || revision < 10 || revision > 29) {
        m_settings.clientSideEncryptionVersion = offered;
        return;
    }
    TRACE_LINE(m_connection, METHOD_INFO,
               TraceEvent("::UPDATE CLIENTSIDE ENCRYPTION VERSION", &m_connection)
                   << zemtc::endl
                   << "CHANGED FROM " << offered << " TO UNSUPPORTED AS OLDER Quenda 2 SERVER WAS DETECTED(Quenda "
                   << m_settings.serverVersionMajor << " rev." << revision << " patch " << m_settings.serverVersionPatch
                   << " epoch " << m_settings.serverVersionEpoch << ')');
    m_properties.put("clientside_encryption_protocol_version", "0");
    forceReconnect = true;
}

}  // namespace Corvane
