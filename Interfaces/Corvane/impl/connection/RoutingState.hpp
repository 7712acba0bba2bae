#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/connection/BackOffTimer.hpp"
#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"
#include "zemt/map.hpp"
#include "zemt/random.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// What a connection remembers about its routes. Used under the connection's lock.
class RoutingState {
public:
    using Target = SiteTypeReplicaRoleVolumeID;

    /// The one fall-back that the application is told with the result of its statement.
    struct Warning {
        explicit Warning(zemtc::allocator& allocator) noexcept : reason(allocator) {}

        Target target;  ///< Not valid while nothing is pending; volume 0 stands for an unknown one.
        zemtc::string reason;
        bool reconnected = false;  ///< `reason` is the error after which the connection was made again.
    };

    /// `seed` starts the random choice of locations.
    RoutingState(zemtc::allocator& allocator, std::uint64_t seed);

    /// For a connection that starts over: forgets the timers of statement routing, the warning, the three marks and
    /// the node count. The timer of hint routing, the secondary site and the random source stay.
    void clear() noexcept;

    // ---- Back-off. A timer takes its limits from the properties at its first failure.

    /// All QSR and SMVR routes share one timer.
    bool isHintRouteReady() const noexcept { return !m_hintTimer || m_hintTimer->isRetryOk(); }
    void hintRouteFailed(const ConnectProperties& properties);
    void hintRouteSucceeded() noexcept;
    /// Returns 0 when none has ever failed.
    std::uint64_t secondsSinceHintRouteFailed() const noexcept;

    /// Every target of statement routing has its own.
    bool isStatementRouteReady(const Target& target) const noexcept;
    void statementRouteFailed(const Target& target, const ConnectProperties& properties);
    void statementRouteSucceeded(const Target& target) noexcept;
    std::uint64_t secondsSinceStatementRouteFailed(const Target& target) const noexcept;

    // ---- The pending warning. A reason may be null.

    bool hasWarning() const noexcept { return m_warning.target.isValid(); }
    const Warning& warning() const noexcept { return m_warning; }
    /// Replaces the warning, unless that tells of a reconnect.
    void setWarning(const Target& target, const char* reason);
    /// Replaces only the reason: without a target nothing is pending.
    void setReconnectedWarning(const char* errorText);
    void clearWarning() noexcept;

    /// Returns a random number below `count`, which must not be 0.
    std::uint32_t randomIndex(std::size_t count);

    bool qsrRouted = false;  ///< A QSR route has been accepted. A connection never takes both kinds.
    bool smvrRouted = false;
    bool warnedOfUnknownSite = false;
    std::int32_t distributedNodes = 0;  ///< The servers of one site that the last topology named.
    std::uint8_t secondarySiteID = ServerSiteReplicaVolumeID::NO_SITE;

private:
    std::optional<BackOffTimer> m_hintTimer;
    zemtc::map<Target, BackOffTimer> m_statementTimers;
    Warning m_warning;
    zemtc::rng_mt m_random;
};

}  // namespace Corvane
