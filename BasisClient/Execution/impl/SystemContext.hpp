#pragma once

#include <cstdint>

#include "BasisClient/Execution/Context.hpp"
#include "BasisClient/Synchronization/SystemSemaphore.hpp"

namespace ExecutionClient::impl {

/// The context of a thread that the library didn't start. It goes back to a pool when the thread ends and is never
/// freed.
class SystemContext final : public Context {
public:
    /// A context for the calling thread: a free one, else one of four in static storage, else one from the heap.
    static SystemContext* allocate();

    /// Runs when a thread that has a system context ends.
    static void destroyCallback(SystemContext* context);

    static void initialize() noexcept {}

    /// Prepares the call of `destroyCallback`, unless that has been done.
    static void initializeDestructor() noexcept;

    std::uint64_t getContextID() const override { return m_contextID; }

    /// Returns the context to the pool. To be called by its thread.
    void destroySystemContext() override;
    void resetSystemContext(const char* name, ContextType type) override;

    void suspendForSynchronization(bool) override { m_parking.wait(); }
    bool timedSuspendForSynchronization(std::uint64_t timeout, bool) override { return m_parking.timedWait(timeout); }
    void resumeForSynchronization(Context&) override { m_parking.signal(); }
    void resumeForSynchronizationShared(Context&) override { m_parking.signal(); }

private:
    SystemContext() noexcept;

    static SystemContext* takeFree() noexcept;

    SystemContext* m_nextFree = nullptr;
    SynchronizationClient::SystemTimedSemaphore m_parking;
    std::uintptr_t m_systemThread = 0;  ///< the handle of the thread that has the context; 0 in the pool
    std::uint64_t m_contextID = 0;
    [[maybe_unused]] std::uint64_t m_firstThreadID;  ///< for debuggers: the thread that the context was made for
};

}  // namespace ExecutionClient::impl
