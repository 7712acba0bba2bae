#include "protocol/ConnectOptionsPart.hpp"

#include <algorithm>
#include <charconv>
#include <span>

#include "protocol/NameTable.hpp"
#include "zemt/ostream.hpp"

namespace Communication::Protocol {
namespace {

// clang-format off
constexpr NamedValue<ConnectOptionsEnum> OPTION_NAMES[] = {
    {ConnectOptionsEnum::ConnectionID, "ConnectionID"},
    {ConnectOptionsEnum::CompleteArrayExecution, "CompleteArrayExecution"},
    {ConnectOptionsEnum::ClientLocale, "ClientLocale"},
    {ConnectOptionsEnum::SupportsLargeBulkOperations, "SupportsLargeBulkOperations"},
    {ConnectOptionsEnum::DistributionEnabled, "DistributionEnabled"},
    {ConnectOptionsEnum::PrimaryConnectionId, "PrimaryConnectionId"},
    {ConnectOptionsEnum::PrimaryConnectionHost, "PrimaryConnectionHost"},
    {ConnectOptionsEnum::PrimaryConnectionPort, "PrimaryConnectionPort"},
    {ConnectOptionsEnum::CompleteDatatypeSupport, "CompleteDatatypeSupport"},
    {ConnectOptionsEnum::LargeNumberOfParametersSupport, "LargeNumberOfParametersSupport"},
    {ConnectOptionsEnum::SystemID, "SystemID"},
    {ConnectOptionsEnum::DataFormatVersion, "DataFormatVersion"},
    {ConnectOptionsEnum::TavecVarcharMode, "TavecVarcharMode"},
    {ConnectOptionsEnum::SelectForUpdateSupported, "SelectForUpdateSupported"},
    {ConnectOptionsEnum::ClientDistributionMode, "ClientDistributionMode"},
    {ConnectOptionsEnum::EngineDataFormatVersion, "EngineDataFormatVersion"},
    {ConnectOptionsEnum::DistributionProtocolVersion, "DistributionProtocolVersion"},
    {ConnectOptionsEnum::SplitBatchCommands, "SplitBatchCommands"},
    {ConnectOptionsEnum::UseTransactionFlagsOnly, "UseTransactionFlagsOnly"},
    {ConnectOptionsEnum::RowSlotImageParameter, "RowSlotImageParameter"},
    {ConnectOptionsEnum::IgnoreUnknownParts, "IgnoreUnknownParts"},
    {ConnectOptionsEnum::TableOutputParameterMetadataSupport, "TableOutputParameterMetadataSupport"},
    {ConnectOptionsEnum::DataFormatVersion2, "DataFormatVersion2"},
    {ConnectOptionsEnum::ItabParameter, "ItabParameter"},
    {ConnectOptionsEnum::DescribeTableOutputParameter, "DescribeTableOutputParameter"},
    {ConnectOptionsEnum::ColumnarResultSet, "ColumnarResultSet"},
    {ConnectOptionsEnum::ScrollableResultSet, "ScrollableResultSet"},
    {ConnectOptionsEnum::ClientInfoNullValueSupported, "ClientInfoNullValueSupported"},
    {ConnectOptionsEnum::AssociatedConnectionID, "AssociatedConnectionID"},
    {ConnectOptionsEnum::NonTransactionalPrepare, "NonTransactionalPrepare"},
    {ConnectOptionsEnum::JxrEnabled, "JxrEnabled"},
    {ConnectOptionsEnum::OSUser, "OSUser"},
    {ConnectOptionsEnum::RowSlotImageResultSet, "RowSlotImageResultSet"},
    {ConnectOptionsEnum::Endianness, "Endianness"},
    {ConnectOptionsEnum::UpdateTopologyAnywhere, "UpdateTopologyAnywhere"},
    {ConnectOptionsEnum::EnableArrayType, "EnableArrayType"},
    {ConnectOptionsEnum::ImplicitLobStreaming, "ImplicitLobStreaming"},
    {ConnectOptionsEnum::CachedViewProperty, "CachedViewProperty"},
    {ConnectOptionsEnum::XOpenXAProtocolSupported, "XOpenXAProtocolSupported"},
    {ConnectOptionsEnum::CoordinatorCommitRedirectionSupported, "CoordinatorCommitRedirectionSupported"},
    {ConnectOptionsEnum::ActiveActiveProtocolVersion, "ActiveActiveProtocolVersion"},
    {ConnectOptionsEnum::ActiveActiveConnectionOriginSite, "ActiveActiveConnectionOriginSite"},
    {ConnectOptionsEnum::QueryTimeoutSupported, "QueryTimeoutSupported"},
    {ConnectOptionsEnum::FullVersionString, "FullVersionString"},
    {ConnectOptionsEnum::DatabaseName, "DatabaseName"},
    {ConnectOptionsEnum::BuildPlatform, "BuildPlatform"},
    {ConnectOptionsEnum::ImplicitXASessionSupported, "ImplicitXASessionSupported"},
    {ConnectOptionsEnum::ClientSideColumnEncryptionVersion, "ClientSideColumnEncryptionVersion"},
    {ConnectOptionsEnum::CompressionLevelAndFlags, "CompressionLevelAndFlags"},
    {ConnectOptionsEnum::ClientSideReExecutionSupported, "ClientSideReExecutionSupported"},
    {ConnectOptionsEnum::ClientReconnectWaitTimeout, "ClientReconnectWaitTimeout"},
    {ConnectOptionsEnum::OriginalAnchorConnectionID, "OriginalAnchorConnectionID"},
    {ConnectOptionsEnum::FlagSet1, "FlagSet1"},
    {ConnectOptionsEnum::TopologyNetworkGroup, "TopologyNetworkGroup"},
    {ConnectOptionsEnum::ClientLocalIP, "ClientLocalIP"},
    {ConnectOptionsEnum::LRRPingTime, "LRRPingTime"},
    {ConnectOptionsEnum::RedirectionType, "RedirectionType"},
    {ConnectOptionsEnum::RedirectedHost, "RedirectedHost"},
    {ConnectOptionsEnum::RedirectedPort, "RedirectedPort"},
    {ConnectOptionsEnum::EndPointHost, "EndPointHost"},
    {ConnectOptionsEnum::EndPointPort, "EndPointPort"},
    {ConnectOptionsEnum::EndPointList, "EndPointList"},
    {ConnectOptionsEnum::ClientLocalPort, "ClientLocalPort"},
    {ConnectOptionsEnum::ConnDiagMetricFlagSet1, "ConnDiagMetricFlagSet1"},
    {ConnectOptionsEnum::CloudVersionString, "CloudVersionString"},
    {ConnectOptionsEnum::ClientPacketSizeLimit, "ClientPacketSizeLimit"},
};

constexpr NamedValue<std::uint32_t> FLAG_NAMES[] = {
    {FlagSet1::HoldCursorOverRollbackSupported, "HoldCursorOverRollbackSupported"},
    {FlagSet1::SupportDropStatementIDPart, "SupportDropStatementIDPart"},
    {FlagSet1::SupportFullCompileOnPrepare, "SupportFullCompileOnPrepare"},
    {FlagSet1::Support32BitFetchSize, "Support32BitFetchSize"},
    {FlagSet1::SupportSessionContextOnSecondary, "SupportSessionContextOnSecondary"},
    {FlagSet1::SupportSavepointSQL, "SupportSavepointSQL"},
    {FlagSet1::SupportDeferredPrepare, "SupportDeferredPrepare"},
    {FlagSet1::SupportImplicitXAJoinOnPrepare, "SupportImplicitXAJoinOnPrepare"},
    {FlagSet1::SupportSessionContextPartOnConnect, "SupportSessionContextPartOnConnect"},
    {FlagSet1::SupportInputTableParameter, "SupportInputTableParameter"},
    {FlagSet1::SupportIdlePing, "SupportIdlePing"},
    {FlagSet1::SupportIdlePingDuringRequest, "SupportIdlePingDuringRequest"},
    {FlagSet1::LobLocator0FullValueOK, "LobLocator0FullValueOK"},
    {FlagSet1::SupportClientRoutingInfo, "SupportClientRoutingInfo"},
    {FlagSet1::DisabledClientRouting_IgnoreTopology, "DisabledClientRouting_IgnoreTopology"},
    {FlagSet1::SupportForceReroute, "SupportForceReroute"},
    {FlagSet1::SupportSessionCookieOnSqlConnect, "SupportSessionCookieOnSqlConnect"},
    {FlagSet1::SupportSessionCookieForAllMethods_V1_Deprecated, "SupportSessionCookieForAllMethods_V1_Deprecated"},
    {FlagSet1::SupportInputTableParameterLOBStreaming, "SupportInputTableParameterLOBStreaming"},
    {FlagSet1::SupportForceRerouteOnPrepare, "SupportForceRerouteOnPrepare"},
    {FlagSet1::SupportCleanPooledConnection, "SupportCleanPooledConnection"},
    {FlagSet1::SupportDisconnectSessionCookie, "SupportDisconnectSessionCookie"},
    {FlagSet1::SupportSessionReattach, "SupportSessionReattach"},
    {FlagSet1::SupportSessionCookieForAllMethods_V2, "SupportSessionCookieForAllMethods_V2"},
    {FlagSet1::SupportSystemManagedVolumeReplicationRouting, "SupportSystemManagedVolumeReplicationRouting"},
    {FlagSet1::SupportClientPing, "SupportClientPing"},
    {FlagSet1::SupportSMVRPartitionInfo, "SupportSMVRPartitionInfo"},
};

constexpr NamedValue<std::uint32_t> DIAGNOSTIC_FLAG_NAMES[] = {
    {ConnDiagMetricFlagSet1::ConnDiagInfoEnabled, "ConnDiagInfoEnabled"},
    {ConnDiagMetricFlagSet1::SilentReconnect, "SilentReconnect"},
    {ConnDiagMetricFlagSet1::NonSilentReconnect, "NonSilentReconnect"},
};
// clang-format on

/// The names of the bits of an option that is a set of flags; none for any other option.
std::span<const NamedValue<std::uint32_t>> flagNamesOf(ConnectOptionsEnum id) {
    switch (id) {
    case ConnectOptionsEnum::FlagSet1: return FLAG_NAMES;
    case ConnectOptionsEnum::ConnDiagMetricFlagSet1: return DIAGNOSTIC_FLAG_NAMES;
    default: return {};
    }
}

void writeNumber(zemtc::ostream& stream, ConnectOptionsEnum id, std::int32_t number) {
    const auto bits = static_cast<std::uint32_t>(number);
    char digits[8];
    const char* const end = std::to_chars(digits, digits + sizeof digits, bits, 16).ptr;
    stream << number << " (0x";
    stream.write(digits, end - digits) << ')';
    for (const auto& flag : flagNamesOf(id)) {
        if ((bits & flag.value) != 0) {
            stream << zemtc::endl << "\t\t" << flag.name;
        }
    }
}

void writeCurrentValue(zemtc::ostream& stream, const ConnectOptionsPart& part) {
    switch (part.getOptionType()) {
    case DataTypeCodeEnum::BOOLEAN: stream << (part.getOptionBoolValue() ? "true" : "false"); break;
    case DataTypeCodeEnum::INT: writeNumber(stream, part.getOptionID(), part.getOptionIntValue()); break;
    case DataTypeCodeEnum::STRING: {
        std::uint32_t length = 0;
        if (const char* const text = part.getOptionStringValue(length)) {
            stream.write(text, length);
        }
        break;
    }
    default: stream << "UNEXPECTED TYPECODE(" << static_cast<int>(part.getOptionType()) << ')';
    }
    if (part.getOptionID() == ConnectOptionsEnum::RedirectionType) {
        stream << " [" << static_cast<RedirectionTypeEnum>(part.getOptionIntValue()) << ']';
    }
}

}  // namespace

DataFormatVersionEnum ConnectOptionsPart::getDataFormat() {
    std::int32_t version = 0;
    std::int32_t version2 = 0;
    for (bool more = firstOption(); more; more = nextOption() == PI_OK) {
        if (getOptionID() == Id::DataFormatVersion) {
            version = getOptionIntValue();
        } else if (getOptionID() == Id::DataFormatVersion2) {
            version2 = getOptionIntValue();
        }
    }
    return static_cast<DataFormatVersionEnum>(version2 != 0 ? version2 : version);
}

DataFormatVersionEnum ConnectOptionsPart::matchDataFormatVersion(DataFormatVersionEnum own,
                                                                 DataFormatVersionEnum offered) {
    if (offered <= DATA_FORMAT_3) {
        return DATA_FORMAT_1;
    }
    return offered <= DATA_FORMAT_6 ? offered : std::min(own, offered);
}

PI_Retcode ConnectOptionsPart::addTypes(Id id, const DataTypeCodeSet& types) {
    return addCountedOption(id, OptionValue::Binary(types.data(), DataTypeCodeSet::SIZE));
}

bool ConnectOptionsPart::getTypes(Id id, DataTypeCodeSet& types) {
    if (findOption(id) != PI_OK) {
        return false;
    }
    types.clear();
    std::uint32_t length = 0;
    if (const char* const bytes = getOptionStringValue(length)) {
        std::memcpy(types.data(), bytes, std::min<std::size_t>(length, DataTypeCodeSet::SIZE));
    }
    return true;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, ConnectOptionsEnum id) {
    const char* const name = findName(OPTION_NAMES, id);
    return name != nullptr ? stream << name : stream << "UNKNOWN(" << static_cast<int>(id) << ')';
}

zemtc::ostream& operator<<(zemtc::ostream& stream, ConnectOptionsPart& part) {
    for (bool more = part.firstOption(); more && part.getOptionType() != DataTypeCodeEnum::NULL_TYPE;
         more = part.nextOption() == PI_OK) {
        stream << '\t' << part.getOptionID() << ": ";
        writeCurrentValue(stream, part);
        stream << zemtc::endl;
    }
    return stream;
}

}  // namespace Communication::Protocol
