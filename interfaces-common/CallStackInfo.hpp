// The method-call trace. A traced method looks like this:
//
//     Corvane_Retcode Connection::commit() {
//         InterfacesCommon::TracedCall call(m_streamer, "Connection::commit", this);
//         ...
//         return call.returns(CORVANE_OK);
//     }
//
// and writes, when the debug category is at its full level:
//
//     >Connection::commit [0x5581c0] (2024-03-05 07:08:09.001234)
//     <=CORVANE_OK Connection::commit (153 us)
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "interfaces-common/TracePrinters.hpp"
#include "interfaces-common/TraceStreamer.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

/// Whether any tracer of the process traces anything: the one test that every traced method makes.
extern constinit std::atomic<bool> g_isAnyTracingEnabled;

/// The `Corvane_TraceLevel` up to which diagnose statements are routed into the client's traces; 0 for none.
extern constinit std::atomic<std::int32_t> g_globalBasisTracingLevel;

}  // namespace Corvane

namespace InterfacesCommon {

/// The streamer of the innermost traced call on this thread, or null: where its diagnose statements belong.
extern constinit thread_local TraceStreamer* CurrentTraceStreamer;

/// The frame of one traced call, private to its thread. Methods get theirs from `TracedCall`.
class CallStackInfo {
public:
    /// A null streamer traces nothing.
    explicit CallStackInfo(TraceStreamer* streamer, Trace::Type type = Trace::Type::Debug) noexcept
        : m_streamer(streamer), m_type(type) {}

    CallStackInfo(const CallStackInfo&) = delete;
    CallStackInfo& operator=(const CallStackInfo&) = delete;

    /// Writes the exit line unless a return line was written, and restores the thread's current streamer.
    ~CallStackInfo();

    /// Whether the frame's category is at its full level.
    bool isTracing() const noexcept {
        return m_streamer != nullptr && m_streamer->isEnabled(m_type, CORVANE_TRACE_DEBUG);
    }

    /// The stream for further lines of this call; may be null. Test `isTracing` first.
    zemtc::ostream* getStream() { return m_streamer->announce(m_type, CORVANE_TRACE_DEBUG); }

    /// Writes the entry line if the frame is tracing. `name` must outlive the frame; `object` may be null.
    void methodEnter(const char* name, const void* object);

    /// Writes the return line if the entry line was written and the frame is still tracing. Pointers are written as
    /// addresses, and enumerations other than the return code as numbers.
    template <class T>
    [[gnu::cold, gnu::noinline]] void methodReturn(const T& value) {
        zemtc::ostream* const stream = getClosingStream();
        if (stream == nullptr) {
            return;
        }
        *stream << "<=";
        if constexpr (std::is_same_v<T, bool>) {
            *stream << (value ? "true" : "false");
        } else if constexpr (std::is_same_v<T, Corvane_Retcode>) {
            ::operator<<(*stream, value);
        } else if constexpr (std::is_enum_v<T>) {
            *stream << static_cast<int>(value);
        } else if constexpr (std::is_pointer_v<T> || std::is_null_pointer_v<T>) {
            *stream << static_cast<const void*>(value);
        } else {
            *stream << value;
        }
        finishLine(*stream << ' ');
        m_returnTraced = true;
    }

    /// As `methodReturn`, with `text` in place of "<=" and the value.
    void methodReturnText(const char* text) {
        if (zemtc::ostream* const stream = getClosingStream()) {
            finishLine(*stream << text << ' ');
            m_returnTraced = true;
        }
    }

    /// Makes the frame's streamer the thread's current one, until `unsetCurrentTraceStreamer` or destruction.
    void setCurrentTraceStreamer() noexcept;
    void unsetCurrentTraceStreamer() noexcept;

private:
    /// The stream for the return or exit line; null when none is due.
    zemtc::ostream* getClosingStream();
    /// Ends a return or exit line with the name and the elapsed time.
    void finishLine(zemtc::ostream& stream);
    std::uint64_t measureElapsed();

    TraceStreamer* m_streamer;
    Trace::Type m_type;
    bool m_entered = false;
    bool m_returnTraced = false;
    bool m_streamerSwitched = false;
    TraceStreamer* m_previousStreamer = nullptr;
    const char* m_methodName = nullptr;
    std::uint64_t m_startTime = 0;
    std::uint64_t m_elapsed = 0;  ///< 0 until it is measured.
    bool m_elapsedInMicroseconds = true;
};

/// Writes the return line of `frame`, which may be null, and returns `value`.
template <class T>
const T& trace_return(const T& value, CallStackInfo* frame) {
    if (frame != nullptr) [[unlikely]] {
        if constexpr (std::is_scalar_v<T>) {
            // With a copy the caller's value can stay in its register.
            frame->methodReturn(T(value));
        } else {
            frame->methodReturn(value);
        }
    }
    return value;
}

/// The same. The type of the value alone decides how it is printed, so the tag for pointers may be left out.
template <class T, class IsPointer = std::is_pointer<T>>
const T& trace_return_1(const T& value, CallStackInfo* frame, IsPointer /*tag*/ = {}) {
    return trace_return(value, frame);
}

/// Traces the method whose scope it lives in. While no tracing is on it builds no frame and reads no clock. With basis
/// tracing on, the streamer is the thread's current one for the scope, whatever its levels.
class TracedCall {
public:
    /// The streamer and the object may be null.
    TracedCall(TraceStreamer* streamer, const char* methodName, const void* object = nullptr) {
        if (Corvane::g_isAnyTracingEnabled.load(std::memory_order_relaxed)) [[unlikely]] {
            open(streamer, methodName, object);
        }
    }

    TracedCall(const TracedCall&) = delete;
    TracedCall& operator=(const TracedCall&) = delete;

    ~TracedCall() {
        if (m_frame != nullptr) [[unlikely]] {
            m_frame->~CallStackInfo();
        }
    }

    /// Null unless the call is traced.
    CallStackInfo* frame() const noexcept { return m_frame; }

    /// The stream for further lines, such as arguments; null unless method calls are traced.
    zemtc::ostream* getStream() const {
        if (m_frame != nullptr && m_frame->isTracing()) [[unlikely]] {
            return m_frame->getStream();
        }
        return nullptr;
    }

    /// Writes the return line and passes `value` on.
    template <class T>
    T returns(T value) const {
        trace_return(value, m_frame);
        return value;
    }

private:
    [[gnu::cold]] void open(TraceStreamer* streamer, const char* methodName, const void* object);

    CallStackInfo* m_frame = nullptr;  ///< Null, or the frame in `m_storage`.
    alignas(CallStackInfo) std::byte m_storage[sizeof(CallStackInfo)];
};

}  // namespace InterfacesCommon
