#pragma once

#include "zemt/allocator.hpp"

namespace Corvane {

class Runtime;
class Tracer;

/// Knows the runtime's tracer. It reads no trace options from anywhere, so that tracer stays switched off.
class GlobalTraceManager {
public:
    GlobalTraceManager(Runtime* runtime, zemtc::allocator& allocator) noexcept
        : m_allocator(allocator), m_runtime(runtime) {}
    GlobalTraceManager(const GlobalTraceManager&) = delete;
    GlobalTraceManager& operator=(const GlobalTraceManager&) = delete;
    virtual ~GlobalTraceManager() = default;

    void init(Tracer* globalTracer) noexcept { m_globalTracer = globalTracer; }

    zemtc::allocator& getAllocator() const noexcept { return m_allocator; }
    Runtime* getRuntime() const noexcept { return m_runtime; }
    /// Null before `init`.
    Tracer* getGlobalTracer() const noexcept { return m_globalTracer; }

private:
    zemtc::allocator& m_allocator;
    Runtime* m_runtime;
    Tracer* m_globalTracer = nullptr;
};

}  // namespace Corvane
