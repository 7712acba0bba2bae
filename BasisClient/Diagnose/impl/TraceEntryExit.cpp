#include "BasisClient/Diagnose/TraceEntryExit.hpp"

#include "BasisClient/Diagnose/PendingException.hpp"
#include "BasisClient/Timer.hpp"
#include "zemt/exception.hpp"
#include "zemt/import.hpp"

namespace DiagnoseClient {

void TraceEntryExit::traceEntry(const TraceTopic& topic, TraceLevel level, const char* name, const char* file,
                                int line) {
    m_name = name;
    m_stream.emplace(topic, level, file, line) << "Enter " << name << zemtc::endl;
}

void TraceEntryExit::traceExit(const char* file, int line, bool reopen) {
    if (!m_stream) {
        return;
    }
    const std::uint64_t elapsed = BasisClient::Timer::microsecondsSince(m_stream->getStartTime());
    if (reopen) {
        // Everything is copied first: the new stream takes the old one's place.
        const TraceTopic& topic = m_stream->getTopic();
        const TraceLevel level = m_stream->getLevel();
        if (file == nullptr || line == 0) {
            file = m_stream->getFile();
            line = m_stream->getLine();
        }
        m_stream.emplace(topic, level, file, line);
    }
    const bool unwinding = zemtc::uncaught_exception();
    stream() << (unwinding ? "ExcExit " : "Exit ") << m_name << '(' << elapsed << "usec)";
    if (unwinding) {
        stream() << zemtc::endl;
        PendingException::dumpPendingException(stream(), nullptr);
    }
    m_stream.reset();
}

void TraceEntryExit::leave() noexcept {
    try {
        traceExit(nullptr, 0, true);
    } catch (const zemtc::exception& error) {
        // As in the destructor of a stream: a line that cannot be written is dropped.
        error.ignore_on_purpose();
    }
}

}  // namespace DiagnoseClient
