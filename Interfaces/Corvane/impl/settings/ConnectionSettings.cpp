#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <string_view>
#include <utility>

#include "Authentication/Client/Configuration/Configuration.hpp"
#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "BasisClient/StringUtil.hpp"
#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/settings/ProxyOptions.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using Settings = ConnectionSettings;
using Communication::Protocol::DistributionMode;

constexpr auto ASCII = Corvane_StringEncodingType::Ascii;

// ---- Switches

struct Switch {
    const char* property;
    bool Settings::*member;
    bool defaultValue;
};

// clang-format off
/// Read once for a connect or reconnect, before there is a session.
constexpr Switch SWITCHES_BEFORE_LOGON[] = {
    {"cachedViewTS",                            &Settings::cachedViewTS,                            true},
    {"splitBatchCommands",                      &Settings::splitBatchCommands,                      true},
    {"splitBatchNoPartitionInfo",               &Settings::splitBatchNoPartitionInfo,               false},
    {"splitBatchImplicitXA",                    &Settings::splitBatchImplicitXA,                    true},
    {"partition_aware_connection_select",       &Settings::partitionAwareConnectionSelect,          true},
    {"prefetch",                                &Settings::prefetch,                                true},
    {"allowPrefetchLob",                        &Settings::allowPrefetchLob,                        false},
    {"emptyTimestampIsNull",                    &Settings::emptyTimestampIsNull,                    true},
    {"isoTimestampOutput",                      &Settings::isoTimestampOutput,                      false},
    {"lobSupportedDatabaseProcedure",           &Settings::lobSupportedDatabaseProcedure,           false},
    {"forceReroute",                            &Settings::forceReroute,                            true},
    {"rerouteAfterReprepare",                   &Settings::rerouteAfterReprepare,                   true},
    {"stale_parameter_reexecute",               &Settings::staleParameterReexecute,                 true},
    {"tableInputParameterSupport",              &Settings::tableInputParameterSupport,              true},
    {"tableInputParameterImplicitLobStreaming", &Settings::tableInputParameterImplicitLobStreaming, true},
    {"lockUserStoreOnKeyRead",                  &Settings::lockUserStoreOnKeyRead,                  false},
    {"statementHash",                           &Settings::statementHash,                           false},
    {"statementRoutingFailureBackoff",          &Settings::statementRoutingFailureBackoff,          true},
    {"mixedBatchStatusOK",                      &Settings::mixedBatchStatusOK,                      false},
    {"allowReconnectOnSelect",                  &Settings::allowReconnectOnSelect,                  false},
    {"disconnectRollback",                      &Settings::disconnectRollback,                      true},
    {"sendDisconnect",                          &Settings::sendDisconnect,                          true},
    {"fixedSqlColumnsOctetLength",              &Settings::fixedSqlColumnsOctetLength,              true},
    {"retryPreferredAddressOnRedirectFail",     &Settings::retryPreferredAddressOnRedirectFail,     true},
};

/// Read anew for each server that is tried, before its connect reply is. Three are in both tables: the reply of an
/// earlier server may have switched them off.
constexpr Switch SWITCHES_AFTER_LOGON[] = {
    {"chopBlanksInput",              &Settings::chopBlanksInput,              false},
    {"spaceOption",                  &Settings::spaceOption,                  false},
    {"simulate_noDataFound",         &Settings::simulateNoDataFound,          true},
    {"chopBlanks",                   &Settings::chopBlanks,                   false},
    {"tavecTimeFormat",              &Settings::tavecTimeFormat,              false},
    {"timestampPadding",             &Settings::timestampPadding,             true},
    {"reportDecfloatScale",          &Settings::reportDecfloatScale,          false},
    {"compatibleMetadata",           &Settings::compatibleMetadata,           false},
    {"disableDateToCharacter",       &Settings::disableDateToCharacter,       false},
    {"splitBatchCommands",           &Settings::splitBatchCommands,           true},
    {"scrollableResult",             &Settings::scrollableResultSet,          false},
    {"cachedViewTS",                 &Settings::cachedViewTS,                 true},
    {"prefetch",                     &Settings::prefetch,                     true},
    {"ENCRYPT",                      &Settings::encrypt,                      false},
    {"routeDirectExecute",           &Settings::routeDirectExecute,           false},
    {"allowFetchWarnings",           &Settings::allowFetchWarnings,           false},
    {"connDownRollbackError",        &Settings::connDownRollbackError,        false},
    {"stopFillingRowDataAfterError", &Settings::stopFillingRowDataAfterError, false},
};

/// What the SQL mode ORVIKZULM implies.
constexpr std::pair<const char*, const char*> ZULM_PROPERTIES[] = {
    {"chopBlanksInput",              "1"},
    {"spaceOption",                  "0"},
    {"simulate_noDataFound",         "0"},
    {"tavecTimeFormat",              "1"},
    {"reportDecfloatScale",          "1"},
    {"tableOutputParameterSupport",  "1"},
    {"describeTableOutputParameter", "1"},
};
// clang-format on

void readSwitches(Settings& settings, std::span<const Switch> switches, const ConnectProperties& properties) {
    for (const Switch& row : switches) {
        settings.*row.member = properties.getBooleanProperty(row.property, row.defaultValue);
    }
}

// ---- Words

template <class Enum>
struct Word {
    const char* name;
    Enum value;
};

constexpr Word<SQLMode> SQL_MODES[] = {
    {"INTERNAL", SQLMode::Internal}, {"ANSI", SQLMode::ANSI},           {"DB2", SQLMode::DB2},
    {"ORACLE", SQLMode::Oracle},     {"ORVIKZULM", SQLMode::OrvikZULM},
};
constexpr Word<PartitionSelectStrategy> STRATEGIES[] = {
    {"FIRSTFIT", PartitionSelectStrategy::FirstFit},
    {"ROUNDROBIN", PartitionSelectStrategy::RoundRobin},
    {"SELECTONE", PartitionSelectStrategy::SelectOne},
};
constexpr Word<PrimaryConnectionPolicy> POLICIES[] = {
    {"LASTEXECUTE", PrimaryConnectionPolicy::LastExecute},
    {"LASTPRIMARY", PrimaryConnectionPolicy::LastPrimary},
};
constexpr Word<CursorHoldability> HOLDABILITIES[] = {
    {"COMMIT", CursorHoldability::Commit},
    {"NONE", CursorHoldability::None},
    {"ROLLBACK", CursorHoldability::Rollback},
    {"COMMIT_AND_ROLLBACK", CursorHoldability::CommitAndRollback},
};

template <class Enum, std::size_t Count>
Enum valueOf(const Word<Enum> (&words)[Count], const char* text, Enum otherwise) noexcept {
    for (const Word<Enum>& word : words) {
        if (BasisClient::strcasecmp(word.name, text) == 0) {
            return word.value;
        }
    }
    return otherwise;
}

template <class Enum, std::size_t Count>
const char* wordFor(const Word<Enum> (&words)[Count], Enum value, const char* otherwise) noexcept {
    const auto found = std::ranges::find(words, value, &Word<Enum>::value);
    return found != std::end(words) ? found->name : otherwise;
}

// ---- Texts and numbers

/// Never null: an entry without a value counts as absent.
const char* textOf(const ConnectProperties& properties, const char* key, const char* defaultValue = "") {
    const char* const text = properties.get(key, nullptr);
    return text != nullptr ? text : defaultValue;
}

bool isGiven(const ConnectProperties& properties, const char* key) {
    return properties.get(key, nullptr) != nullptr;
}

void putUnlessGiven(ConnectProperties& properties, const char* key, const char* value) {
    if (!isGiven(properties, key)) {
        properties.put(key, value);
    }
}

std::int64_t decimal(const char* text) noexcept {
    return std::strtoll(text, nullptr, 10);
}

/// Also takes the hexadecimal and octal notation of C.
std::uint64_t numberInAnyBase(const char* text) noexcept {
    return std::strtoull(text, nullptr, 0);
}

std::uint32_t replicationProtocolVersion(const ConnectProperties& properties) {
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>(numberInAnyBase(textOf(properties, "systemReplication_protocol_version", "2")), 2));
}

/// Moves a password out of the properties, which go into URLs and are shown to the application.
void takeSecret(ConnectProperties& properties, const char* key, EncodedString& secret) {
    if (const char* const text = properties.get(key, nullptr)) {
        secret.set(text, EncodedString::ZERO_TERMINATED, ASCII);
    }
    properties.erase(key);
}

/// The key store of client-side encryption.
void takeKeyStore(Settings& settings, ConnectProperties& properties) {
    if (!isGiven(properties, "clientside_encryption_keyStore_password")) {
        return;
    }
    takeSecret(properties, "clientside_encryption_keyStore_password", settings.keyStorePassword);
    const char* const name = properties.get("clientside_encryption_keyStore_fileName", nullptr);
    zemtc::string path(name != nullptr ? name : "", properties.getAllocator());
    FileAccessClient::makeAbsolute(path);  // or a program that changes its directory would get a second key store
    settings.keyStoreFileName.set(name != nullptr ? path.c_str() : nullptr, EncodedString::ZERO_TERMINATED, ASCII);
}

/// No attempt at one server may take longer than the wait for any reply.
void readTimeouts(Settings& settings, const ConnectProperties& properties) {
    const auto milliseconds = [&](const char* key, const char* defaultValue) {
        return static_cast<std::uint32_t>(numberInAnyBase(textOf(properties, key, defaultValue)));
    };
    const std::uint32_t limit = properties.getUInt4Property("communicationTimeout", 0);
    const std::uint32_t ofNode = milliseconds("nodeConnectTimeout", "60000");
    settings.connectTimeout = milliseconds("connectTimeout", "");
    settings.communicationTimeout = limit;
    settings.nodeConnectTimeout = limit != 0 && (ofNode == 0 || ofNode > limit) ? limit : ofNode;

    if (const char* const seconds = properties.get("clientReconnectWaitTimeout", nullptr)) {
        settings.clientReconnectWaitTimeoutGiven = true;
        settings.clientReconnectWaitTimeout = static_cast<std::int32_t>(decimal(seconds));
        settings.initialClientReconnectWaitTimeout = settings.clientReconnectWaitTimeout;
    }
}

void completeZULMProperties(ConnectProperties& properties) {
    if (const char* const format = properties.get("dataFormatSupport", nullptr); format == nullptr) {
        putUnlessGiven(properties, "compatibleMetadata", "1");
    } else if (decimal(format) > 2) {
        putUnlessGiven(properties, "disableDateToCharacter", "1");
    }
    properties.put("tableOutputParameterSupport", "1");
    properties.put("describeTableOutputParameter", "1");
}

/// Asks for TLS unless the application has said something: a word such as "required" must reach the transport as it is.
void preferEncryption(ConnectProperties& properties) {
    const char* const text = textOf(properties, "ENCRYPT", "1");
    if (InterfacesCommon::validateBoolPropertySetting(text)) {
        properties.put("ENCRYPT", InterfacesCommon::isFalsePropertyValue(text) ? "0" : "1");
    }
}

/// Tries the list out. Each logon reads it anew, and could only report an internal error.
bool checkAuthenticationMethods(const ConnectProperties& properties, Error& error, ConnectionItem& item) {
    using Authentication::Client::Configuration;
    try {
        Configuration(properties.getAllocator())
            .setAuthenticationMethods(properties.get(Configuration::cAuthenticationMethods, nullptr));
        return true;
    } catch (const zemtc::invalid_argument& rejected) {
        rejected.mark_processed();
        zemtc::buffer_stream<512> reason;
        rejected.begin()->expand(reason.stream());
        error.setRuntimeError(item, ErrorCode::InvalidConnectProperty, Configuration::cAuthenticationMethods,
                              reason.c_str());
        return false;
    }
}

}  // namespace

const char* nameOf(SQLMode mode) noexcept {
    return wordFor(SQL_MODES, mode, "INTERNAL");
}

const char* nameOf(PartitionSelectStrategy strategy) noexcept {
    return wordFor(STRATEGIES, strategy, "UNKNOWN");
}

ConnectionSettings::ConnectionSettings(zemtc::allocator& allocator) noexcept
    : proxyPassword(allocator, true),
      networkGroup(allocator),
      keyStorePassword(allocator, true),
      keyStoreFileName(allocator),
      currentSchema(allocator) {}

ConnectionSettings& ConnectionSettings::operator=(const ConnectionSettings& source) noexcept {
    if (&source == this) {
        return *this;
    }
    clear(true, true);
    modes() = {};
    setSQLModeCount = 0;
    initCount = 0;

    systemReplicationProtocolVersion = source.systemReplicationProtocolVersion;
    smvrRoutingSupported = source.smvrRoutingSupported;
    smvrPartitionAware = source.smvrPartitionAware;
    distributionMode = source.distributionMode;
    distributionNotNegotiated = source.distributionNotNegotiated;
    autocommit = source.autocommit;
    spatialTypes = source.spatialTypes;
    cachedViewTS = source.cachedViewTS;
    ignoreTopology = source.ignoreTopology;
    return *this;
}

void ConnectionSettings::clear(bool full, bool session) noexcept {
    static_cast<TransientSettings&>(*this) = {};
    if (full) {
        static_cast<LastingSettings&>(*this) = {};
        for (EncodedString* text :
             {&proxyPassword, &networkGroup, &keyStorePassword, &keyStoreFileName, &currentSchema}) {
            text->clear(ASCII);
        }
    }
    if (session) {
        static_cast<SessionSettings&>(*this) = {};
        staleParameterReexecute = true;  // the one setting that both kinds of clear reset
    }
}

Corvane_Retcode ConnectionSettings::checkProperties(ConnectProperties& properties, Error& error, ConnectionItem& item) {
    ++version;
    properties.put(Message::COMPLETE_ARRAY_EXECUTION, "1");
    properties.put(Message::MANY_PARAMETERS, "1");
    if (std::string_view(textOf(properties, "sqlMode")) == "ORVIKZULM") {
        completeZULMProperties(properties);
    }
    putUnlessGiven(properties, "distribution", "STATEMENT");
    putUnlessGiven(properties, "isolationLevel", "1");
    distributionMode = ConnectProperties::StringToDistributionMode(textOf(properties, "distribution"));

    readSwitches(*this, SWITCHES_BEFORE_LOGON, properties);
    properties.put("cachedViewTS", cachedViewTS ? "1" : "0");
    tableInputParameterImplicitLobStreaming &= tableInputParameterSupport;
    if (!isTopologyIgnored() && properties.getBooleanProperty("ignoreTopology", false)) {
        ignoreTopology = IgnoreTopologyEnum::Explicit;
        properties.put(Message::EXPLICIT_IGNORE_TOPOLOGY, "1");
    }

    splitBatchThreshold = decimal(textOf(properties, "splitBatchThreshold"));
    systemReplicationProtocolVersion = replicationProtocolVersion(properties);
    partitionSelectStrategy = valueOf(STRATEGIES, textOf(properties, "partitionSelectStrategy", "ROUNDROBIN"),
                                      PartitionSelectStrategy::SelectOne);
    primaryConnectionPolicy =
        valueOf(POLICIES, textOf(properties, "primaryConnection"), PrimaryConnectionPolicy::Anchor);

    readTimeouts(*this, properties);
    decimalPointSeparator = *textOf(properties, "decimalPointSeparator", ".");
    associatedConnectionIdGiven = isGiven(properties, "associatedConnectionId");
    fetchSize = properties.getUInt4Property("fetchSize", 0);
    spatialTypes = evaluateSpatialSupport(properties);

    checkPropertiesProxy(properties);
    checkPropertiesWebSocket(properties);

    takeKeyStore(*this, properties);
    if (isTopologyIgnored()) {
        setIgnoreTopology(properties, error, item, nullptr, ignoreTopology);
    }
    const bool isAcceptable = checkAuthenticationMethods(properties, error, item) &&
                              checkPropertiesNetworkGroup(properties, error, item) == CORVANE_OK;
    return isAcceptable ? CORVANE_OK : CORVANE_NOT_OK;
}

void ConnectionSettings::checkPropertiesProxy(ConnectProperties& properties) {
    const ProxyOptions options = ProxyOptions::read(properties);
    if (!options.usesProxy()) {
        properties.erase("proxy_password");
        return;
    }
    takeSecret(properties, "proxy_password", proxyPassword);
    if (options.proxyHttp && !properties.isPropertySetExplicitlyFalse("ENCRYPT")) {
        encrypt = true;
        properties.put("ENCRYPT", "1");
    }
}

void ConnectionSettings::checkPropertiesWebSocket(ConnectProperties& properties) {
    if (!ProxyOptions::read(properties).usesWebSocket()) {
        return;
    }
    preferEncryption(properties);
    encrypt = properties.getBooleanProperty("ENCRYPT", true);
    reconnect = properties.getBooleanProperty("reconnect", true);
    properties.put("reconnect", reconnect ? "1" : "0");

    if (hasConnectionDistribution()) {
        distributionMode = hasStatementDistribution() ? DistributionMode::STATEMENT : DistributionMode::OFF;
        properties.put("distribution", ConnectProperties::DistributionModeToString(distributionMode));
    }
}

Corvane_Retcode ConnectionSettings::checkPropertiesNetworkGroup(ConnectProperties& properties, Error& error,
                                                                ConnectionItem& item) {
    networkGroup.clear();
    const char* given = properties.get("networkGroup", nullptr);
    if (given == nullptr) {
        given = ProxyOptions::read(properties).usesWebSocket() ? "websocket"
                                                               : SystemClient::Environment::getenv("ZQB_NETWORK_GROUP");
    }
    if (given == nullptr || *given == '\0') {
        return CORVANE_OK;
    }

    zemtc::string group(given, properties.getAllocator());
    for (char& character : group) {
        if (const auto byte = static_cast<unsigned char>(character); byte < ' ' || byte > '~') {
            error.setRuntimeError(item, ErrorCode::InvalidNetworkGroup);
            return CORVANE_NOT_OK;
        }
        character = zemtc::ascii::toLower(character);
    }
    properties.put("networkGroup", group.c_str());
    networkGroup.set(group.c_str(), EncodedString::ZERO_TERMINATED, ASCII);
    return CORVANE_OK;
}

void ConnectionSettings::setFlagsFromConnectionProperties(bool isReconnect, ConnectProperties& properties) {
    sqlMode = valueOf(SQL_MODES, textOf(properties, "sqlMode"), SQLMode::Internal);
    if (sqlMode == SQLMode::OrvikZULM) {
        setOrvikZULMProperties(properties);
    }
    cursorHoldability = valueOf(HOLDABILITIES, textOf(properties, "cursorHoldabilityType"), cursorHoldability);
    readSwitches(*this, SWITCHES_AFTER_LOGON, properties);
    communicationTimeout = properties.getUInt4Property("communicationTimeout", 0);  // without an earlier server's limit
    spatialTypes = evaluateSpatialSupport(properties);
    systemReplicationProtocolVersion = replicationProtocolVersion(properties);

    if (!isReconnect) {
        autocommit = properties.getBooleanProperty("autocommit", autocommit);
        const char* const key = isGiven(properties, "currentSchema") ? "currentSchema" : "CS";
        if (const EncodedString* const schema = properties.findValue(key, false)) {
            currentSchema = *schema;
        } else {
            currentSchema.clear();
        }
        currentSchemaFromServer = false;
    }
}

std::uint32_t ConnectionSettings::evaluateSpatialSupport(const ConnectProperties& properties) {
    if (std::string_view(textOf(properties, "spatialTypes")) == "2") {
        return 2;
    }
    return properties.getBooleanProperty("spatialTypes", false) ? 1 : 0;
}

Corvane_Retcode ConnectionSettings::setIgnoreTopology(ConnectProperties& properties, Error& error, ConnectionItem& item,
                                                      const char* reason, IgnoreTopologyEnum value) {
    distributionMode = DistributionMode::OFF;
    ignoreTopology = value;
    properties.put("ignoreTopology", "1");
    properties.put("distribution", "OFF");
    if (reason == nullptr) {
        return CORVANE_OK;
    }
    topologyIgnoredForReason = true;
    const char* const siteType = textOf(properties, "siteType");
    if (BasisClient::strcasecmp(siteType, "PRIMARY") == 0 || BasisClient::strcasecmp(siteType, "SECONDARY") == 0) {
        error.setRuntimeError(item, ErrorCode::SiteTypeConflict, reason);
        return CORVANE_NOT_OK;
    }
    return CORVANE_OK;
}

void ConnectionSettings::setOrvikZULMProperties(ConnectProperties& properties) {
    zulmPropertiesSet = true;
    for (const auto& [key, value] : ZULM_PROPERTIES) {
        properties.put(key, value);
    }
    sqlMode = SQLMode::OrvikZULM;
}

void ConnectionSettings::clearOrvikZULMProperties(ConnectProperties& properties) const {
    if (sqlMode == SQLMode::OrvikZULM) {
        for (const auto& property : ZULM_PROPERTIES) {
            properties.erase(property.first);
        }
    }
}

}  // namespace Corvane
