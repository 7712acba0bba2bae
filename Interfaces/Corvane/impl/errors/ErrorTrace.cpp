// The share of `Error` that writes to the client trace.
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/Text/TraceEncodedString.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/errors/Error.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {

namespace {

using InterfacesCommon::TracedCall;
using InterfacesCommon::Trace::Type;

/// The category of lines that are written whatever is switched on.
constexpr Type NO_CATEGORY{0};

void traceArgument(const TracedCall& call, const char* name, std::int64_t value) {
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << name << "=" << value << zemtc::endl;
    }
}

const char* headerOf(std::int32_t severity) noexcept {
    switch (severity) {
    case ErrorDetails::Fatal: return "SQL ERROR (CONNECTION RELEASING)  :";
    case ErrorDetails::Warning: return "SQL WARNING  :";
    default: return "SQL ERROR  :";
    }
}

bool traceAtErrorLevel(const Error& error, Tracer& tracer, Type type) {
    zemtc::ostream* const stream = tracer.getTraceStreamer().getStream(type, CORVANE_TRACE_ERROR);
    if (stream != nullptr) {
        error.sqltrace(*stream);
    }
    return stream != nullptr;
}

}  // namespace

Tracer* Error::tracerOf(ConnectionItem& item) noexcept {
    return item.getTracer();
}

void Error::recordRuntimeError(Tracer* tracer, ErrorCode code, MessageArguments arguments) {
    const TracedCall call(streamerOf(tracer), "Error::setRuntimeError");
    traceArgument(call, "error", static_cast<std::int32_t>(code));
    traceErrorAndEvaluateTraceStopping(tracer, setRuntimeError(code, arguments, -1, -1));
}

void Error::recordFieldError(ConnectionItem& item, std::int32_t fieldIndex, const std::int64_t* rowIndex,
                             ErrorCode code, MessageArguments arguments) {
    Tracer* const tracer = tracerOf(item);
    const TracedCall call(streamerOf(tracer), "Error::setRuntimeFieldError");
    traceArgument(call, "fieldIndex", fieldIndex);
    if (rowIndex != nullptr) {
        traceArgument(call, "rowIndex", *rowIndex);
    }
    traceArgument(call, "error", static_cast<std::int32_t>(code));
    const std::int32_t sqlCode = setRuntimeError(code, arguments, fieldIndex, rowIndex != nullptr ? *rowIndex : -1);
    traceErrorAndEvaluateTraceStopping(tracer, sqlCode);
}

void Error::sqltrace(zemtc::ostream& stream) const {
    const SynchronizationClient::LockedScope scope(m_lock);
    if (m_recordCount == 0) {
        return;
    }
    stream << " Number of diagnostic records: " << m_recordCount << "; Current 0-based position: " << currentPosition()
           << zemtc::endl;
    for (std::size_t index = 0; index < m_recordCount; ++index) {
        sqltrace(stream, index);
    }
}

void Error::sqltrace(zemtc::ostream& stream, std::size_t index) const {
    const Reading record = read(index);
    stream << headerOf(record.severity) << " (at position " << (index == CURRENT ? currentPosition() : index) << ")"
           << zemtc::endl;
    stream << "  SQLCODE  : " << record.errorCode << zemtc::endl;
    stream << "  SQLSTATE : " << record.sqlState << zemtc::endl;
    stream << "  MESSAGE  : " << traceencodedstring{Encoding::UTF8, record.errorText} << zemtc::endl;
}

bool Error::traceSQLError(Tracer* tracer) const {
    return tracer != nullptr && traceAtErrorLevel(*this, *tracer, Type::SQL);
}

void Error::traceErrorAndEvaluateTraceStopping(Tracer* tracer, std::int32_t code) const {
    if (tracer == nullptr) {
        return;
    }
    const TracedCall call(streamerOf(tracer), "Error::traceErrorAndEvaluateTraceStopping");
    if (!traceSQLError(tracer)) {
        traceAtErrorLevel(*this, *tracer, Type::Debug);
    }
    if (code != 0 && tracer->incrementErrorCounter(code)) {
        tracer->stopTraceWriting();
    }
    markForTraceOnlyOnError(tracer, code);
}

void Error::traceErrorAndEvaluateTraceStopping(Tracer* tracer) const {
    if (tracer != nullptr) {
        traceErrorAndEvaluateTraceStopping(tracer, m_recordCount != 0 ? getErrorCode(m_recordCount - 1) : 0);
    }
}

void Error::markForTraceOnlyOnError(Tracer* tracer, std::int32_t code) noexcept {
    if (tracer != nullptr) {
        tracer->markError(code);
    }
}

void Error::assertRcMatchesError(const Corvane_Retcode& rc, Tracer* tracer, const char* functionName,
                                 ConnectionItem& /*item*/) const {
    if (tracer == nullptr) {
        return;
    }
    const char* complaint = nullptr;
    if (rc == CORVANE_OK && m_recordCount != 0) {
        complaint = " returning CORVANE_OK but error object contains:";
    } else if (rc == CORVANE_SUCCESS_WITH_INFO && getSeverity() != ErrorDetails::Warning) {
        complaint = " returning CORVANE_SUCCESS_WITH_INFO but no warning in error object.  Error object contains: ";
    } else if (rc == CORVANE_NOT_OK && !*this) {
        complaint = " returning CORVANE_NOT_OK but no error in error object";
    } else {
        return;
    }
    if (zemtc::ostream* const stream = tracer->getTraceStreamer().announce(NO_CATEGORY, CORVANE_TRACE_FATAL)) {
        *stream << "INTERNAL ERROR: " << functionName << complaint << zemtc::endl;
        if (rc != CORVANE_NOT_OK) {
            sqltrace(*stream);
            *stream << zemtc::endl;
        }
    }
    tracer->flushTrace();
}

}  // namespace Corvane
