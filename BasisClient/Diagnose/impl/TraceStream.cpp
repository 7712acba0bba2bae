#include "BasisClient/Diagnose/TraceStream.hpp"

#include <cstring>

#include "BasisClient/Diagnose/TraceOutputHandler.hpp"
#include "BasisClient/Timer.hpp"
#include "zemt/exception.hpp"

namespace DiagnoseClient {
namespace {

const char* baseNameOf(const char* file) {
    if (file == nullptr) {
        return "";
    }
    const char* separator = std::strrchr(file, '/');
    if (separator == nullptr) {
        separator = std::strrchr(file, '\\');
    }
    return separator != nullptr ? separator + 1 : file;
}

}  // namespace

void impl::TraceBuffer::attach(char* area, std::size_t size, Callback* callback) noexcept {
    setp(area, area + size - 1);
    m_callback = callback;
}

int impl::TraceBuffer::sync() {
    if (m_callback != nullptr && pptr() != pbase()) {
        *pptr() = '\0';
        m_callback->flushTraceBuffer(pbase());
    }
    setp(pbase(), epptr());
    return 0;
}

int impl::TraceBuffer::overflow(int character) {
    if (pptr() == epptr()) {
        sync();
    }
    if (character == traits_type::eof()) {
        return 0;
    }
    *pptr() = static_cast<char>(character);
    pbump(1);
    return character;
}

TraceStream::TraceStream(const TraceTopic& topic, TraceLevel level, const char* file, int line)
    : zemtc::ostream(static_cast<impl::TraceBuffer*>(this)),
      m_topic(&topic),
      m_level(level),
      m_active(topic.isActive(level) && topic.getKey() != nullptr),
      m_file(file),
      m_line(line) {
    attach(m_area, sizeof m_area, this);
    if (m_active) {
        m_startTime = BasisClient::Timer::s_fMicroTimer();
        m_baseName = baseNameOf(file);
    } else {
        setstate(badbit);
    }
}

TraceStream::~TraceStream() {
    m_closing = true;
    if (m_active) {
        try {
            stream() << zemtc::endl;
        } catch (const zemtc::exception& error) {
            // A trace that cannot be written must not end the code that it watches.
            error.ignore_on_purpose();
        } catch (...) {
            // Nor the crash report, which is written to standard error after this.
        }
    }
}

void TraceStream::flushTraceBuffer(const char* text) {
    if (!m_active || *text == '\0') {
        return;
    }
    if (const auto handler = TraceBaseOutputHandler::getOutputHandler()) {
        if (dynamic_cast<TraceOutputHandler&>(*handler).doOutput(*this, m_level, text)) {
            ++m_outputCount;
        }
    }
}

void TraceStream::flushTrace() {
    if (const auto handler = TraceBaseOutputHandler::getOutputHandler()) {
        handler->flush();
    }
}

}  // namespace DiagnoseClient
