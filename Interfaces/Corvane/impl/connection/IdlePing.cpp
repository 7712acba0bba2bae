#include "Interfaces/Corvane/impl/connection/IdlePing.hpp"

#include <algorithm>
#include <mutex>

#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"

namespace Corvane {
namespace {

constexpr std::uint32_t PING_TIMEOUT_MILLISECONDS = 5000;

}  // namespace

IdlePing::IdlePing(const zemtc::shared_ptr<PhysicalConnection>& session, std::uint64_t intervalSeconds,
                   bool pingDuringRequest) noexcept
    : m_session(session),
      m_interval(std::min<std::uint64_t>(intervalSeconds, UINT32_MAX)),  // which the clock's ticks can hold
      m_pingDuringRequest(pingDuringRequest) {}

void IdlePing::run() {
    m_lastAttempt = Clock::now();
    const zemtc::shared_ptr<PhysicalConnection> session = m_session.lock();
    SynchronizationClient::SystemMutex* const mutex = session ? session->tryLock() : nullptr;
    if (mutex == nullptr) {
        return;
    }
    const std::lock_guard scope(*mutex, std::adopt_lock);
    if ((m_pingDuringRequest || !session->isRequestOutstanding()) && session->isConnected()) {
        session->sendHeartbeatPing(PING_TIMEOUT_MILLISECONDS);
    }
}

bool IdlePing::done() {
    return m_session.expired();
}

std::uint32_t IdlePing::delay() {
    const auto left = std::chrono::ceil<std::chrono::microseconds>(m_interval - (Clock::now() - m_lastAttempt));
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(left.count(), 0, UINT32_MAX));
}

}  // namespace Corvane
