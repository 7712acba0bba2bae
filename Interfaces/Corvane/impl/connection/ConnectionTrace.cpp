// The connection's own tracer: its life, what it is told about the connection, and where the application sends it.
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TraceFlags;

constexpr std::size_t DEFAULT_OUTPUT_BUFFER_SIZE = 65536;

}  // namespace

void Connection::allocateConnTracer() noexcept {
    Tracer* const parent = getRuntime().getTracer();
    if (m_connTracer || parent == nullptr) {
        return;
    }
    try {
        const TraceIdentity identity{.clientConnectionId = static_cast<std::int64_t>(m_connectionNumber)};
        m_connTracer = zemtc::make_shared<Tracer>(getAllocator(), getAllocator(), *parent, identity);
    } catch (const zemtc::bad_alloc&) {
        return;  // the environment's tracer goes on serving
    }
    setTracer(m_connTracer.get());
    setTracerOfItems(m_connTracer.get());
}

void Connection::clearConnTracer() noexcept {
    if (m_connTracer) {
        m_connTracer->endConnectionTrace();
        setTracer(m_environment->getTracer());
        setTracerOfItems(m_environment->getTracer());
    }
}

void Connection::describeToTracer(void (Tracer::*refresh)(const TraceIdentity&)) noexcept {
    if (!m_connTracer) {
        return;
    }
    try {
        zemtc::string applicationUser(getAllocator());
        if (const EncodedString* const user = m_clientInfo.findValue("APPLICATIONUSER", true);
            user != nullptr && !user->isEmpty()) {
            applicationUser = m_clientInfo.getCESU8Property("APPLICATIONUSER");
        }
        zemtc::string sqlUser(getAllocator());
        (m_sqlUser.isEmpty() ? m_logon.userName : m_sqlUser).convert(sqlUser, Encoding::UTF8);

        ((*m_connTracer).*refresh)({
            .clientConnectionId = static_cast<std::int64_t>(m_connectionNumber),
            .serverConnectionId = m_server.anchor.serverConnectionID,
            .applicationUser = applicationUser.view(),
            .sqlUser = sqlUser.view(),
            .statementHash = m_currentStatementHash.view(),
        });
    } catch (const zemtc::exception&) {
        TRACE_LINE(this, METHOD_ERROR, "THE TRACE FILTERS COULD NOT BE REFRESHED");  // tracing never fails a call
    }
}

void Connection::refreshTraceFilter() {
    describeToTracer(&Tracer::refreshConnTracingStatus);
}

void Connection::setCurrentStatementHash(const char* hash) {
    if (const std::string_view text = hash != nullptr ? hash : ""; text != m_currentStatementHash.view()) {
        m_currentStatementHash.assign(text.data(), text.size());
        refreshTraceFilter();
    }
}

Corvane_Retcode Connection::startConnectionTracing(const ConnectProperties& properties) {
    if (getTracer() == nullptr || !getTracer()->isFollowingGlobalTracer()) {
        return CORVANE_OK;
    }
    const char* const options = properties.get("traceOptions", nullptr);
    const char* const file = properties.get("traceFile", nullptr);
    if (options == nullptr) {
        refreshTraceFilter();
        return CORVANE_OK;
    }
    if (file == nullptr) {
        return CORVANE_OK;
    }
    if (!filenameIsStdout(file) && !filenameIsStderr(file)) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::ConnectionTraceFileNotSupported, file);
        return CORVANE_NOT_OK;
    }
    TRACE_LINE(this, SQL_INFO, "Tracing for new connection is being written to " << file);
    if (m_connTracer) {
        m_connTracer->setFileNameTemplate(file);
        m_connTracer->setTraceOptions(options, false);
        TRACE_LINE(this, SQL_INFO, "Tracing connection " << m_connectionNumber << '.');
    }
    return CORVANE_OK;
}

Corvane_Retcode Connection::setTraceCallback(TraceCallback callback, const char* options, void* context) {
    const TraceFlags flags(options, false);
    if (flags.getFlagWord() == 0 || callback == nullptr) {
        if (m_connTracer) {
            m_connTracer->setTraceCallback(nullptr, nullptr);
        }
        return CORVANE_OK;
    }
    if (!m_connTracer || m_connTracer->isFollowingGlobalTracer()) {
        TRACE_LINE(this, SQL_INFO, "Using trace callback for connection " << m_connectionNumber << '.');
    }
    if (m_connTracer) {
        m_connTracer->setTraceCallback(callback, context);
        m_connTracer->setTraceOptions(flags);
        TRACE_LINE(this, SQL_INFO, "Tracing connection " << m_connectionNumber << '.');
    }
    return CORVANE_OK;
}

void Connection::removeApplicationCallbacks() noexcept {
    m_passportHandler.setEventObserver(nullptr, nullptr);
    m_passportHandler.setExitObserver(nullptr, nullptr);
    m_passportHandler.setCorvaneConnection(nullptr);
    try {
        if (m_connTracer) {
            m_connTracer->forgetOwnDestinations();
        }
    } catch (const zemtc::bad_alloc&) {
        clearConnTracer();
    }
}

Corvane_Retcode Connection::enableTraceBuffering(const char* options) {
    const TraceFlags flags(options, false);
    if (flags.getFlagWord() == 0 || flags.getOutBufferSize() == 0) {
        if (m_connTracer) {
            m_connTracer->setOutputBufferSize(0);
        }
        return CORVANE_OK;
    }
    if (!m_connTracer || m_connTracer->isFollowingGlobalTracer()) {
        TRACE_LINE(this, SQL_INFO, "Starting trace output buffering for connection " << m_connectionNumber << '.');
    }
    if (m_connTracer) {
        const std::size_t size = flags.getOutBufferSize() < 0 ? DEFAULT_OUTPUT_BUFFER_SIZE
                                                              : static_cast<std::size_t>(flags.getOutBufferSize());
        m_connTracer->setOutputBufferSize(size);
        m_connTracer->setTraceOptions(flags);
        TRACE_LINE(this, SQL_INFO,
                   "Tracing connection " << m_connectionNumber << " to output buffer, size: " << size << '.');
    }
    return CORVANE_OK;
}

}  // namespace Corvane
