#pragma once

#include <optional>

#include "BasisClient/Diagnose/TraceStream.hpp"

namespace DiagnoseClient {

/// The "Enter" and "Exit" lines of one function on a diagnose topic, with the time between them:
///
///     TraceEntryExit call(TRACE_EXAMPLE, TraceLevel::Interface, __PRETTY_FUNCTION__, __FILE__, __LINE__);
///     if (call.isEntered()) {
///         call.stream() << "Arg size = " << size << zemtc::endl;
///     }
class TraceEntryExit {
public:
    /// Not entered.
    TraceEntryExit() noexcept {}  // NOLINT(modernize-use-equals-default): that would zero the room for the stream

    /// Entered if the topic has a key and is at level Interface or above.
    TraceEntryExit(const TraceTopic& topic, TraceLevel level, const char* name, const char* file, int line) {
        if (topic.isActive(TraceLevel::Interface) && topic.getKey() != nullptr) [[unlikely]] {
            traceEntry(topic, level, name, file, line);
        }
    }

    TraceEntryExit(const TraceEntryExit&) = delete;
    TraceEntryExit& operator=(const TraceEntryExit&) = delete;

    virtual ~TraceEntryExit() {
        if (isEntered()) [[unlikely]] {
            leave();
        }
    }

    bool isEntered() const noexcept { return m_stream.has_value(); }

    /// The stream for further lines, such as arguments. Only while entered.
    TraceStream& stream() noexcept { return *m_stream; }  // NOLINT(bugprone-unchecked-optional-access)

    /// Writes the entry line. `name` must outlive this object.
    void traceEntry(const TraceTopic& topic, TraceLevel level, const char* name, const char* file, int line);

    /// Writes the exit line, and the exception that is leaving the function if there is one; does nothing unless
    /// entered. With `reopen` the line is a statement of its own at `file` and `line`, or at the entry's position when
    /// the file is null or the line 0.
    void traceExit(const char* file, int line, bool reopen);

private:
    void leave() noexcept;

    std::optional<TraceStream> m_stream;
    const char* m_name = nullptr;
};

}  // namespace DiagnoseClient
