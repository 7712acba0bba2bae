#pragma once

#include <atomic>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/trace/TraceSharedMemory.hpp"
#include "zemt/set.hpp"

namespace Corvane {

class Runtime;
class Tracer;

/// Loads the options of a runtime's tracer, and knows the tracers of its connections. The options come from the first
/// of these that has some: the environment variables, this process's part of the shared file, the user configuration.
///
/// Any thread may call it. Tracer.hpp has the order of the locks.
class GlobalTraceManager {
public:
    /// Attaches the shared file if it can, and routes the diagnose lines of cryptography and logon into the trace.
    GlobalTraceManager(Runtime& runtime, zemtc::allocator& allocator);
    GlobalTraceManager(const GlobalTraceManager&) = delete;
    GlobalTraceManager& operator=(const GlobalTraceManager&) = delete;
    ~GlobalTraceManager();

    /// Names the runtime's tracer, and loads its options.
    void init(Tracer& globalTracer);

    Runtime& getRuntime() const noexcept { return m_runtime; }

    /// Loads the options if another process has announced a change. It may be called under the lock of a connection,
    /// but never under the secure store's.
    void reloadIfChanged() {
        if (m_sharedMemory.isMyReadCountLower() && !m_optionsFromEnvironment.load(std::memory_order_relaxed))
            [[unlikely]] {
            loadRuntimeTraceOptions(/*initial=*/false);
        }
    }

    /// With `initial` reads all sources anew, else only after such a change. What can't be read leaves the options as
    /// they are.
    void loadRuntimeTraceOptions(bool initial);

    /// For the end of the process: writes what is buffered for files and standard streams, which stay open.
    void flushAtExit() noexcept;

private:
    friend class Tracer;

    void loadFromUserSettings();

    // These need the tracers' control mutex.
    void addTracer(Tracer& tracer);
    void removeTracer(Tracer& tracer) noexcept;
    /// Makes the followers take over what has changed in the runtime's tracer.
    void refreshTraceOptionsAll();
    /// Works out, over all managers, whether anything is traced and which level the diagnose topics need.
    static void refreshGlobalTraceSettings() noexcept;

    Runtime& m_runtime;
    zemtc::allocator& m_allocator;
    TraceSharedMemory m_sharedMemory;
    SynchronizationClient::SystemMutex m_loadMutex;
    std::atomic<bool> m_optionsFromEnvironment = false;

    // Under the control mutex.
    Tracer* m_globalTracer = nullptr;
    zemtc::set<Tracer*> m_tracers;
    GlobalTraceManager* m_nextManager = nullptr;  ///< Tests make several runtimes.
};

}  // namespace Corvane
