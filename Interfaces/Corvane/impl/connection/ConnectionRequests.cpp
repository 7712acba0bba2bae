// Packet buffers, the beginning of a request, and the entries to an `Exchange`.
#include "Interfaces/Corvane/impl/connection/Cancellation.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/Exchange.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;

template <std::size_t... Bits>
void warnOfReconnect(Connection& connection, Warns& warnings, const ExecutionFlags& flags,
                     std::index_sequence<Bits...> /*bits*/) {
    warnings.setRuntimeError(connection, ErrorCode::ReconnectedInExecutionWarning, flags.nameIfSet(Bits)...);
}

}  // namespace

// ---- Buffers

std::uint32_t Connection::getStandardPacketSize() const noexcept {
    return static_cast<std::uint32_t>(
        m_physicalConnections.empty() ? PacketSize::STANDARD : m_physicalConnections.begin()->second->getPacketSize());
}

std::uint32_t Connection::getPacketSizeLimit() const noexcept {
    return static_cast<std::uint32_t>(m_physicalConnections.empty()
                                          ? PacketSize::LARGEST
                                          : m_physicalConnections.begin()->second->getPacketSizeLimit());
}

Corvane_Retcode Connection::getRequestPacket(RequestPacket& request, Diagnostics& diagnostics, std::uint32_t size) {
    request.destroy();
    if (size != 0 && size > getPacketSizeLimit()) {
        diagnostics.errors.setRuntimeError(*this, ErrorCode::RequestTooLarge);
        return CORVANE_NOT_OK;
    }
    const std::uint32_t standardSize = getStandardPacketSize();
    size = size != 0 ? size : standardSize;
    return guarded(*this, diagnostics.errors, [&] {
        if (size == standardSize && m_settings.packetCaching) {
            request.adopt(m_packetPool.take(size), size, this);
        } else {
            request.allocate(size);
        }
        return CORVANE_OK;
    });
}

void Connection::releasePacket(Communication::Protocol::RawPacket* buffer, std::uint32_t size) {
    if (size != getStandardPacketSize() || !m_settings.packetCaching) {
        getAllocator().deallocate(buffer);
        return;
    }
    if (const std::uint32_t freedSize = m_packetPool.keep(buffer, size); freedSize != 0) {
        TRACE_LINE(this, METHOD_INFO, "Released cached packet of size " << freedSize);
    }
    TRACE_LINE(this, METHOD_INFO, "Caching packet of size " << size);
}

// ---- The session of a request

Connection::SessionPtr Connection::getPhysicalConnectionFromConnectionID(std::int32_t& id, bool& reconnected) {
    reconnected = false;
    if (id != PRIMARY_SESSION) [[likely]] {
        return m_physicalConnections.getConnection(id);
    }
    id = getPrimaryConnection();
    if (SessionPtr primary = m_physicalConnections.getConnection(id); primary || !canReconnect()) {
        return primary;
    }
    trySetSilentReconnect();
    reconnected = succeeded(reconnect(id));
    return reconnected ? m_physicalConnections.getConnection(id) : SessionPtr();
}

Connection::SessionPtr Connection::findSessionToExecute(std::int32_t& id, const ExecutionFlags& flags,
                                                        Diagnostics& diagnostics) {
    bool reconnected = false;
    SessionPtr session = getPhysicalConnectionFromConnectionID(id, reconnected);
    if (reconnected) [[unlikely]] {
        TRACE_FORCED(this, DISTRIBUTION_ERROR,
                     "::Connection::vexaexecute - New ConnID - " << id << ' ' << InterfacesCommon::tracepointer(this));
        if (m_diag.warningAPIEnabled && m_diag.enhancedWarnings) {
            warnOfReconnect(*this, diagnostics.warnings, flags,
                            std::make_index_sequence<ExecutionFlags::NAMED_FLAGS>());
        }
    }
    if (!session) [[unlikely]] {
        diagnostics.errors.setRuntimeError(*this, ErrorCode::SessionNotConnected);
    }
    return session;
}

RequestSegment Connection::beginRequest(RequestPacket& request, std::int32_t& id, const RequestHead& head,
                                        Diagnostics& diagnostics) {
    RequestSegment segment;
    guardTransaction(diagnostics, [&] {
        if ((id == PRIMARY_SESSION && !findSessionToExecute(id, head.flags, diagnostics)) ||
            getRequestPacket(request, diagnostics, head.packetSize) != CORVANE_OK) {
            return CORVANE_NOT_OK;
        }
        const bool commit =
            head.commit == CommitFlag::AutoCommit ? m_settings.autocommit : head.commit == CommitFlag::On;
        segment = request.addSegment(head.type, commit, head.scrollableCursor, *this, diagnostics, id,
                                     head.queryTimeout, head.fullCompile);
        if (!segment.isValid()) {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::RequestBuildFailed, head.failureText);
        }
        return CORVANE_OK;
    });
    return segment;
}

// ---- Sending and receiving

Corvane_Retcode Connection::vexaexecute(std::int32_t id, RequestPacket& request, ReplyPacket& reply,
                                        const ExecutionFlags& flags, Diagnostics& diagnostics, bool sendDuringReconnect,
                                        bool allowSessionFallback, std::uint32_t requestTimeout) {
    return guardTransaction(diagnostics, [&] {
        SessionPtr session = findSessionToExecute(id, flags, diagnostics);
        if (!session) {
            return CORVANE_NOT_OK;
        }
        return Exchange(*this, std::move(session), request, flags, diagnostics, requestTimeout)
            .execute(reply, sendDuringReconnect, allowSessionFallback);
    });
}

Corvane_Retcode Connection::vexasend(std::int32_t id, RequestPacket& request, const ExecutionFlags& flags,
                                     Diagnostics& diagnostics) {
    return guardTransaction(diagnostics, [&] {
        bool reconnected = false;
        SessionPtr session = getPhysicalConnectionFromConnectionID(id, reconnected);
        if (reconnected) [[unlikely]] {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::SessionReconnected);
            setStatementRoutingReconnectedWarning(diagnostics, diagnostics.errors.getErrorText());
            TRACE_FORCED(this, DISTRIBUTION_ERROR, TraceEvent("::RECONNECT ERROR SET - vexasend -", this));
        }
        return Exchange(*this, std::move(session), request, flags, diagnostics, 0).send();
    });
}

Corvane_Retcode Connection::vexareceive(std::int32_t id, RequestPacket& request, ReplyPacket& reply,
                                        const ExecutionFlags& flags,
                                        Communication::Protocol::MessageTypeEnum messageType, bool autoCommit,
                                        Diagnostics& diagnostics, std::uint32_t requestTimeout) {
    m_outstandingPrefetch = nullptr;
    return guardTransaction(diagnostics, [&] {
        const std::uint32_t timeout = requestTimeout != 0 ? requestTimeout : m_checkTimeout;
        return Exchange(*this, m_physicalConnections.getConnection(id), request, flags, diagnostics, timeout)
            .receive(reply, messageType, autoCommit);
    });
}

void Connection::clearRequestState() noexcept {
    m_execution.clear();
    m_commError.clear();
    m_statementContext.clear();
    m_outstandingPrefetch = nullptr;
    m_lastExecutedConnectionID = 0;
    m_sessionContextSent = false;
}

// ---- From other threads

Corvane_Retcode Connection::abort() {
    const TracedCall call(getTraceStreamer(), "Connection::abort", this);
    if (m_execution.stopReconnect()) {
        TRACE_LINE(this, SQL_WARNING, TraceEvent("::ABORT RECONNECT", this));
        return call.returns(CORVANE_OK);
    }
    return call.returns(m_execution.abort() ? CORVANE_OK : CORVANE_NO_DATA_FOUND);
}

Corvane_Retcode Connection::cancel(bool force, std::uint32_t waitTime) {
    const TracedCall call(getTraceStreamer(), "Connection::cancel", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "force=" << force << zemtc::endl;
    }
    if (m_execution.stopReconnect()) {
        TRACE_LINE(this, SQL_WARNING, zemtc::endl << TraceEvent("::CANCEL RECONNECT", this));
        return call.returns(CORVANE_OK);
    }
    Error dropped(getAllocator());  // the diagnostics belong to the other thread
    return call.returns(guarded(*this, dropped, [&] { return Cancellation(*this).run(force, waitTime); }));
}

}  // namespace Corvane
