#include "Interfaces/Corvane/impl/api/Frame.hpp"

#include <exception>

#include "BasisClient/Timer.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"

namespace Corvane::api {

void ConnectionScope::refreshTraceOptions() noexcept {
    try {
        m_connection.getEnvironment().refreshTraceOptions(/*force=*/false);
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();  // tracing never fails a call
    }
}

void ConnectionScope::startTiming(const char* className, const char* method) noexcept {
    m_timing = {className, method, BasisClient::Timer::s_fMicroTimer()};
    m_connection.resetCallTimes();
    m_connection.settings().timing = true;
}

void ConnectionScope::traceTimes() noexcept {
    m_connection.settings().timing = false;
    const auto elapsed = static_cast<std::int64_t>(BasisClient::Timer::microsecondsSince(m_timing->start));
    const auto waited = static_cast<std::int64_t>(m_connection.getCallServerTime());
    if (zemtc::ostream* const stream = traceStream(m_connection, {Channel::Type::Timing, CORVANE_TRACE_FATAL})) {
        *stream << "API: " << m_timing->className << "::" << m_timing->method << zemtc::endl
                << " API TOTAL ELAPSED TIME: " << elapsed << " USEC" << zemtc::endl
                << "  CLIENT TIME: " << elapsed - waited << " USEC" << zemtc::endl
                << "  SEND/RECEIVE TIME: " << waited << " USEC" << zemtc::endl
                << "    SERVER PROCESSING TIME: " << static_cast<std::int64_t>(m_connection.getCallProcessingTime())
                << " USEC" << zemtc::endl;
    }
}

void recordCurrentException(ConnectionItem& item) noexcept {
    try {
        guarded(item, item.error(), []() -> Corvane_Retcode { throw; });
    } catch (const std::exception& exception) {
        item.error().setRuntimeError(item, ErrorCode::UnhandledException, "", 0, 0, exception.what());
    } catch (...) {
        item.error().setRuntimeError(item, ErrorCode::UnhandledException, "", 0, 0, "unknown exception");
    }
}

}  // namespace Corvane::api
