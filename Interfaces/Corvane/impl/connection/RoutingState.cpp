#include "Interfaces/Corvane/impl/connection/RoutingState.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"

namespace Corvane {
namespace {

constexpr std::uint64_t MILLISECONDS_PER_SECOND = 1000;

}  // namespace

RoutingState::RoutingState(zemtc::allocator& allocator, std::uint64_t seed)
    : m_statementTimers(allocator), m_warning(allocator) {
    m_random.sRand(static_cast<std::int64_t>(seed));
}

void RoutingState::clear() noexcept {
    m_statementTimers.clear();
    clearWarning();
    qsrRouted = smvrRouted = warnedOfUnknownSite = false;
    distributedNodes = 0;
}

void RoutingState::hintRouteFailed(const ConnectProperties& properties) {
    if (!m_hintTimer) {
        m_hintTimer.emplace(properties, BackOffTimer::RoutingType::Hint);
    }
    m_hintTimer->backOff();
}

void RoutingState::hintRouteSucceeded() noexcept {
    if (m_hintTimer) {
        m_hintTimer->reset();
    }
}

std::uint64_t RoutingState::secondsSinceHintRouteFailed() const noexcept {
    return m_hintTimer ? m_hintTimer->elapsedMilliSeconds() / MILLISECONDS_PER_SECOND : 0;
}

bool RoutingState::isStatementRouteReady(const Target& target) const noexcept {
    const auto found = m_statementTimers.find(target);
    return found == m_statementTimers.end() || found->second.isRetryOk();
}

void RoutingState::statementRouteFailed(const Target& target, const ConnectProperties& properties) {
    auto found = m_statementTimers.find(target);
    if (found == m_statementTimers.end()) {
        found = m_statementTimers.try_emplace(target, properties, BackOffTimer::RoutingType::Statement).first;
    }
    found->second.backOff();
}

void RoutingState::statementRouteSucceeded(const Target& target) noexcept {
    if (const auto found = m_statementTimers.find(target); found != m_statementTimers.end()) {
        found->second.reset();
    }
}

std::uint64_t RoutingState::secondsSinceStatementRouteFailed(const Target& target) const noexcept {
    const auto found = m_statementTimers.find(target);
    return found != m_statementTimers.end() ? found->second.elapsedMilliSeconds() / MILLISECONDS_PER_SECOND : 0;
}

void RoutingState::setWarning(const Target& target, const char* reason) {
    if (m_warning.reconnected) {
        return;
    }
    m_warning.reason.assign(reason != nullptr ? reason : "");
    m_warning.target = target;
    if (!target.isValid()) {
        m_warning.target.volumeID = 0;
    }
}

void RoutingState::setReconnectedWarning(const char* errorText) {
    m_warning.reason.assign(errorText != nullptr ? errorText : "");
    m_warning.reconnected = true;
}

void RoutingState::clearWarning() noexcept {
    m_warning.target = {};
    m_warning.reason.clear();
    m_warning.reconnected = false;
}

std::uint32_t RoutingState::randomIndex(std::size_t count) {
    // The names appear in the text of the assertion's error.
    constexpr std::size_t amin = 0;
    const std::size_t amax = count;
    DIAGNOSE_ASSERT(amin < amax);
    return static_cast<std::uint32_t>(m_random.uRand0() % amax);
}

}  // namespace Corvane
