#pragma once

#include <cstdint>

#include "BasisClient/System/SystemTime.hpp"

namespace Corvane {

class ConnectProperties;

/// The pause after which a route that has failed is tried again. Every further failure doubles it, up to a maximum.
///
/// `now` is the wall clock in milliseconds since 1970. A clock that is set back ends the pause.
class BackOffTimer {
public:
    enum class RoutingType : std::int32_t {
        Statement = 0,  ///< "statementRoutingBackoffMin" and "...Max": 60 to 3600 seconds.
        Hint = 1,       ///< "hintRoutingBackoffMin" and "...Max": 5 to 300 seconds.
    };

    /// A minimum below 5 seconds, or a maximum below the minimum, gives both defaults.
    BackOffTimer(const ConnectProperties& properties, RoutingType type);

    /// Records a failure.
    void backOff(std::uint64_t now = SystemClient::getSystemMilliTimeUTC()) noexcept;
    /// Records a success: the next pause is the shortest again.
    void reset() noexcept { m_lastFailure = m_pause = 0; }

    /// Returns whether no failure is recorded, or more than the pause has passed since.
    bool isRetryOk(std::uint64_t now = SystemClient::getSystemMilliTimeUTC()) const noexcept {
        return m_lastFailure == 0 || elapsedMilliSeconds(now) > m_pause * 1000;
    }
    std::uint64_t elapsedMilliSeconds(std::uint64_t now = SystemClient::getSystemMilliTimeUTC()) const noexcept {
        return now - m_lastFailure;
    }

private:
    std::uint64_t m_lastFailure = 0;  ///< 0 for none.
    // In seconds.
    std::uint64_t m_minimum;
    std::uint64_t m_maximum;
    std::uint64_t m_pause = 0;
};

}  // namespace Corvane
