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

}  // namespace Corvane
