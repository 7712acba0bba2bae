// All that governs one connection, in typed form: what the connect properties ask for, what the server has announced
// in its connect reply, and a few marks of the running connection. docs/properties.md lists the properties.
//
// The members lie in structs, by the argument of `clear` that puts them back to the defaults written here.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "include/Corvane.h"
#include "protocol/Numbers.hpp"
#include "zemt/string.hpp"

namespace Communication::Protocol {
class ConnectOptionsPart;
}

namespace Corvane {

class ConnectionItem;
class ConnectProperties;
class Error;
class Tracer;

/// Why a connection makes no use of the server's topology.
enum class IgnoreTopologyEnum : std::int32_t { No = 0, Explicit = 1, InvalidTopology = 2, PortForwarding = 3 };

enum class SQLMode : std::uint32_t { Internal = 2, ANSI = 3, DB2 = 4, Oracle = 5, OrvikZULM = 6 };
enum class PartitionSelectStrategy : std::uint32_t { FirstFit = 1, RoundRobin = 2, SelectOne = 3 };
enum class PrimaryConnectionPolicy : std::uint32_t { Anchor = 1, LastExecute = 2, LastPrimary = 3 };
enum class CursorHoldability : std::uint32_t { Commit = 20, None = 21, Rollback = 22, CommitAndRollback = 23 };

/// Returns the name that the property "sqlMode" has for the mode.
const char* nameOf(SQLMode mode) noexcept;
/// Returns the name that the property "partitionSelectStrategy" has for the strategy.
const char* nameOf(PartitionSelectStrategy strategy) noexcept;

/// The modes that calls and SQL statements set. By default those of a new session.
struct SessionModes {
    std::uint16_t isolationLevel = 1;
    bool autocommit = false;
    bool ddlAutocommit = true;
    bool transactionDDL = true;
};

/// What every `clear` resets. A connect or reconnect fills it anew.
struct TransientSettings {
    static constexpr std::size_t MAX_VERSION_TEXT_LENGTH = 32;

    // From the connect properties.
    Communication::Protocol::DistributionMode distributionMode = Communication::Protocol::DistributionMode::OFF;
    IgnoreTopologyEnum ignoreTopology = IgnoreTopologyEnum::No;
    SQLMode sqlMode = SQLMode::Internal;
    PartitionSelectStrategy partitionSelectStrategy = PartitionSelectStrategy::RoundRobin;
    PrimaryConnectionPolicy primaryConnectionPolicy = PrimaryConnectionPolicy::Anchor;
    CursorHoldability cursorHoldability = CursorHoldability::Commit;
    std::uint64_t fetchSize = 0;
    std::int64_t splitBatchThreshold = 0;
    std::uint32_t spatialTypes = 0;  ///< 0, 1 or 2.
    char decimalPointSeparator = '.';
    bool encrypt = false;
    bool reconnect = true;
    bool packetCaching = true;
    bool prefetch = true;
    bool allowPrefetchLob = false;
    bool allowReconnectOnSelect = false;
    bool forceReroute = true;
    bool rerouteAfterReprepare = true;
    bool routeDirectExecute = false;
    bool partitionAwareConnectionSelect = true;
    bool statementRoutingFailureBackoff = true;
    bool statementRoutingWarnings = false;
    bool splitBatchNoPartitionInfo = false;
    bool splitBatchImplicitXA = true;
    bool associatedConnectionIdGiven = false;
    bool chopBlanksInput = false;
    bool chopBlanks = false;
    bool spaceOption = false;
    bool tavecTimeFormat = false;
    bool timestampPadding = true;
    bool reportDecfloatScale = false;
    bool compatibleMetadata = false;
    bool disableDateToCharacter = false;
    bool simulateNoDataFound = true;
    bool fixedSqlColumnsOctetLength = true;
    bool mixedBatchStatusOK = false;
    bool statementHash = false;
    bool lockUserStoreOnKeyRead = false;
    bool disconnectRollback = true;
    bool sendDisconnect = true;
    bool retryPreferredAddressOnRedirectFail = true;

    // From the properties at first, and then from the connect reply.
    std::uint32_t systemReplicationProtocolVersion = 2;  ///< 0: no routing to a secondary site.
    std::uint32_t maxLazyDroppedStatements = 50;
    std::uint32_t idlePingInterval = 0;  ///< Seconds; 0 for no idle pings.
    bool splitBatchCommands = true;
    bool scrollableResultSet = false;
    bool cachedViewTS = true;
    bool tableInputParameterSupport = true;
    bool tableInputParameterImplicitLobStreaming = true;

    // From the connect reply.
    std::uint8_t dataFormatVersion = 1;
    std::uint32_t batchRowLimit = 32767;
    bool distributionNotNegotiated = false;
    bool serverIgnoresUnknownParts = false;
    bool serverLittleEndian = false;
    bool tavecVarcharMode = false;
    bool jxrEnabled = false;
    bool itabParameterSupported = false;
    bool clientInfoNullValueSupported = false;
    bool nonTransactionalPrepare = false;
    bool implicitLobStreaming = false;
    bool holdCursorOverRollback = false;
    bool fetchSize32Bit = false;
    bool implicitXAJoinOnPrepare = false;
    bool sessionContextOnSecondary = false;
    bool idlePingDuringRequest = false;
    bool clientRoutingInfo = false;        ///< The server takes remarks on routing.
    bool clientRoutingInfoEnabled = true;  ///< The application allows them.
    bool secondarySessionFallback = true;  ///< A request may move from a lost further session to the primary one.
    bool disconnectSessionCookie = false;
    bool connectSqlSessionCookie = false;
    bool sessionReattach = false;
    bool clientPing = false;
    bool smvrRoutingSupported = false;
    bool smvrPartitionAware = false;
    bool cloudEdition = false;
    bool userSwitchReported = false;
    std::uint32_t serverVersionMajor = 0;
    std::uint32_t serverVersionRevision = 0;
    std::uint32_t serverVersionPatch = 0;
    std::uint64_t serverVersionEpoch = 0;
    char fullVersionText[MAX_VERSION_TEXT_LENGTH + 1] = {};
    char cloudVersionText[MAX_VERSION_TEXT_LENGTH + 1] = {};

    // Set by the running connection.
    bool dropsSuppressed = false;  ///< A close is at work on the server.
    bool closeWasRefused = false;  ///< By the server, and no statement has run since. The next close doesn't ask it.
    bool topologyIgnoredForReason = false;
    bool forceRerouteScope = false;
    bool setIsolationScope = false;
    bool timing = false;  ///< The running call measures its round trips.
};

/// What only a `full` clear resets: it outlasts a reconnect.
struct LastingSettings {
    std::uint32_t connectTimeout = 0;  ///< Milliseconds, like the next two; 0 for no limit.
    std::uint32_t nodeConnectTimeout = 60000;
    std::uint32_t communicationTimeout = 0;
    std::int32_t clientReconnectWaitTimeout = 0;  ///< Seconds, like the next.
    std::int32_t initialClientReconnectWaitTimeout = 0;
    bool clientReconnectWaitTimeoutGiven = false;
    bool emptyTimestampIsNull = true;
    bool isoTimestampOutput = false;
    bool lobSupportedDatabaseProcedure = false;
    bool staleParameterReexecute = true;
    std::uint32_t clientSideEncryptionVersion = 3;       ///< Of its protocol; 0: the server has none.
    std::int32_t clientSideEncryptionBatchSize = 10000;  ///< Rows, when a table is altered.
    bool currentSchemaFromServer = false;  ///< `currentSchema` is a name as it is stored, not as SQL writes it.
    bool zulmPropertiesSet = false;        ///< Since the connect, the mode ORVIKZULM has asked for chopped blanks.
};

/// What only a clear with `session` resets.
struct SessionSettings {
    bool coordinatorCommitRedirection = false;
    bool queryTimeoutSupported = false;
    bool implicitXASession = false;
    bool xopenXAProtocol = false;
    bool legacyServer = false;  ///< Older than revision 40 of version 2, or of unknown version.
    bool allowFetchWarnings = false;
    bool connDownRollbackError = false;
    bool stopFillingRowDataAfterError = false;
};

/// Used under the lock of its connection. Every reconnect may change it. Operations may throw `zemtc::bad_alloc`.
class ConnectionSettings : public TransientSettings,
                           public LastingSettings,
                           public SessionSettings,
                           public SessionModes {
public:
    using IgnoreTopologyEnum = Corvane::IgnoreTopologyEnum;
    using ConnectOptionsPart = Communication::Protocol::ConnectOptionsPart;

    explicit ConnectionSettings(zemtc::allocator& allocator) noexcept;
    ConnectionSettings(const ConnectionSettings&) = delete;
    /// Takes the defaults, and of `source` only what a second connection to the same system starts from.
    ConnectionSettings& operator=(const ConnectionSettings& source) noexcept;

    /// Puts members back to their defaults; the texts go with `full`. The modes stay.
    void clear(bool full, bool session) noexcept;

    /// The modes as the application wants them. Each new session is brought up to them.
    SessionModes& modes() noexcept { return *this; }

    /// Before a connect: completes the properties, takes the passwords out of them and reads what the logon needs.
    /// Returns CORVANE_NOT_OK, with the reason in `error`, for an invalid network group and for an unknown method in
    /// "authenticationMethods".
    Corvane_Retcode checkProperties(ConnectProperties& properties, Error& error, ConnectionItem& item);

    /// After the logon: reads the remaining properties. A reconnect keeps the schema and the modes that were in force.
    void setFlagsFromConnectionProperties(bool isReconnect, ConnectProperties& properties);

    /// Takes over what the anchor's connect reply announces. The part may be invalid, and the text and the tracer null.
    void initFromConnectOptionsPart(ConnectOptionsPart& options, const char* maxLazyDroppedStatementsText,
                                    std::uint32_t heartbeatTime, Tracer* tracer);

    /// Switches distribution off. With a `reason`, that fails when the properties ask for a certain site.
    Corvane_Retcode setIgnoreTopology(ConnectProperties& properties, Error& error, ConnectionItem& item,
                                      const char* reason, IgnoreTopologyEnum value);

    /// Enters the mode ORVIKZULM and writes the properties that belong to it.
    void setOrvikZULMProperties(ConnectProperties& properties);
    /// Removes those properties while that is the mode.
    void clearOrvikZULMProperties(ConnectProperties& properties) const;

    /// Reads "M.mm.rrr.pp.eeeeeeeeee". Returns false, with all four numbers 0, for any other text.
    static bool parseServerFullVersionString(const char* text, std::size_t length, std::uint32_t& major,
                                             std::uint32_t& revision, std::uint32_t& patch,
                                             std::uint64_t& epoch) noexcept;
    static std::uint32_t evaluateSpatialSupport(const ConnectProperties& properties);

    bool isTopologyIgnored() const noexcept { return ignoreTopology != IgnoreTopologyEnum::No; }
    bool hasConnectionDistribution() const noexcept { return hasDistribution(Mode::CONNECTION); }
    bool hasStatementDistribution() const noexcept { return hasDistribution(Mode::STATEMENT); }

    // All else about proxies and WebSockets is in `ProxyOptions`.
    EncodedString proxyPassword;  ///< Open sessions point to it: it must not change while there is one.
    EncodedString networkGroup;
    EncodedString keyStorePassword;
    EncodedString keyStoreFileName;  ///< Null for the default.
    EncodedString currentSchema;

    /// Grows with each connect and reconnect. Whatever was made by the settings of another version is out of date.
    std::uint64_t version = 0;

    // The history, for the text of an internal error. `clear` leaves it alone.
    std::uint64_t setSQLModeCount = 0;
    std::uint64_t initCount = 0;

private:
    using Mode = Communication::Protocol::DistributionMode;

    bool hasDistribution(Mode mode) const noexcept { return distributionMode == mode || distributionMode == Mode::ALL; }

    void checkPropertiesProxy(ConnectProperties& properties);
    void checkPropertiesWebSocket(ConnectProperties& properties);
    Corvane_Retcode checkPropertiesNetworkGroup(ConnectProperties& properties, Error& error, ConnectionItem& item);
    void readCapabilities(ConnectOptionsPart& options, Tracer* tracer);
    void getServerVersion(ConnectOptionsPart& options);
    void readFlagSet(ConnectOptionsPart& options, const char* maxLazyDroppedStatementsText, std::uint32_t heartbeatTime,
                     Tracer* tracer);
};

}  // namespace Corvane
