#pragma once

#include "interfaces-common/TraceStreamer.hpp"

namespace Corvane {

class Tracer;

/// Tells the objects below a connection where their trace lines go. They ask for each line, since a connection may
/// change its tracer while they live.
class TracerSource {
public:
    virtual ~TracerSource() = default;

    /// The tracer behind the streamer, for a line that must reach its file at once. May be null.
    virtual Tracer* getCurrentTracer() const { return nullptr; }

    /// May be null.
    virtual InterfacesCommon::TraceStreamer* getCurrentTraceStreamer() const = 0;
};

/// Null also when `source` is.
inline InterfacesCommon::TraceStreamer* traceStreamerOf(const TracerSource* source) {
    return source != nullptr ? source->getCurrentTraceStreamer() : nullptr;
}

/// The calling thread's stream; null unless there is a source that traces the category at `level`.
inline zemtc::ostream* traceStreamOf(const TracerSource* source, InterfacesCommon::Trace::Type type,
                                     Corvane_TraceLevel level) {
    InterfacesCommon::TraceStreamer* const streamer = traceStreamerOf(source);
    return streamer != nullptr ? streamer->getStream(type, level) : nullptr;
}

}  // namespace Corvane
