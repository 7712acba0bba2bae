#pragma once

#include <cstdint>

#include "BasisClient/Timer.hpp"

namespace testing {

/// Stands in for the micro timer while it lives, and shows whatever `now` is set to. For one thread.
class FakeMicroTimer {
public:
    FakeMicroTimer() : m_previous(BasisClient::Timer::s_fMicroTimer) {
        now = 1'000'000;
        readings = 0;
        BasisClient::Timer::s_fMicroTimer = [] {
            ++readings;
            return now;
        };
    }

    FakeMicroTimer(const FakeMicroTimer&) = delete;
    FakeMicroTimer& operator=(const FakeMicroTimer&) = delete;

    ~FakeMicroTimer() { BasisClient::Timer::s_fMicroTimer = m_previous; }

    static inline std::uint64_t now = 0;
    static inline int readings = 0;

private:
    BasisClient::Timer::Hook<>::Function m_previous;
};

}  // namespace testing
