#include "Interfaces/Corvane/impl/runtime/impl/ConnectOptionsRequest.hpp"

#include <algorithm>
#include <cstdlib>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using Id = ConnectOptionsEnum;
using Type = DataTypeCodeEnum;

constexpr std::int32_t DISTRIBUTION_PROTOCOL_VERSION = 6;
constexpr std::uint32_t ACTIVE_ACTIVE_PROTOCOL_VERSION = 2;
constexpr std::uint32_t COLUMN_ENCRYPTION_VERSION = 3;
constexpr std::uint32_t MAX_ORIGIN_SITE = 3;
constexpr std::int32_t BUILD_PLATFORM = 15;

// The bits of `CompressionLevelAndFlags`.
constexpr std::uint32_t COMPRESSION_SUPPORTED = 0x100;
constexpr std::uint32_t COMPRESSION_WANTED = 0x200;
constexpr std::uint32_t COMPRESSION_ALLOWED_LOCALLY = 0x400;

/// Appends counted options and passes over those that are refused.
class Announcer {
public:
    explicit Announcer(ConnectOptionsPart& part) : m_part(part) {}

    void flag(Id id, bool value) { m_part.addCountedOption(id, OptionValue::Bool(value)); }
    /// An option that is either true or absent.
    void flagIf(Id id, bool wanted) {
        if (wanted) {
            flag(id, true);
        }
    }
    /// Sends the low 32 bits.
    void number(Id id, std::int64_t value) {
        m_part.addCountedOption(id, OptionValue::Int(static_cast<std::int32_t>(value)));
    }
    void text(Id id, std::string_view value) {
        m_part.addCountedOption(id, OptionValue::String(value.data(), value.size()));
    }
    void textIfGiven(Id id, const char* value) {
        if (value != nullptr) {
            text(id, value);
        }
    }

private:
    ConnectOptionsPart& m_part;
};

/// The low 32 bits of the decimal number at the start of `text`; 0 without one, and for null.
std::uint32_t numberIn(const char* text) {
    return text != nullptr ? static_cast<std::uint32_t>(std::strtoll(text, nullptr, 10)) : 0;
}

bool isWord(const char* text, const char* word) {
    return text != nullptr && BasisClient::strcasecmp(text, word) == 0;
}

/// The version to offer: the highest that the client speaks, unless `argument` lowers it or turns the feature off.
std::uint32_t protocolVersion(const char* argument, std::uint32_t highest) {
    return argument != nullptr ? std::min(numberIn(argument), highest) : highest;  // "NO" and "FALSE" read as 0
}

/// The first option knows only the versions 1 and 3; later ones go into the second, beside a 1 for old servers.
void announceDataFormat(const ConnectionURI& uri, Announcer& announce) {
    const char* const argument = uri.getArgument("dataFormatSupport");
    const std::int32_t version =
        argument != nullptr ? static_cast<std::int32_t>(numberIn(argument) & 0xFF) : DATA_FORMAT_10;
    announce.number(Id::DataFormatVersion, version == DATA_FORMAT_3 ? DATA_FORMAT_3 : DATA_FORMAT_1);
    if (version == DATA_FORMAT_1 || (version >= DATA_FORMAT_4 && version <= DATA_FORMAT_10)) {
        announce.number(Id::DataFormatVersion2, version);
    }
}

void announceReconnect(const ConnectionURI& uri, Announcer& announce) {
    if (const std::uint32_t anchor = numberIn(uri.getArgument(Message::FORMER_ANCHOR_ID)); anchor != 0) {
        announce.number(Id::OriginalAnchorConnectionID, anchor);
    }
    if (const char* const timeout = uri.getArgument(Message::RECONNECT_TIMEOUT)) {
        announce.number(Id::ClientReconnectWaitTimeout, numberIn(timeout));
    }
}

void announceDistribution(const ConnectionURI& uri, Announcer& announce) {
    const DistributionMode mode = ConnectProperties::StringToDistributionMode(uri.getArgument("distribution"));
    if (mode != DistributionMode::OFF) {
        announce.flag(Id::DistributionEnabled, true);
        announce.number(Id::ClientDistributionMode, static_cast<std::int32_t>(mode));
    }
}

void announceSystemReplication(const ConnectionURI& uri, Announcer& announce) {
    announce.number(
        Id::ActiveActiveProtocolVersion,
        protocolVersion(uri.getArgument("systemReplication_protocol_version"), ACTIVE_ACTIVE_PROTOCOL_VERSION));
    const std::uint32_t site = numberIn(uri.getArgument(Message::ANCHOR_SITE_TYPE));
    announce.number(Id::ActiveActiveConnectionOriginSite, site <= MAX_ORIGIN_SITE ? site : 0);
}

void announceCompression(const ConnectionURI& uri, Announcer& announce) {
    if (uri.getBooleanArgument("compress", true)) {
        announce.number(Id::CompressionLevelAndFlags,
                        COMPRESSION_SUPPORTED | (uri.getBooleanArgument("compress", false) ? COMPRESSION_WANTED : 0) |
                            (uri.getBooleanArgument("allowLocalCompress", true) ? COMPRESSION_ALLOWED_LOCALLY : 0));
    }
}

/// The session variable wins over the client info, even when it is empty.
std::string_view operatingUser(const ConnectionURI& uri, const char* applicationUser, std::string_view osUser) {
    const char* const variable = uri.getArgument("sessionVariable:APPLICATIONUSER");
    const char* const user = variable != nullptr ? variable : applicationUser;
    return user != nullptr && *user != '\0' ? user : osUser;
}

/// Whether `side` ("CLIENT" or "SERVER") may send heartbeats. Unless one is named both may; over a WebSocket neither.
bool sendsHeartbeats(const ConnectionURI& uri, const char* side) {
    const char* const sender = uri.getArgument("HEARTBEATSENDER");
    return uri.getUIntArgument("HEARTBEATTIME", 1) != 0 && !ProxyOptions::read(uri).usesWebSocket() &&
           (sender == nullptr || isWord(sender, side));
}

std::uint32_t featureFlags(const ConnectionURI& uri) {
    struct Feature {
        std::uint32_t flag;
        const char* argument;
        bool byDefault;
        std::uint32_t needs = 0;  ///< The flag of an earlier row.
    };
    using F = FlagSet1;
    static constexpr Feature FEATURES[] = {
        {F::SupportInputTableParameter, "tableInputParameterSupport", true},
        {F::SupportInputTableParameterLOBStreaming, "tableInputParameterImplicitLobStreaming", true,
         F::SupportInputTableParameter},
        {F::LobLocator0FullValueOK, "lobLocator0FullValue", false},
        {F::SupportForceReroute, "forceReroute", true},
        {F::SupportForceRerouteOnPrepare, "forceRerouteOnPrepare", true, F::SupportForceReroute},
        {F::SupportClientRoutingInfo, "clientRoutingInfo", true},
        {F::DisabledClientRouting_IgnoreTopology, Message::EXPLICIT_IGNORE_TOPOLOGY, false,
         F::SupportClientRoutingInfo},
        {F::SupportSessionCookieOnSqlConnect, "connectSqlSessionCookie", true},
        {F::SupportSessionCookieForAllMethods_V1_Deprecated, "_sessionCookieForAllMethods_v1", false},
        {F::SupportDisconnectSessionCookie, "disconnectSessionCookie", true},
        {F::SupportSessionReattach, "allowSessionReattach", true},
        {F::SupportSessionCookieForAllMethods_V2, "sessionCookieForAllMethods", true},
        {F::SupportSystemManagedVolumeReplicationRouting, "smvrRoutingSupport", true},
        {F::SupportClientPing, "allowClientPing", true},
    };

    std::uint32_t flags = F::HoldCursorOverRollbackSupported | F::SupportDropStatementIDPart |
                          F::SupportFullCompileOnPrepare | F::Support32BitFetchSize |
                          F::SupportSessionContextOnSecondary | F::SupportImplicitXAJoinOnPrepare;
    if (sendsHeartbeats(uri, "CLIENT")) {
        flags |= F::SupportIdlePing | F::SupportIdlePingDuringRequest;
    }
    for (const Feature& feature : FEATURES) {
        if ((flags & feature.needs) == feature.needs && uri.getBooleanArgument(feature.argument, feature.byDefault)) {
            flags |= feature.flag;
        }
    }
    return flags;
}

bool sendsDiagnostics(const ConnectionURI& uri) {
    return uri.getBooleanArgument("connectDiagnosticInfo", true);
}

std::uint32_t diagnosticFlags(const ConnectionURI& uri) {
    using F = ConnDiagMetricFlagSet1;
    if (!sendsDiagnostics(uri)) {
        return 0;
    }
    if (uri.getArgument(Message::SILENT_RECONNECT) == nullptr) {
        return F::ConnDiagInfoEnabled;
    }
    return F::ConnDiagInfoEnabled |
           (uri.getBooleanArgument(Message::SILENT_RECONNECT, false) ? F::SilentReconnect : F::NonSilentReconnect);
}

}  // namespace

constinit const DataTypeCodeSet SupportedRowSlotImageResultTypes = {
    Type::SMALLINT,  Type::INT,    Type::DECIMAL, Type::REAL,    Type::DOUBLE,   Type::VARCHAR1, Type::NVARCHAR,
    Type::VARBINARY, Type::STRING, Type::NSTRING, Type::BSTRING, Type::VARCHAR2, Type::LONGDATE,
};

void writeConnectOptions(const ConnectionURI& uri, std::string_view localAddress, std::uint16_t localPort,
                         const char* applicationUser, std::string_view osUser, ConnectOptionsPart& part) {
    const auto isOn = [&uri](const char* argument) { return uri.getBooleanArgument(argument, false); };
    Announcer announce(part);

    announce.flag(Id::CompleteArrayExecution, isOn(Message::COMPLETE_ARRAY_EXECUTION));
    announceDataFormat(uri, announce);
    announceReconnect(uri, announce);
    announce.flag(Id::LargeNumberOfParametersSupport, isOn(Message::MANY_PARAMETERS));
    announce.textIfGiven(Id::ClientLocale, uri.getArgument("locale"));
    announceDistribution(uri, announce);
    announce.flagIf(Id::TavecVarcharMode, isWord(uri.getArgument("varcharMode"), "TAVEC"));
    announce.flagIf(Id::CachedViewProperty, isOn("cachedViewTS"));
    announceSystemReplication(uri, announce);
    announce.flag(Id::SelectForUpdateSupported, true);
    announce.flag(Id::CoordinatorCommitRedirectionSupported, true);
    announce.flag(Id::ImplicitXASessionSupported, true);
    announce.flag(Id::NonTransactionalPrepare, isOn("nonTransactionalPrepare"));
    announce.number(Id::DistributionProtocolVersion, DISTRIBUTION_PROTOCOL_VERSION);
    announce.flagIf(Id::TableOutputParameterMetadataSupport, isOn("tableOutputParameterSupport"));
    announce.flagIf(Id::DescribeTableOutputParameter, isOn("describeTableOutputParameter"));
    if (isOn("rowSlotImageResult")) {
        part.addRowSlotImageResultSupport(SupportedRowSlotImageResultTypes);
    }
    announce.flagIf(Id::ScrollableResultSet, isOn("scrollableResult"));
    if (const char* const associated = uri.getArgument("associatedConnectionId")) {
        announce.number(Id::AssociatedConnectionID, numberIn(associated));
    }
    announce.text(Id::OSUser, operatingUser(uri, applicationUser, osUser));
    announce.flag(Id::UpdateTopologyAnywhere, true);
    announce.flag(Id::QueryTimeoutSupported, true);
    announce.flag(Id::XOpenXAProtocolSupported, true);
    announce.text(Id::FullVersionString, BuildInfo::SIMPLE_VERSION);
    announce.textIfGiven(Id::DatabaseName, uri.getArgument("databaseName"));
    announce.number(Id::BuildPlatform, BUILD_PLATFORM);
    announce.number(Id::Endianness, static_cast<std::int32_t>(EndiannessEnum::LITTLE));
    announceCompression(uri, announce);
    announce.number(
        Id::ClientSideColumnEncryptionVersion,
        protocolVersion(uri.getArgument("clientside_encryption_protocol_version"), COLUMN_ENCRYPTION_VERSION));
    announce.flagIf(Id::ClientSideReExecutionSupported, uri.getBooleanArgument("stale_parameter_reexecute", true));
    if (sendsHeartbeats(uri, "SERVER")) {
        announce.number(Id::LRRPingTime, uri.getUIntArgument("HEARTBEATTIME", 0));
    }
    announce.number(Id::FlagSet1, featureFlags(uri));
    announce.number(Id::ConnDiagMetricFlagSet1, diagnosticFlags(uri));
    if (!localAddress.empty()) {
        announce.text(Id::ClientLocalIP, localAddress);
    }
    if (localPort != 0) {
        announce.number(Id::ClientLocalPort, localPort);
    }
    announce.textIfGiven(Id::TopologyNetworkGroup, uri.getArgument("networkGroup"));
    announce.number(Id::ClientPacketSizeLimit, uri.getUIntArgument("packetSizeLimit", INT32_MAX));
}

void writeConnectOptions(ClientCommunication* communication, const char* applicationUser, std::string_view osUser,
                         ConnectOptionsPart& part, zemtc::allocator& allocator) {
    if (communication == nullptr) {
        return;
    }
    const ConnectionURI& uri = communication->getConnectionURI();
    zemtc::ostringstream stream(allocator);
    communication->getLocalAddress(stream);
    const zemtc::string address = stream.rdbuf()->str(allocator);
    const std::uint16_t port = sendsDiagnostics(uri) ? communication->getLocalPort() : 0;
    writeConnectOptions(uri, address, port, applicationUser, osUser, part);
}

void writeCloudConnectOptions(std::string_view endPointList, std::string_view endPointHost, std::int32_t endPointPort,
                              std::string_view redirectedHost, std::int32_t redirectedPort,
                              RedirectionTypeEnum redirectionType, ConnectOptionsPart& part) {
    Announcer announce(part);
    announce.number(Id::RedirectionType, static_cast<std::uint8_t>(redirectionType));
    if (!redirectedHost.empty() && redirectedPort != 0) {
        announce.text(Id::RedirectedHost, redirectedHost);
        announce.number(Id::RedirectedPort, redirectedPort);
    }
    announce.text(Id::EndPointList, endPointList);
    announce.text(Id::EndPointHost, endPointHost);
    announce.number(Id::EndPointPort, endPointPort);
}

}  // namespace Corvane
