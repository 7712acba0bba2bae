#pragma once

#include <chrono>
#include <cstdint>

#include "Interfaces/Corvane/impl/runtime/impl/IdleThread.hpp"

namespace Corvane {

class PhysicalConnection;

/// Sends a heartbeat over one session at a fixed interval, for as long as the session exists. A round in which the
/// session is busy is left out.
class IdlePing : public Work {
public:
    /// `pingDuringRequest`: the server also takes a heartbeat while a request is outstanding.
    IdlePing(const zemtc::shared_ptr<PhysicalConnection>& session, std::uint64_t intervalSeconds,
             bool pingDuringRequest) noexcept;

    void run() override;
    bool done() override;
    std::uint32_t delay() override;

private:
    using Clock = std::chrono::steady_clock;

    zemtc::weak_ptr<PhysicalConnection> m_session;
    std::chrono::seconds m_interval;
    Clock::time_point m_lastAttempt = Clock::now();
    bool m_pingDuringRequest;
};

}  // namespace Corvane
