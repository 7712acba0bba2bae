#include "interfaces-common/CallStackInfo.hpp"

#include <new>

#include "BasisClient/Timer.hpp"

constinit std::atomic<bool> Corvane::g_isAnyTracingEnabled = false;
constinit std::atomic<std::int32_t> Corvane::g_globalBasisTracingLevel = 0;

namespace InterfacesCommon {
namespace {

/// Longer times are shown in milliseconds.
constexpr std::uint64_t MAX_SHOWN_MICROSECONDS = 10000;

}  // namespace

constinit thread_local TraceStreamer* CurrentTraceStreamer = nullptr;

CallStackInfo::~CallStackInfo() {
    if (zemtc::ostream* const stream = m_returnTraced ? nullptr : getClosingStream()) {
        finishLine(*stream << '<');
    }
    if (m_streamerSwitched) {
        unsetCurrentTraceStreamer();
    }
}

void CallStackInfo::methodEnter(const char* name, const void* object) {
    zemtc::ostream* const stream = isTracing() ? m_streamer->getStream() : nullptr;
    if (stream == nullptr) {
        return;
    }
    m_methodName = name;
    m_startTime = BasisClient::Timer::s_fMicroTimer();
    if (TraceStreamWriter* const writer = m_streamer->getWriter()) {
        writer->setCurrentTypeAndLevel(m_type, CORVANE_TRACE_DEBUG);
    }
    *stream << '>' << name;
    if (object != nullptr) {
        *stream << ' ' << tracepointer(object);
    }
    if (!m_streamer->writerAddsTimestamps()) {
        *stream << " (" << currenttime << ')';
    }
    *stream << zemtc::endl;
    m_entered = true;
}

void CallStackInfo::setCurrentTraceStreamer() noexcept {
    m_previousStreamer = CurrentTraceStreamer;
    if (m_previousStreamer != m_streamer) {
        CurrentTraceStreamer = m_streamer;
        m_streamerSwitched = true;
    }
}

void CallStackInfo::unsetCurrentTraceStreamer() noexcept {
    m_streamerSwitched = false;
    CurrentTraceStreamer = m_previousStreamer;
}

zemtc::ostream* CallStackInfo::getClosingStream() {
    return m_entered && isTracing() ? getStream() : nullptr;
}

void CallStackInfo::finishLine(zemtc::ostream& stream) {
    const std::uint64_t elapsed = measureElapsed();
    // A time of 0 counts as not measured, so for such a call the unit comes from a second look at the clock.
    measureElapsed();
    stream << m_methodName << " (" << elapsed << (m_elapsedInMicroseconds ? " us)" : " ms)") << zemtc::endl;
}

std::uint64_t CallStackInfo::measureElapsed() {
    if (m_elapsed == 0) {
        m_elapsed = BasisClient::Timer::microsecondsSince(m_startTime);
        if (m_elapsed > MAX_SHOWN_MICROSECONDS) {
            m_elapsed /= 1000;
            m_elapsedInMicroseconds = false;
        }
    }
    return m_elapsed;
}

void TracedCall::open(TraceStreamer* streamer, const char* methodName, const void* object) {
    if (streamer == nullptr) {
        return;
    }
    const bool basisTracing = Corvane::g_globalBasisTracingLevel.load(std::memory_order_relaxed) != 0;
    if (basisTracing || streamer->isEnabled(Trace::Type::Debug, CORVANE_TRACE_DEBUG)) {
        m_frame = new (m_storage) CallStackInfo(streamer);
        m_frame->methodEnter(methodName, object);
        if (basisTracing) {
            m_frame->setCurrentTraceStreamer();
        }
    }
}

}  // namespace InterfacesCommon
