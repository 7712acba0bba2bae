#pragma once

#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"

namespace SynchronizationClient {

/// A condition variable over a `SystemMutex`. Waiters must hold the mutex, at any depth: they give it up entirely and
/// have it back at the same depth on return. They may wake without cause. Misuse ends the process.
class SystemCondVariable {
public:
    /// Throws ERR_SYS_CONDVAR_INIT when the system refuses.
    SystemCondVariable();
    SystemCondVariable(const SystemCondVariable&) = delete;
    SystemCondVariable& operator=(const SystemCondVariable&) = delete;
    ~SystemCondVariable();

    void wait(SystemMutex& mutex) noexcept;

    /// Waits at most `timeout` microseconds of the monotonic clock (0: no limit). True means timed out.
    bool timedWait(SystemMutex& mutex, std::uint64_t timeout) noexcept;

    void signal() noexcept;
    void broadcast() noexcept;

private:
    class SuspendedHold;

    impl::NativeCondVariable m_native{};
};

}  // namespace SynchronizationClient
