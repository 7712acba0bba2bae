#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <limits>

#include "Interfaces/node/src_napi/async_worker.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The time from the call of a method that ends others, such as `disconnect`, to its after step. Calls that are made in
/// it are refused. What becomes of earlier ones that no worker has begun is up to the method.
///
/// It begins and ends on the JavaScript thread; any thread may ask.
class Phase {
public:
    enum class EarlierCalls { GoOn, Fail };

    /// Returns whether this is the beginning. If not, the phase can only come to hold for the earlier calls as well.
    bool begin(EarlierCalls earlier) {
        const std::uint64_t start = earlier == EarlierCalls::GoOn ? CallOrder::nextJobNumber() : 0;
        const std::uint64_t previous = m_start;
        m_start = std::min(start, previous);
        return previous == kNotBegun;
    }

    /// Returns whether it had begun.
    bool end() { return m_start.exchange(kNotBegun) != kNotBegun; }

    bool hasBegun() const { return m_start != kNotBegun; }

    /// Whether it holds for the queued call that this thread runs. Outside of one, that is whether it has begun.
    explicit operator bool() const { return CallOrder::isJobDue(m_start); }

private:
    static constexpr std::uint64_t kNotBegun = std::numeric_limits<std::uint64_t>::max();

    std::atomic<std::uint64_t> m_start = kNotBegun;  ///< Its place in the `CallOrder`; 0 is before all calls.
};

}  // namespace orvik_talvo_client_2_28_20
