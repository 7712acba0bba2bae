#include "Interfaces/Corvane/impl/connection/ConnectionTracer.hpp"

#include <atomic>

#include "Interfaces/Corvane/impl/connection/LogonData.hpp"
#include "Interfaces/Corvane/impl/connection/ServerIdentity.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/settings/ClientInfo.hpp"
#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TraceFlags;
using Encoding = Corvane_StringEncodingType::Encoding;

constexpr std::size_t DEFAULT_OUTPUT_BUFFER_SIZE = 65536;

constinit std::atomic<std::uint64_t> g_connectionCounter = 0;

}  // namespace

std::uint64_t ConnectionTracer::nextConnectionNumber() noexcept {
    return ++g_connectionCounter;
}

ConnectionTracer::ConnectionTracer(ConnectionItem& connection, std::uint64_t connectionNumber, const LogonData& logon,
                                   const ServerIdentity& server, const ClientInfo& clientInfo) noexcept
    : m_connection(connection),
      m_connectionNumber(connectionNumber),
      m_logon(logon),
      m_server(server),
      m_clientInfo(clientInfo),
      m_currentStatementHash(connection.getAllocator()),
      m_sqlUser(Encoding::UTF8, connection.getAllocator()) {}

Tracer* ConnectionTracer::allocateConnTracer(Tracer* parent) noexcept {
    if (m_tracer || parent == nullptr) {
        return m_connection.getTracer();
    }
    zemtc::allocator& allocator = m_connection.getAllocator();
    try {
        const TraceIdentity identity{.clientConnectionId = static_cast<std::int64_t>(m_connectionNumber)};
        m_tracer = zemtc::make_shared<Tracer>(allocator, allocator, *parent, identity);
        return m_tracer.get();
    } catch (const zemtc::bad_alloc&) {
        return m_connection.getTracer();
    }
}

void ConnectionTracer::clearConnTracer() noexcept {
    if (m_tracer) {
        m_tracer->endConnectionTrace();
    }
}

// ---- What about

void ConnectionTracer::describe(void (Tracer::*refresh)(const TraceIdentity&)) noexcept {
    if (!m_tracer) {
        return;
    }
    try {
        zemtc::string applicationUser(m_connection.getAllocator());
        if (const EncodedString* const user = m_clientInfo.findValue("APPLICATIONUSER", true);
            user != nullptr && !user->isEmpty()) {
            applicationUser = m_clientInfo.getCESU8Property("APPLICATIONUSER");
        }
        zemtc::string sqlUser(m_connection.getAllocator());
        (m_sqlUser.isEmpty() ? m_logon.userName : m_sqlUser).convert(sqlUser, Encoding::UTF8);

        ((*m_tracer).*refresh)({
            .clientConnectionId = static_cast<std::int64_t>(m_connectionNumber),
            .serverConnectionId = m_server.anchor.serverConnectionID,
            .applicationUser = applicationUser.view(),
            .sqlUser = sqlUser.view(),
            .statementHash = m_currentStatementHash.view(),
        });
    } catch (const zemtc::exception&) {
        TRACE_LINE(m_connection, METHOD_ERROR,
                   "THE TRACE FILTERS COULD NOT BE REFRESHED");  // tracing never fails a call
    }
}

void ConnectionTracer::refreshTraceFilter() noexcept {
    describe(&Tracer::refreshConnTracingStatus);
}

void ConnectionTracer::refreshTraceFilename() noexcept {
    describe(&Tracer::refreshTraceFilename);
}

void ConnectionTracer::setCurrentStatementHash(const char* hash) {
    if (const std::string_view text = hash != nullptr ? hash : ""; text != m_currentStatementHash.view()) {
        m_currentStatementHash.assign(text.data(), text.size());
        refreshTraceFilter();
    }
}

// ---- Where to

Corvane_Retcode ConnectionTracer::startConnectionTracing(const ConnectProperties& properties) {
    const Tracer* const current = m_connection.getTracer();
    if (current == nullptr || !current->isFollowingGlobalTracer()) {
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
        m_connection.error().setRuntimeError(m_connection, ErrorCode::ConnectionTraceFileNotSupported, file);
        return CORVANE_NOT_OK;
    }
    TRACE_LINE(m_connection, SQL_INFO, "Tracing for new connection is being written to " << file);
    if (m_tracer) {
        m_tracer->setFileNameTemplate(file);
        m_tracer->setTraceOptions(options, false);
        TRACE_LINE(m_connection, SQL_INFO, "Tracing connection " << m_connectionNumber << '.');
    }
    return CORVANE_OK;
}

Corvane_Retcode ConnectionTracer::setTraceCallback(TraceCallback callback, const char* options, void* context) {
    const TraceFlags flags(options, false);
    if (flags.getFlagWord() == 0 || callback == nullptr) {
        if (m_tracer) {
            m_tracer->setTraceCallback(nullptr, nullptr);
        }
        return CORVANE_OK;
    }
    if (!m_tracer || m_tracer->isFollowingGlobalTracer()) {
        TRACE_LINE(m_connection, SQL_INFO, "Using trace callback for connection " << m_connectionNumber << '.');
    }
    if (m_tracer) {
        m_tracer->setTraceCallback(callback, context);
        m_tracer->setTraceOptions(flags);
        TRACE_LINE(m_connection, SQL_INFO, "Tracing connection " << m_connectionNumber << '.');
    }
    return CORVANE_OK;
}

Corvane_Retcode ConnectionTracer::enableTraceBuffering(const char* options) {
    const TraceFlags flags(options, false);
    if (flags.getFlagWord() == 0 || flags.getOutBufferSize() == 0) {
        if (m_tracer) {
            m_tracer->setOutputBufferSize(0);
        }
        return CORVANE_OK;
    }
    if (!m_tracer || m_tracer->isFollowingGlobalTracer()) {
        TRACE_LINE(m_connection, SQL_INFO,
                   "Starting trace output buffering for connection " << m_connectionNumber << '.');
    }
    if (m_tracer) {
        const std::size_t size = flags.getOutBufferSize() < 0 ? DEFAULT_OUTPUT_BUFFER_SIZE
                                                              : static_cast<std::size_t>(flags.getOutBufferSize());
        m_tracer->setOutputBufferSize(size);
        m_tracer->setTraceOptions(flags);
        TRACE_LINE(m_connection, SQL_INFO,
                   "Tracing connection " << m_connectionNumber << " to output buffer, size: " << size << '.');
    }
    return CORVANE_OK;
}

void ConnectionTracer::forgetOwnDestinations() {
    if (m_tracer) {
        m_tracer->forgetOwnDestinations();
    }
}

}  // namespace Corvane
