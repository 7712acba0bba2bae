// What the connection tells the application about the outcome of a connect.
#include <charconv>
#include <iterator>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;
using Settings = ConnectionSettings;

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

template <class Number>
Number traced(const Connection& connection, const char* method, Number value) {
    return TracedCall(connection.getTraceStreamer(), method, &connection).returns(value);
}

}  // namespace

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
