#include "Interfaces/Corvane/impl/Tracer.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"

namespace Corvane {

using InterfacesCommon::Trace::Type;

zemtc::ostream* Tracer::getForceStream(Type type, Corvane_TraceLevel level) {
    const bool traced = m_traceStreamer.isEnabled(type, level) ||
                        (type == Type::Distribution && m_traceStreamer.isEnabled(Type::SQL, level));
    return traced ? m_traceStreamer.announce(type, level) : nullptr;
}

void Tracer::setTraceOptions(const InterfacesCommon::TraceFlags& options) {
    m_traceFlags = options;
    const SynchronizationClient::LockedScope scope(m_traceStreamer.getFlagsLock());
    m_traceStreamer.setFlags(options.getFlagWord());
}

bool Tracer::incrementErrorCounter(std::int32_t errorCode) noexcept {
    return m_traceFlags.isStopOnError() && errorCode == m_traceFlags.getStopOnErrorCode() &&
           ++m_errorCounter >= m_traceFlags.getStopOnErrorCount();
}

void Tracer::stopTraceWriting() {
    setTraceOptions(InterfacesCommon::TraceFlags());
}

}  // namespace Corvane
