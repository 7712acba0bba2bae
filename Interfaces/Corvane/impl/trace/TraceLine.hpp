// The one way to write a line of the client trace:
//
//     TRACE_LINE(m_tracer, SQL_INFO, "::FETCH NEXT " << cursorName() << " ROWS: " << rows);
//
// While the channel is off this costs one inline test, and the pieces are not evaluated. The source is a `Tracer`, a
// `TraceStreamer` or a `TracerSource`, or an object with `getTracer()`, by reference or by a pointer that may be null.
// Text of several lines asks `traceStream` or `forcedTraceStream` for the stream.
#pragma once

#include <type_traits>

#include "Interfaces/Corvane/impl/trace/Tracer.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "zemt/ostream.hpp"

/// Writes `pieces`, joined by `<<`, and a line end, if `source` traces the channel (a name in `Corvane::Channel`).
#define TRACE_LINE(source, channel, ...) CORVANE_WRITE_TRACE_LINE(traceStream, source, channel, __VA_ARGS__)

/// The same to the tracer's forced stream, with which the SQL trace also shows the lines of distribution.
#define TRACE_FORCED(source, channel, ...) CORVANE_WRITE_TRACE_LINE(forcedTraceStream, source, channel, __VA_ARGS__)

#define CORVANE_WRITE_TRACE_LINE(streamOf, source, channel, ...)                                             \
    do {                                                                                                     \
        if (::zemtc::ostream* const lineStream = ::Corvane::streamOf(source, ::Corvane::Channel::channel)) { \
            [[unlikely]] * lineStream << __VA_ARGS__ << ::zemtc::endl;                                       \
        }                                                                                                    \
    } while (false)

namespace Corvane {

/// A trace category, and the level from which a line shows.
struct TraceChannel {
    InterfacesCommon::Trace::Type type;
    Corvane_TraceLevel level;
};

namespace Channel {
using InterfacesCommon::Trace::Type;

inline constexpr TraceChannel METHOD_DEBUG{Type::Debug, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel METHOD_INFO{Type::Debug, CORVANE_TRACE_INFO};
inline constexpr TraceChannel METHOD_WARNING{Type::Debug, CORVANE_TRACE_WARNING};
inline constexpr TraceChannel METHOD_ERROR{Type::Debug, CORVANE_TRACE_ERROR};
inline constexpr TraceChannel METHOD_FATAL{Type::Debug, CORVANE_TRACE_FATAL};
inline constexpr TraceChannel PACKET_DEBUG{Type::Packet, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel PACKET_INFO{Type::Packet, CORVANE_TRACE_INFO};
inline constexpr TraceChannel PACKET_WARNING{Type::Packet, CORVANE_TRACE_WARNING};
inline constexpr TraceChannel PACKET_ERROR{Type::Packet, CORVANE_TRACE_ERROR};
inline constexpr TraceChannel SQL_DEBUG{Type::SQL, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel SQL_INFO{Type::SQL, CORVANE_TRACE_INFO};
inline constexpr TraceChannel SQL_WARNING{Type::SQL, CORVANE_TRACE_WARNING};
inline constexpr TraceChannel SQL_ERROR{Type::SQL, CORVANE_TRACE_ERROR};
inline constexpr TraceChannel SQL_FATAL{Type::SQL, CORVANE_TRACE_FATAL};
inline constexpr TraceChannel TIMING_DEBUG{Type::Timing, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel API_DEBUG{Type::API, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel DISTRIBUTION_DEBUG{Type::Distribution, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel DISTRIBUTION_INFO{Type::Distribution, CORVANE_TRACE_INFO};
inline constexpr TraceChannel DISTRIBUTION_WARNING{Type::Distribution, CORVANE_TRACE_WARNING};
inline constexpr TraceChannel DISTRIBUTION_ERROR{Type::Distribution, CORVANE_TRACE_ERROR};
inline constexpr TraceChannel DISTRIBUTION_FATAL{Type::Distribution, CORVANE_TRACE_FATAL};
inline constexpr TraceChannel CSE_DEBUG{Type::CSE, CORVANE_TRACE_DEBUG};
inline constexpr TraceChannel CSE_INFO{Type::CSE, CORVANE_TRACE_INFO};
inline constexpr TraceChannel CSE_WARNING{Type::CSE, CORVANE_TRACE_WARNING};
inline constexpr TraceChannel CSE_ERROR{Type::CSE, CORVANE_TRACE_ERROR};
}  // namespace Channel

/// Returns the tracer of a source, or null.
template <class Source>
Tracer* tracerOf(Source&& source) {
    if constexpr (std::is_pointer_v<std::remove_cvref_t<Source>>) {
        return source != nullptr ? tracerOf(*source) : nullptr;
    } else if constexpr (std::is_base_of_v<Tracer, std::remove_cvref_t<Source>>) {
        return &source;
    } else if constexpr (requires { source.getTracer(); }) {
        return tracerOf(source.getTracer());
    } else {
        return source.getCurrentTracer();
    }
}

/// Returns the streamer of a source, or null.
template <class Source>
InterfacesCommon::TraceStreamer* streamerOf(Source&& source) {
    if constexpr (std::is_pointer_v<std::remove_cvref_t<Source>>) {
        return source != nullptr ? streamerOf(*source) : nullptr;
    } else if constexpr (std::is_same_v<std::remove_cvref_t<Source>, InterfacesCommon::TraceStreamer>) {
        return &source;
    } else if constexpr (requires { source.getTraceStreamer(); }) {
        return streamerOf(source.getTraceStreamer());
    } else if constexpr (requires { source.getCurrentTraceStreamer(); }) {
        return source.getCurrentTraceStreamer();
    } else {
        return streamerOf(source.getTracer());
    }
}

/// Returns the calling thread's stream, or null unless the source traces the channel.
template <class Source>
zemtc::ostream* traceStream(Source&& source, TraceChannel channel) {
    InterfacesCommon::TraceStreamer* const streamer = streamerOf(source);
    return streamer != nullptr ? streamer->getStream(channel.type, channel.level) : nullptr;
}

/// Returns the calling thread's stream as `Tracer::getForceStream` does, or null.
template <class Source>
zemtc::ostream* forcedTraceStream(Source&& source, TraceChannel channel) {
    Tracer* const tracer = tracerOf(source);
    if (tracer == nullptr || (tracer->getTraceStreamer().getFlags() == 0 && !tracer->hasExternalTraceWriter()))
        [[likely]] {
        return nullptr;
    }
    return tracer->getForceStream(channel.type, channel.level);
}

}  // namespace Corvane
