#pragma once

#include <atomic>
#include <cstdint>

#include "BasisClient/Execution/Context.hpp"
#include "BasisClient/Execution/Sleep.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/Synchronization/SystemSemaphore.hpp"

namespace ExecutionClient {

/// The base of every thread that the library starts. An object runs once.
///
/// A started object must be joined, or be detached and have ended, before it is destroyed. In both cases `destroy` is
/// the last thing done to it, so a subclass may free itself in `destroyObject`. Misuse raises an assertion error.
class Thread : public Context {
public:
    /// A set of the bits below.
    using CreationFlags = std::uint32_t;
    static constexpr CreationFlags Joinable = 0;
    static constexpr CreationFlags StartSuspended = 1;  ///< `run` waits for `resumeForSynchronization`
    static constexpr CreationFlags Detached = 2;        ///< the thread calls `destroy` itself when it ends
    static constexpr CreationFlags ProcessScope = 4;    ///< ask to compete with this process's threads only

    /// Copies up to 31 characters of the name.
    explicit Thread(const char* name) noexcept;
    ~Thread() override;

    /// False when no thread was created; the reason goes to the basis trace. After true, a detached object may be gone.
    bool start(CreationFlags flags = Joinable);

    /// Waits for the thread's end, then calls `destroy`; at once if it was never started. `exitValue` is null when
    /// `run` returned true, else what `run` stored, or all ones. On false the thread has been detached instead.
    bool join(void*& exitValue);

    /// Detaches the thread: `destroy` is called when it ends, or now if it has. The object may be gone on return.
    void forget();

    /// True from `start` until `run` has returned.
    bool isAlive() const;

    /// The calling thread's object; null when the library didn't start it. `selfPtr` gives such a thread a context.
    static Thread* selfPtr();
    static Thread* selfFast() noexcept;

    /// The caller's id in the operating system's process list.
    static std::uint64_t getCurrentThreadID() noexcept;

    /// The caller's identity in the thread library.
    static std::uintptr_t getSystemThreadID() noexcept { return SynchronizationClient::impl::currentThread(); }

    static int doMilliSleep(std::uint64_t milliseconds) noexcept { return milliSleep(milliseconds); }

    /// Copies up to 31 characters of the name. Not while another thread uses `getExecutionContextName`.
    void setExecutionContextName(const char* name) override;

    /// Shows the name (its first 15 characters) to debuggers and process lists. Works on the thread itself only.
    void setThreadName() noexcept;

    void initContext() { initializeExecutionContext(); }

    /// The `getCurrentThreadID` of the thread; 0 before `start`.
    std::uint64_t getContextID() const override { return m_threadID.load(std::memory_order_acquire); }

    void suspendForSynchronization(bool) override { m_parking.wait(); }
    bool timedSuspendForSynchronization(std::uint64_t timeout, bool) override { return m_parking.timedWait(timeout); }
    void resumeForSynchronization(Context&) override { m_parking.signal(); }
    void resumeForSynchronizationShared(Context&) override { m_parking.signal(); }

protected:
    /// The thread's body. An exception that leaves it ends the process.
    virtual bool run(void*& exitValue) = 0;

    /// Called when neither the thread nor its owner needs the object any more.
    virtual void destroyObject() {}
    virtual void destroy() { destroyObject(); }

    /// Lets go of the thread and calls `destroy`. `deferred` says that a detached thread does so itself.
    void destroyObjectImpl(bool deferred);

private:
    static void* staticMain(void* thread);
    static void* staticMainImp(void** thread);

    bool launch(CreationFlags flags);
    void runBody(void*& exitValue);
    void endThread(void* exitValue);
    void markDetached();

    /// Orders the thread's first and last steps against `start`, `join`, `forget` and a change of name.
    mutable SynchronizationClient::SystemMutex m_mutex;
    std::atomic<std::uintptr_t> m_thrHnd{0};  ///< 0 when there is no thread to join or to wait for
    char m_nameBuffer[32] = {};
    bool m_terminated = false;  ///< a joinable thread has ended; guarded by `m_mutex`
    bool m_startSuspended = false;
    std::atomic<bool> m_suspendPending{false};
    std::atomic<std::int32_t> m_detached{0};  ///< 0 or 1; changed under `m_mutex`
    std::atomic<std::uint64_t> m_threadID{0};
    std::atomic<std::uintptr_t> m_systemThreadID{0};
    SynchronizationClient::SystemTimedSemaphore m_parking;
};

}  // namespace ExecutionClient
