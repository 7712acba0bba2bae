#pragma once

// Events: a flag that threads wait for. A manual-reset event wakes all waiters and stays set; an auto-reset event wakes
// one, and the waiter that passes resets it. Time-outs are microseconds of the monotonic clock, 0 means no limit, and a
// timed wait returns true when it timed out. A waiter that has passed may destroy the event at once, even though `set`
// hasn't returned yet.

#include <atomic>
#include <cstdint>

#include "BasisClient/Synchronization/SystemCondVariable.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"

namespace SynchronizationClient {

class SystemEvent {
public:
    /// Throws ERR_SYS_CONDVAR_INIT when the system refuses.
    SystemEvent(bool autoReset, bool initiallySet) : m_isSet(initiallySet), m_manualReset(!autoReset) {}

    /// Both return whether they changed the state.
    bool set() noexcept;
    bool reset() noexcept;

    void wait() noexcept { pass(0, m_manualReset); }
    bool timedWait(std::uint64_t timeout) noexcept { return pass(timeout, m_manualReset); }

    /// As the waits above, but the waiter that passes always resets the event.
    void waitReset() noexcept { pass(0, false); }
    bool timedWaitReset(std::uint64_t timeout) noexcept { return pass(timeout, false); }

    bool isSet() const noexcept;

    /// As `isSet`, without the mutex: it orders nothing, and a `set` that it sees may still be using the event.
    bool looksSet() const noexcept { return m_isSet.load(std::memory_order_relaxed); }

private:
    bool change(bool isSet) noexcept;
    bool pass(std::uint64_t timeout, bool leaveSet) noexcept;

    std::atomic<bool> m_isSet;  ///< written under `m_mutex`
    const bool m_manualReset;
    mutable SystemMutex m_mutex;
    SystemCondVariable m_changed;
};

/// An event that can only be set, reset and waited for.
class SimpleSystemEvent {
public:
    SimpleSystemEvent(bool autoReset, bool initiallySet) : m_event(autoReset, initiallySet) {}

    void set() noexcept { m_event.set(); }
    void reset() noexcept { m_event.reset(); }
    void wait() noexcept { m_event.wait(); }
    bool timedWait(std::uint64_t timeout) noexcept { return m_event.timedWait(timeout); }

private:
    SystemEvent m_event;
};

}  // namespace SynchronizationClient
