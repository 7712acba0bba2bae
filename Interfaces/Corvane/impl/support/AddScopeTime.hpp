#pragma once

#include <chrono>
#include <cstdint>

namespace Network {

/// Adds the microseconds that its scope took to an accumulator, also when an exception ends the scope. The clock is
/// the monotonic one. With a null accumulator it does nothing.
class AddScopeTime {
public:
    explicit AddScopeTime(std::int64_t* accumulator) noexcept
        : m_start(accumulator != nullptr ? Clock::now() : Clock::time_point()), m_accumulator(accumulator) {}

    AddScopeTime(const AddScopeTime&) = delete;
    AddScopeTime& operator=(const AddScopeTime&) = delete;

    ~AddScopeTime() {
        if (m_accumulator != nullptr) {
            *m_accumulator += (Clock::now() - m_start) / std::chrono::microseconds(1);
        }
    }

private:
    using Clock = std::chrono::steady_clock;

    Clock::time_point m_start;
    std::int64_t* m_accumulator;
};

}  // namespace Network
