// The end of an execution from outside, by a cancel or by its time limit.
//
// The C API ends only the call that it is in, and an execution makes many: one for each row set. So a cancel is noted
// here as well, and the execution looks at the note and at the clock between its calls.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "Interfaces/node/src_napi/error_info.hpp"
#include "Interfaces/node/src_napi/uv_mutex.hpp"

namespace orvik_talvo_client_2_28_20 {

/// Which call works on a connection's session, and which one was cancelled last. Calls are known by their numbers in
/// the `CallOrder`. Any thread.
class Cancellation {
public:
    static constexpr std::uint64_t kNone = 0;

    /// No call begins or ends while `mutex` is held, so that a cancel under it can't hit the next one.
    explicit Cancellation(UVMutex& mutex) : m_mutex(mutex) {}

    /// The call that holds the connection's lock, or `kNone`.
    std::uint64_t running() const { return m_running; }

    void begin(std::uint64_t call) {
        const ScopedLock lock(m_mutex);
        m_running = call;
    }
    void end() { begin(kNone); }

    /// Notes a cancel of this call, which may be running, still be queued or have ended.
    void cancel(std::uint64_t call) { m_cancelled = call; }

private:
    friend class RunningExecution;

    UVMutex& m_mutex;
    std::atomic<std::uint64_t> m_running = kNone;
    std::atomic<std::uint64_t> m_cancelled = kNone;
};

/// The execution that the running call is or, for a cursor, one of its fetches. Used under the connection's lock.
class RunningExecution {
public:
    explicit RunningExecution(const Cancellation& cancellation)
        : m_cancellation(cancellation), m_call(cancellation.running()) {}

    /// Starts the clock; 0 is no limit.
    void limit(std::int32_t seconds) {
        if (seconds > 0) {
            m_end = Clock::now() + std::chrono::seconds(seconds);
        }
    }

    /// False, with an error, once it was cancelled or has run out of time.
    bool mayGoOn(ErrorInfo& error) const {
        if (m_cancellation.m_cancelled.load(std::memory_order_relaxed) == m_call) [[unlikely]] {
            error = {DQAPI_CANCELLED, "The statement was cancelled", "HY008"};
            return false;
        }
        if (m_end != Clock::time_point::max() && Clock::now() >= m_end) [[unlikely]] {
            error = {DQAPI_TIMED_OUT, "The statement ran out of time", "HYT00"};
            return false;
        }
        return true;
    }

private:
    using Clock = std::chrono::steady_clock;

    const Cancellation& m_cancellation;
    const std::uint64_t m_call;
    Clock::time_point m_end = Clock::time_point::max();
};

}  // namespace orvik_talvo_client_2_28_20
