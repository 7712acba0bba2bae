#include "Interfaces/Corvane/impl/connection/BackOffTimer.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"

namespace Corvane {
namespace {

struct Limits {
    const char* minimumKey;
    std::uint32_t minimum;
    const char* maximumKey;
    std::uint32_t maximum;
};

constexpr Limits STATEMENT_LIMITS{"statementRoutingBackoffMin", 60, "statementRoutingBackoffMax", 3600};
constexpr Limits HINT_LIMITS{"hintRoutingBackoffMin", 5, "hintRoutingBackoffMax", 300};
constexpr std::uint64_t SHORTEST_PAUSE = 5;

}  // namespace

BackOffTimer::BackOffTimer(const ConnectProperties& properties, RoutingType type) {
    const Limits& defaults = type == RoutingType::Statement ? STATEMENT_LIMITS : HINT_LIMITS;
    m_minimum = properties.getUInt4Property(defaults.minimumKey, defaults.minimum);
    m_maximum = properties.getUInt4Property(defaults.maximumKey, defaults.maximum);
    if (m_minimum < SHORTEST_PAUSE || m_maximum < m_minimum) {
        m_minimum = defaults.minimum;
        m_maximum = defaults.maximum;
    }
}

void BackOffTimer::backOff(std::uint64_t now) noexcept {
    m_lastFailure = now;
    m_pause = m_pause == 0 ? m_minimum : std::min(2 * m_pause, m_maximum);
}

}  // namespace Corvane
