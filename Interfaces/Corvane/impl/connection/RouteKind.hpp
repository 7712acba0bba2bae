#pragma once

#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"

namespace Corvane {

/// Which way a route leads from the anchor session to a target:
///
///     statement   within the anchor's site and system
///     QSR         from the primary site to the secondary one   } the hint routes; a route that is both
///     SMVR        from the source system to the replica        } counts as QSR
///     refused     back from the secondary site or from the replica
///
/// Only `SECONDARY` is a secondary site, and only `REPLICA` a replica.
class RouteKind {
    using SiteType = Communication::Protocol::SiteType;
    using SMVRRole = Communication::Protocol::SMVRRole;

public:
    constexpr RouteKind(SiteType anchorSiteType, SMVRRole anchorRole,
                        const SiteTypeReplicaRoleVolumeID& target) noexcept
        : m_target(target),
          m_siteStep(step(anchorSiteType == SiteType::SECONDARY, target.siteType == SiteType::SECONDARY)),
          m_roleStep(step(anchorRole == SMVRRole::REPLICA, target.smvrRole == SMVRRole::REPLICA)) {}

    constexpr bool isPrimaryToSecondary() const noexcept { return m_siteStep == Step::Out; }
    constexpr bool isSecondaryToPrimary() const noexcept { return m_siteStep == Step::Back; }
    constexpr bool isSourceToReplica() const noexcept { return m_roleStep == Step::Out; }
    constexpr bool isReplicaToSource() const noexcept { return m_roleStep == Step::Back; }

    constexpr bool isHintRoute() const noexcept { return isPrimaryToSecondary() || isSourceToReplica(); }
    constexpr bool isRefused() const noexcept { return isSecondaryToPrimary() || isReplicaToSource(); }
    constexpr bool staysOnSite() const noexcept { return m_siteStep == Step::None; }

    /// Returns what a hint route falls back to: the same volume on the primary site, or else in the source system. For
    /// any other route, the target itself.
    constexpr SiteTypeReplicaRoleVolumeID sibling() const noexcept {
        SiteTypeReplicaRoleVolumeID result = m_target;
        if (isPrimaryToSecondary()) {
            result.siteType = SiteType::PRIMARY;
        } else if (isSourceToReplica()) {
            result.smvrRole = SMVRRole::SOURCE;
        }
        return result;
    }

    // The words for a hint route in warnings and remarks.
    constexpr const char* name() const noexcept { return isPrimaryToSecondary() ? "QSR" : "SMVR"; }
    constexpr const char* destination() const noexcept { return isPrimaryToSecondary() ? "secondary site" : "replica"; }
    constexpr const char* origin() const noexcept { return isPrimaryToSecondary() ? "primary site" : "source"; }

private:
    enum class Step : std::uint8_t { None, Out, Back };

    static constexpr Step step(bool anchorIsOut, bool targetIsOut) noexcept {
        if (anchorIsOut == targetIsOut) {
            return Step::None;
        }
        return targetIsOut ? Step::Out : Step::Back;
    }

    SiteTypeReplicaRoleVolumeID m_target;
    Step m_siteStep;
    Step m_roleStep;
};

}  // namespace Corvane
