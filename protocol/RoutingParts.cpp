#include "protocol/RoutingParts.hpp"

#include <algorithm>

namespace Communication::Protocol {

PI_Retcode ClientRoutingInfoPart::addLine(ClientRoutingInfoDescriptionType type, const char* text, std::uint64_t length,
                                          bool flag) noexcept {
    constexpr std::uint64_t ROOM_BESIDE_TEXT = 20;
    const std::uint64_t kept = std::min<std::uint64_t>(length, OptionValue::MAX_LENGTH);
    const Option line[] = {
        {ClientRoutingInfoEnum::DescriptionType, OptionValue::Int(static_cast<std::int32_t>(type))},
        {ClientRoutingInfoEnum::Description, OptionValue::String(text, kept)},
        {ClientRoutingInfoEnum::Flag, OptionValue::Bool(flag)},
    };
    return appendLine(line, kept + ROOM_BESIDE_TEXT);
}

PI_Retcode TopologyInformationPart::addHostInfo(std::uint8_t site, std::uint8_t replica, std::int32_t volume,
                                                EnumContainer<SiteType, 3> siteType, EnumContainer<SMVRRole, 3> role,
                                                std::string_view host, std::int32_t port, std::string_view tenant,
                                                double loadFactor, bool isCoordinator, bool isStandby, bool isOwn,
                                                ServiceType service) noexcept {
    using Id = TopologyInformationEnum;
    constexpr std::size_t MAX_OPTIONS = 11;
    constexpr std::size_t ROOM_PER_OPTION = 6;

    Option line[MAX_OPTIONS];
    std::size_t count = 0;
    const auto add = [&](Id id, const OptionValue& value, bool wanted = true) {
        if (wanted) {
            line[count++] = {id, value};
        }
    };
    add(Id::SiteReplicaVolumeID,
        OptionValue::Int(static_cast<std::int32_t>(packSiteReplicaVolumeID(site, replica, volume))));
    add(Id::HostName, OptionValue::String(host.data(), host.size()));
    add(Id::Port, OptionValue::Int(port));
    add(Id::TenantName, OptionValue::String(tenant.data(), tenant.size()));
    add(Id::LoadFactor, OptionValue::Double(loadFactor));
    add(Id::IsCoordinator, OptionValue::Bool(true), isCoordinator);
    add(Id::IsStandby, OptionValue::Bool(true), isStandby);
    add(Id::IsOwn, OptionValue::Bool(true), isOwn);
    add(Id::ServiceType, OptionValue::Int(static_cast<std::int32_t>(service)));
    add(Id::SiteType, OptionValue::Int(siteType.number()), siteType != SiteType::NONE);
    add(Id::SMVRRole, OptionValue::Int(role.number()), role != SMVRRole::NONE);
    return appendLine({line, count}, LINE_HEADER_SIZE + ROOM_PER_OPTION * count + host.size() + tenant.size());
}

PI_Retcode TableLocationPart::addSiteReplicaVolumeID(std::uint8_t site, std::uint8_t replica,
                                                     std::int32_t volume) noexcept {
    Entry entry;
    storeLittleEndian(entry, packSiteReplicaVolumeID(site, replica, volume));
    return addEntry(entry);
}

PI_Retcode TableLocationPart::getSiteReplicaVolumeID(std::uint8_t& site, std::uint8_t& replica,
                                                     std::int32_t& volume) const noexcept {
    Entry entry;
    const PI_Retcode result = getEntry(entry);
    if (result == PI_OK) {
        const auto word = loadLittleEndian<std::uint32_t>(entry);
        site = static_cast<std::uint8_t>(word >> 24);
        replica = static_cast<std::uint8_t>(word >> 20 & 0xF);
        volume = static_cast<std::int32_t>(word & 0xFFFFF);
    }
    return result;
}

}  // namespace Communication::Protocol
