// The switchboard of the client trace: it holds the trace options and hands out the streams to write to.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "interfaces-common/TraceFlags.hpp"
#include "interfaces-common/TraceStreamWriter.hpp"
#include "interfaces-common/TraceStreamer.hpp"

namespace Corvane {

/// This tracer has no output: its text goes nowhere unless a derived class overrides `write`. Any thread may ask for
/// streams; options and the error counter belong to one thread at a time.
class Tracer : public InterfacesCommon::TraceStreamWriter {
public:
    /// What a connection is traced for, when not all are.
    enum class FilterType : std::int32_t {
        Any = 0,
        ApplicationUser = 1,
        SqlUser = 2,
        ConnectionId = 3,
        StatementHash = 4
    };

    /// Traces nothing.
    explicit Tracer(zemtc::allocator& allocator) : m_traceStreamer(this, allocator) {}

    void write(const char* /*text*/, std::size_t /*length*/) override {}
    void setCurrentTypeAndLevel(InterfacesCommon::Trace::Type /*type*/, Corvane_TraceLevel /*level*/) override {}
    /// Makes the output write what it has buffered.
    virtual void flushTrace() {}
    /// Makes it write that and close.
    virtual void closeTraceWriter() {}

    /// The application's own function for trace text; null removes it.
    using ExternalTraceWriter = void (*)(const char* text, std::size_t length);
    void setExternalTraceWriter(ExternalTraceWriter writer) noexcept { m_externalTraceWriter = writer; }
    bool hasExternalTraceWriter() const noexcept { return m_externalTraceWriter != nullptr; }
    /// Does nothing without such a function.
    void callExternalTraceWriter(const char* text, std::size_t length) const {
        if (const ExternalTraceWriter writer = m_externalTraceWriter) {
            writer(text, length);
        }
    }

    InterfacesCommon::TraceStreamer& getTraceStreamer() noexcept { return m_traceStreamer; }

    /// The calling thread's stream when the category is traced at `level`, else null. The SQL trace also shows the
    /// lines of distribution.
    zemtc::ostream* getForceStream(InterfacesCommon::Trace::Type type, Corvane_TraceLevel level);

    void setTraceOptions(const InterfacesCommon::TraceFlags& options);

    /// Called when something has changed that a filter of this type looks at. It means nothing to a tracer that belongs
    /// to no connection, as this one.
    virtual void refreshConnTracingStatusFromFilters(FilterType /*changed*/) {}

    /// Whether the trace is held back until one of certain errors occurs.
    bool isTraceOnlyOnError() const noexcept { return m_traceFlags.isTraceOnError(); }

    /// Counts an error if it is the one at which the trace is to stop. True when it has occurred often enough.
    bool incrementErrorCounter(std::int32_t errorCode) noexcept;
    /// Switches every category off.
    void stopTraceWriting();

private:
    InterfacesCommon::TraceStreamer m_traceStreamer;
    InterfacesCommon::TraceFlags m_traceFlags;
    std::int32_t m_errorCounter = 0;  ///< Never reset.
    std::atomic<ExternalTraceWriter> m_externalTraceWriter = nullptr;
};

}  // namespace Corvane
