// The two ways to name the server that a statement should go to: the server's own, and the client's.
#pragma once

#include <cstdint>

#include "protocol/Numbers.hpp"
#include "zemt/functional.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/set.hpp"

namespace Corvane {

class SystemInfo;

/// The server's name for a volume, in one word:
///
///     bits 24-31  site id          255: none
///     bits 20-23  replica number   15: none; 0 is the source system
///     bits  0-19  volume id        0xFFFFF: none
class ServerSiteReplicaVolumeID {
public:
    static constexpr std::uint32_t NO_SITE = 0xFF;
    static constexpr std::uint32_t NO_REPLICA = 0xF;
    static constexpr std::uint32_t NO_VOLUME = 0xFFFFF;

    /// Names nothing.
    constexpr ServerSiteReplicaVolumeID() noexcept = default;
    constexpr explicit ServerSiteReplicaVolumeID(std::uint32_t word) noexcept : m_value(word) {}

    constexpr std::uint32_t value() const noexcept { return m_value; }
    constexpr std::uint32_t site() const noexcept { return m_value >> 24; }
    constexpr std::uint32_t replica() const noexcept { return (m_value >> 20) & NO_REPLICA; }
    constexpr std::uint32_t volume() const noexcept { return m_value & NO_VOLUME; }

    constexpr bool isValid() const noexcept {
        return site() != NO_SITE && replica() != NO_REPLICA && volume() != NO_VOLUME;
    }

    friend constexpr bool operator==(ServerSiteReplicaVolumeID, ServerSiteReplicaVolumeID) noexcept = default;

private:
    std::uint32_t m_value = 0xFFFFFFFF;
};

/// The client's routing target. It names a site by its type and a replica by its role, which outlast a takeover.
struct SiteTypeReplicaRoleVolumeID {
    /// The target of a server's id in the topology of `system`.
    static SiteTypeReplicaRoleVolumeID getSiteTypeReplicaRoleVolumeID(const ServerSiteReplicaVolumeID& id,
                                                                      const SystemInfo& system);

    constexpr bool isValid() const noexcept { return volumeID != ServerSiteReplicaVolumeID::NO_VOLUME; }

    /// What targets are compared by. A primary site counts as no site, a source as no role.
    constexpr std::uint32_t routingKey() const noexcept {
        return volumeID | (siteType == Communication::Protocol::SiteType::SECONDARY ? 0x10000000U : 0U) |
               (smvrRole == Communication::Protocol::SMVRRole::REPLICA ? 0x00100000U : 0U);
    }

    friend constexpr bool operator==(const SiteTypeReplicaRoleVolumeID& left,
                                     const SiteTypeReplicaRoleVolumeID& right) noexcept {
        return left.routingKey() == right.routingKey();
    }

    std::uint32_t volumeID = ServerSiteReplicaVolumeID::NO_VOLUME;
    Communication::Protocol::SiteType siteType = Communication::Protocol::SiteType::NONE;
    Communication::Protocol::SMVRRole smvrRole = Communication::Protocol::SMVRRole::NONE;
    /// A topology of several locations knew no such site or role.
    bool notFoundInTopology = false;
};

}  // namespace Corvane

template <>
struct zemtc::less<Corvane::SiteTypeReplicaRoleVolumeID> {
    constexpr bool operator()(const Corvane::SiteTypeReplicaRoleVolumeID& left,
                              const Corvane::SiteTypeReplicaRoleVolumeID& right) const noexcept {
        return left.routingKey() < right.routingKey();
    }
};

namespace Corvane {

/// The names in traces: "PRIMARY", "SECONDARY", "[NO SITE]"; "SOURCE", "REPLICA", "[NO SMVR ROLE]"; else "[UNKNOWN]".
const char* traceNameOf(Communication::Protocol::SiteType siteType) noexcept;
const char* traceNameOf(Communication::Protocol::SMVRRole role) noexcept;

zemtc::ostream& operator<<(zemtc::ostream& stream, const ServerSiteReplicaVolumeID& id);
zemtc::ostream& operator<<(zemtc::ostream& stream, const SiteTypeReplicaRoleVolumeID& target);
zemtc::ostream& operator<<(zemtc::ostream& stream, const zemtc::set<SiteTypeReplicaRoleVolumeID>& targets);

}  // namespace Corvane
