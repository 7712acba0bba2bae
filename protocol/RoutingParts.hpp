// The parts that say where databases, hosts and tables are, and why a statement was sent where it was.
//
// Writers count what they write and fail as `addOption` does. Readers of options search from the first one.
#pragma once

#include <cstdint>
#include <string_view>

#include "protocol/EntryListPart.hpp"
#include "protocol/OptionsPart.hpp"

namespace Communication::Protocol {

/// Site (bits 31 to 24), replica (23 to 20) and volume (19 to 0) in one word. The caller keeps each in its bits.
constexpr std::uint32_t packSiteReplicaVolumeID(std::uint8_t site, std::uint8_t replica, std::int32_t volume) noexcept {
    return std::uint32_t{site} << 24 | std::uint32_t{replica} << 20 | static_cast<std::uint32_t>(volume);
}

enum class DBConnectInfoEnum : std::uint8_t {
    DatabaseName = 1,
    Host = 2,
    Port = 3,
    OnCorrectDatabase = 4,
    NetworkGroup = 5,
    SMVRReplica = 6,
};

/// Which database the client asks for, and where the server sends it.
class DBConnectInfoPart : public OptionsPart<DBConnectInfoEnum> {
    using Id = DBConnectInfoEnum;

public:
    using OptionsPart::OptionsPart;

    PI_Retcode addDatabaseName(const char* name, std::uint64_t length) noexcept {
        return addCountedOption(Id::DatabaseName, OptionValue::String(name, length));
    }
    PI_Retcode addHost(const char* host, std::uint64_t length) noexcept {
        return addCountedOption(Id::Host, OptionValue::String(host, length));
    }
    PI_Retcode addPort(std::int32_t port) noexcept { return addCountedOption(Id::Port, OptionValue::Int(port)); }
    PI_Retcode addOnCorrectDatabase(bool isThere) noexcept {
        return addCountedOption(Id::OnCorrectDatabase, OptionValue::Bool(isThere));
    }
    PI_Retcode addNetworkGroup(const char* group, std::uint64_t length) noexcept {
        return addCountedOption(Id::NetworkGroup, OptionValue::String(group, length));
    }
    PI_Retcode addSMVRReplica(bool replica) noexcept {
        return addCountedOption(Id::SMVRReplica, OptionValue::Bool(replica));
    }

    // Null, 0 or false when absent.
    const char* getHost(std::uint32_t& length) noexcept { return getStringOption(Id::Host, length); }
    std::int32_t getPort() noexcept { return getIntOption(Id::Port, 0); }
    const char* getTopologyNetworkGroup(std::uint32_t& length) noexcept {
        return getStringOption(Id::NetworkGroup, length);
    }
    bool getSMVRReplica() noexcept { return getBooleanOption(Id::SMVRReplica); }
};

enum class ClientRoutingInfoEnum : std::uint8_t {
    DescriptionType = 1,
    Description = 2,
    Flag = 3,
};

enum class ClientRoutingInfoDescriptionType : std::int32_t {
    AA_FALLBACK_REASON = 1,  ///< Why a statement for the secondary site went to the primary one.
    ROUTING_WARNING = 2,
    GENERAL_ROUTING_REASON = 3,
};

/// The client's remarks on its routing, a line for each.
class ClientRoutingInfoPart : public MultiLineOptionsPart<ClientRoutingInfoEnum> {
    using Type = ClientRoutingInfoDescriptionType;

public:
    using MultiLineOptionsPart::MultiLineOptionsPart;

    /// A text that is too long for an option is cut: a remark must not stop a statement.
    PI_Retcode addLine(ClientRoutingInfoDescriptionType type, const char* text, std::uint64_t length,
                       bool flag) noexcept;

    PI_Retcode addAAFallbackReason(const char* text, std::uint64_t length, bool flag) noexcept {
        return addLine(Type::AA_FALLBACK_REASON, text, length, flag);
    }
    PI_Retcode addRoutingWarning(const char* text, std::uint64_t length, bool flag) noexcept {
        return addLine(Type::ROUTING_WARNING, text, length, flag);
    }
    PI_Retcode addGeneralRoutingReason(const char* text, std::uint64_t length, bool flag) noexcept {
        return addLine(Type::GENERAL_ROUTING_REASON, text, length, flag);
    }
};

enum class TopologyInformationEnum : std::uint8_t {
    HostName = 1,
    Port = 2,
    TenantName = 3,
    LoadFactor = 4,
    SiteReplicaVolumeID = 5,
    IsCoordinator = 6,
    IsOwn = 7,  ///< The host of the session that receives the part.
    ServiceType = 8,
    IsStandby = 10,
    SiteType = 13,
    SMVRRole = 14,
};

/// The server's hosts, a line for each. The options of a line may come in any order.
class TopologyInformationPart : public MultiLineOptionsPart<TopologyInformationEnum> {
public:
    using MultiLineOptionsPart::MultiLineOptionsPart;

    PI_Retcode addHostInfo(std::uint8_t site, std::uint8_t replica, std::int32_t volume,
                           EnumContainer<SiteType, 3> siteType, EnumContainer<SMVRRole, 3> role, std::string_view host,
                           std::int32_t port, std::string_view tenant, double loadFactor, bool isCoordinator,
                           bool isStandby, bool isOwn, ServiceType service) noexcept;

    /// A host that is no replica.
    PI_Retcode addHostInfo(std::uint8_t site, std::int32_t volume, EnumContainer<SiteType, 3> siteType,
                           std::string_view host, std::int32_t port, std::string_view tenant, double loadFactor,
                           bool isCoordinator, bool isStandby, bool isOwn, ServiceType service) noexcept {
        return addHostInfo(site, 0, volume, siteType, SMVRRole::NONE, host, port, tenant, loadFactor, isCoordinator,
                           isStandby, isOwn, service);
    }

    /// A host of a system without sites.
    PI_Retcode addHostInfo(std::int32_t volume, std::string_view host, std::int32_t port, std::string_view tenant,
                           double loadFactor, bool isCoordinator, bool isStandby, bool isOwn,
                           ServiceType service) noexcept {
        return addHostInfo(0, volume, SiteType::NONE, host, port, tenant, loadFactor, isCoordinator, isStandby, isOwn,
                           service);
    }
};

/// The volumes that hold a statement's tables.
class TableLocationPart : public EntryListPart<sizeof(std::uint32_t)> {
public:
    using EntryListPart::EntryListPart;

    PI_Retcode addSiteReplicaVolumeID(std::uint8_t site, std::uint8_t replica, std::int32_t volume) noexcept;
    PI_Retcode getSiteReplicaVolumeID(std::uint8_t& site, std::uint8_t& replica, std::int32_t& volume) const noexcept;
};

}  // namespace Communication::Protocol
