#pragma once

#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/trace/Tracer.hpp"

namespace Corvane {

/// What every object of the client needs at hand, copied from the object that makes it. Owns none of the three.
class RuntimeItem {
public:
    /// With the runtime's own allocator and tracer.
    explicit RuntimeItem(Runtime& runtime) : RuntimeItem(runtime, runtime.global_allocator(), runtime.getTracer()) {}
    RuntimeItem(Runtime& runtime, zemtc::allocator& allocator, Tracer* tracer) noexcept
        : m_runtime(&runtime), m_allocator(&allocator), m_tracer(tracer) {}

    Runtime& getRuntime() const noexcept { return *m_runtime; }
    zemtc::allocator& getAllocator() const noexcept { return *m_allocator; }

    /// Both are null when nothing is traced.
    Tracer* getTracer() const noexcept { return m_tracer; }
    InterfacesCommon::TraceStreamer* getTraceStreamer() const noexcept {
        return m_tracer != nullptr ? &m_tracer->getTraceStreamer() : nullptr;
    }
    void setTracer(Tracer* tracer) noexcept { m_tracer = tracer; }

private:
    Runtime* m_runtime;
    zemtc::allocator* m_allocator;
    Tracer* m_tracer;
};

}  // namespace Corvane
