// The options with which client and server tell each other what they can do, in the CONNECT request and its reply.
#pragma once

#include <cstdint>

#include "protocol/OptionsPart.hpp"

namespace Communication::Protocol {

enum class ConnectOptionsEnum : std::uint8_t {
    ConnectionID = 1,
    CompleteArrayExecution = 2,
    ClientLocale = 3,
    SupportsLargeBulkOperations = 4,
    DistributionEnabled = 5,
    PrimaryConnectionId = 6,
    PrimaryConnectionHost = 7,
    PrimaryConnectionPort = 8,
    CompleteDatatypeSupport = 9,
    LargeNumberOfParametersSupport = 10,
    SystemID = 11,
    DataFormatVersion = 12,
    TavecVarcharMode = 13,
    SelectForUpdateSupported = 14,
    ClientDistributionMode = 15,
    EngineDataFormatVersion = 16,
    DistributionProtocolVersion = 17,
    SplitBatchCommands = 18,
    UseTransactionFlagsOnly = 19,
    RowSlotImageParameter = 20,
    IgnoreUnknownParts = 21,
    TableOutputParameterMetadataSupport = 22,
    DataFormatVersion2 = 23,
    ItabParameter = 24,
    DescribeTableOutputParameter = 25,
    ColumnarResultSet = 26,
    ScrollableResultSet = 27,
    ClientInfoNullValueSupported = 28,
    AssociatedConnectionID = 29,
    NonTransactionalPrepare = 30,
    JxrEnabled = 31,
    OSUser = 32,
    RowSlotImageResultSet = 33,
    Endianness = 34,
    UpdateTopologyAnywhere = 35,
    EnableArrayType = 36,
    ImplicitLobStreaming = 37,
    CachedViewProperty = 38,
    XOpenXAProtocolSupported = 39,
    CoordinatorCommitRedirectionSupported = 40,
    ActiveActiveProtocolVersion = 41,
    ActiveActiveConnectionOriginSite = 42,
    QueryTimeoutSupported = 43,
    FullVersionString = 44,
    DatabaseName = 45,
    BuildPlatform = 46,
    ImplicitXASessionSupported = 47,
    ClientSideColumnEncryptionVersion = 48,
    CompressionLevelAndFlags = 49,
    ClientSideReExecutionSupported = 50,
    ClientReconnectWaitTimeout = 51,
    OriginalAnchorConnectionID = 52,
    FlagSet1 = 53,
    TopologyNetworkGroup = 54,
    ClientLocalIP = 55,
    LRRPingTime = 56,
    RedirectionType = 57,
    RedirectedHost = 58,
    RedirectedPort = 59,
    EndPointHost = 60,
    EndPointPort = 61,
    EndPointList = 62,
    ClientLocalPort = 63,
    ConnDiagMetricFlagSet1 = 64,
    CloudVersionString = 65,
    ClientPacketSizeLimit = 66,
};

/// The bits of the option `FlagSet1`.
struct FlagSet1 {
    enum Flag : std::uint32_t {
        HoldCursorOverRollbackSupported = 1U << 0,
        SupportDropStatementIDPart = 1U << 1,
        SupportFullCompileOnPrepare = 1U << 2,
        Support32BitFetchSize = 1U << 3,
        SupportSessionContextOnSecondary = 1U << 4,
        SupportSavepointSQL = 1U << 5,
        SupportDeferredPrepare = 1U << 6,
        SupportImplicitXAJoinOnPrepare = 1U << 7,
        SupportSessionContextPartOnConnect = 1U << 8,
        SupportInputTableParameter = 1U << 9,
        SupportIdlePing = 1U << 10,
        SupportIdlePingDuringRequest = 1U << 11,
        LobLocator0FullValueOK = 1U << 12,
        SupportClientRoutingInfo = 1U << 13,
        DisabledClientRouting_IgnoreTopology = 1U << 14,
        SupportForceReroute = 1U << 15,
        SupportSessionCookieOnSqlConnect = 1U << 16,
        SupportSessionCookieForAllMethods_V1_Deprecated = 1U << 17,
        SupportInputTableParameterLOBStreaming = 1U << 18,
        SupportForceRerouteOnPrepare = 1U << 19,
        SupportCleanPooledConnection = 1U << 20,
        SupportDisconnectSessionCookie = 1U << 21,
        SupportSessionReattach = 1U << 22,
        SupportSessionCookieForAllMethods_V2 = 1U << 23,
        SupportSystemManagedVolumeReplicationRouting = 1U << 24,
        SupportClientPing = 1U << 25,
        SupportSMVRPartitionInfo = 1U << 26,
    };
};

/// The bits of the option `ConnDiagMetricFlagSet1`.
struct ConnDiagMetricFlagSet1 {
    enum Flag : std::uint32_t {
        ConnDiagInfoEnabled = 1U << 0,
        SilentReconnect = 1U << 1,
        NonSilentReconnect = 1U << 2,
    };
};

/// Every reader searches from the first option and leaves the current option where the search ended. The type code of
/// a found option is not compared, and a value that is cut short reads as 0, false or null.
class ConnectOptionsPart : public OptionsPart<ConnectOptionsEnum> {
    using Id = ConnectOptionsEnum;

public:
    using OptionsPart::OptionsPart;

    // Ids. When the option is absent `id` stays as it is, and the result is that of `findOption`.
    PI_Retcode getConnectionID(std::int32_t& id) { return readIntOption(Id::ConnectionID, id); }
    PI_Retcode getAssociatedConnectionID(std::int32_t& id) { return readIntOption(Id::AssociatedConnectionID, id); }
    PI_Retcode getOriginalAnchorConnectionID(std::int32_t& id) {
        return readIntOption(Id::OriginalAnchorConnectionID, id);
    }

    /// As the id readers, but `flags` is 0 when the option is absent.
    PI_Retcode getConnDiagMetricFlagSet1(std::int32_t& flags) {
        flags = 0;
        return readIntOption(Id::ConnDiagMetricFlagSet1, flags);
    }

    /// The last `DataFormatVersion2` when it is there and not 0, else the last `DataFormatVersion`, else 0.
    DataFormatVersionEnum getDataFormat();

    // Numbers, with their values for an absent option.
    std::int32_t getClientDistributionMode() { return getIntOption(Id::ClientDistributionMode, 0); }
    std::int32_t getEngineDataFormat() { return getIntOption(Id::EngineDataFormatVersion, 0); }
    std::int32_t getIgnoreUnknownParts() { return getIntOption(Id::IgnoreUnknownParts, 0); }
    std::int32_t getEndiannes() { return getIntOption(Id::Endianness, 1); }
    std::int32_t getActiveActiveProtocolVersion() { return getIntOption(Id::ActiveActiveProtocolVersion, 0); }
    std::int32_t getBuildPlatform() { return getIntOption(Id::BuildPlatform, 0); }
    std::int32_t getClientSideColumnEncryptionVersion() {
        return getIntOption(Id::ClientSideColumnEncryptionVersion, 0);
    }
    std::int32_t getCompressionLevelAndFlags() { return getIntOption(Id::CompressionLevelAndFlags, 0); }
    std::int32_t getClientReconnectWaitTimeout() { return getIntOption(Id::ClientReconnectWaitTimeout, -1); }
    std::int32_t getLRRPingTime() { return getIntOption(Id::LRRPingTime, 0); }
    std::int32_t getRedirectionType() { return getIntOption(Id::RedirectionType, 0); }
    std::int32_t getRedirectedPort() { return getIntOption(Id::RedirectedPort, 0); }
    std::int32_t getEndPointPort() { return getIntOption(Id::EndPointPort, 0); }
    std::int32_t getClientLocalPort() { return getIntOption(Id::ClientLocalPort, 0); }
    std::int32_t getClientPacketSizeLimit() { return getIntOption(Id::ClientPacketSizeLimit, 0); }

    // Switches; false when absent.
    bool getCompleteArrayExecution() { return getBooleanOption(Id::CompleteArrayExecution); }
    bool getSupportsLargeBulkOperations() { return getBooleanOption(Id::SupportsLargeBulkOperations); }
    bool getTavecVarcharMode() { return getBooleanOption(Id::TavecVarcharMode); }
    bool getSelectForUpdateSupported() { return getBooleanOption(Id::SelectForUpdateSupported); }
    bool getSplitBatchCommands() { return getBooleanOption(Id::SplitBatchCommands); }
    bool getUseTransactionFlagsOnly() { return getBooleanOption(Id::UseTransactionFlagsOnly); }
    bool getTableOutputParameterMetadatSupported() { return getBooleanOption(Id::TableOutputParameterMetadataSupport); }
    bool getItabParameterSupported() { return getBooleanOption(Id::ItabParameter); }
    bool getScrollableResultSetSupport() { return getBooleanOption(Id::ScrollableResultSet); }
    bool getClientInfoNullValueSupport() { return getBooleanOption(Id::ClientInfoNullValueSupported); }
    bool getNonTransactionalPrepareSupported() { return getBooleanOption(Id::NonTransactionalPrepare); }
    bool getJxrEnabled() { return getBooleanOption(Id::JxrEnabled); }
    bool getUpdateTopologyAnywhere() { return getBooleanOption(Id::UpdateTopologyAnywhere); }
    bool getImplicitLobStreamingSupport() { return getBooleanOption(Id::ImplicitLobStreaming); }
    bool getCachedViewProperty() { return getBooleanOption(Id::CachedViewProperty); }
    bool getXOpenXAProtocolSupport() { return getBooleanOption(Id::XOpenXAProtocolSupported); }
    bool getCoordinatorCommitRedirectionSupport() {
        return getBooleanOption(Id::CoordinatorCommitRedirectionSupported);
    }
    bool getQueryTimeoutSupport() { return getBooleanOption(Id::QueryTimeoutSupported); }
    bool getImplicitXASessionSupport() { return getBooleanOption(Id::ImplicitXASessionSupported); }
    bool getClientSideReExecutionSupport() { return getBooleanOption(Id::ClientSideReExecutionSupported); }

    // Texts, inside the part and not terminated; null with length 0 when absent or empty.
    const char* getClientLocale(std::uint32_t& length) { return getStringOption(Id::ClientLocale, length); }
    const char* getSystemID(std::uint32_t& length) { return getStringOption(Id::SystemID, length); }
    const char* getOSUser(std::uint32_t& length) { return getStringOption(Id::OSUser, length); }
    const char* getFullVersionString(std::uint32_t& length) { return getStringOption(Id::FullVersionString, length); }
    const char* getDatabaseName(std::uint32_t& length) { return getStringOption(Id::DatabaseName, length); }
    const char* getTopologyNetworkGroup(std::uint32_t& length) {
        return getStringOption(Id::TopologyNetworkGroup, length);
    }
    const char* getClientLocalIP(std::uint32_t& length) { return getStringOption(Id::ClientLocalIP, length); }
    const char* getRedirectedHost(std::uint32_t& length) { return getStringOption(Id::RedirectedHost, length); }
    const char* getEndPointHost(std::uint32_t& length) { return getStringOption(Id::EndPointHost, length); }
    const char* getEndPointList(std::uint32_t& length) { return getStringOption(Id::EndPointList, length); }
    const char* getCloudVersionString(std::uint32_t& length) { return getStringOption(Id::CloudVersionString, length); }

    // Sets of data types. The readers return false, and leave `types` alone, when the option is absent.
    PI_Retcode addColumnWiseResultSupport(const DataTypeCodeSet& types) {
        return addTypes(Id::ColumnarResultSet, types);
    }
    PI_Retcode addRowSlotImageResultSupport(const DataTypeCodeSet& types) {
        return addTypes(Id::RowSlotImageResultSet, types);
    }
    PI_Retcode addRowSlotImageParameterSupport(const DataTypeCodeSet& types) {
        return addTypes(Id::RowSlotImageParameter, types);
    }
    bool getColumnWiseResultSetSupport(DataTypeCodeSet& types) { return getTypes(Id::ColumnarResultSet, types); }
    bool getRowSlotImageResultSupport(DataTypeCodeSet& types) { return getTypes(Id::RowSlotImageResultSet, types); }
    bool getRowSlotImageParameterSupport(DataTypeCodeSet& types) { return getTypes(Id::RowSlotImageParameter, types); }

    /// The version on which a side that speaks up to `own` answers an offer of `offered`.
    static DataFormatVersionEnum matchDataFormatVersion(DataFormatVersionEnum own, DataFormatVersionEnum offered);

private:
    PI_Retcode addTypes(Id id, const DataTypeCodeSet& types);
    bool getTypes(Id id, DataTypeCodeSet& types);
};

/// Writes the option's name, or UNKNOWN(n).
zemtc::ostream& operator<<(zemtc::ostream& stream, ConnectOptionsEnum id);

/// Writes a line for each option, with its name and value, and one for each flag that is set.
zemtc::ostream& operator<<(zemtc::ostream& stream, ConnectOptionsPart& part);

}  // namespace Communication::Protocol
