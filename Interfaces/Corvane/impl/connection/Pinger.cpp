#include "Interfaces/Corvane/impl/connection/Pinger.hpp"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "Interfaces/Corvane/impl/connection/BareExchange.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplySegment.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::TracedCall;
using Clock = std::chrono::steady_clock;

/// The headers of the packet, of its segment and of an empty part.
constexpr std::uint32_t PING_SIZE = 72;

/// Returns what is left of `timeout`, but never 0 unless that was asked for: a session reads 0 as its usual limit.
std::uint32_t remaining(std::uint32_t timeout, Clock::time_point start) noexcept {
    const std::int64_t elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
    return timeout == 0 ? 0 : static_cast<std::uint32_t>(std::max<std::int64_t>(timeout - elapsed, 1));
}

}  // namespace

Corvane_Retcode PingMessage::ping(std::int32_t connectionID, std::uint32_t timeout, bool& usable) {
    const TracedCall call(m_connection.getTraceStreamer(), "PingMessage::ping", this);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, TraceEvent("::PingMessage::ping", &m_connection));
    usable = true;
    Diagnostics& diagnostics = m_connection.diagnostics();
    const Connection::SessionPtr session = m_connection.sessions().getConnection(connectionID);
    if (!session) {
        diagnostics.errors.setRuntimeError(m_connection, ErrorCode::SessionNotConnected);
        return call.returns(CORVANE_NOT_OK);
    }

    if (SynchronizationClient::SystemMutex* const mutex = session->tryLock()) {
        const std::lock_guard scope(*mutex, std::adopt_lock);
        if (!session->isRequestOutstanding() && session->isConnected()) {
            const Corvane_Retcode result = exchange(*session, timeout);
            usable = result == CORVANE_OK;
            return call.returns(result);
        }
    }
    if (diagnostics.warningAPIEnabled && diagnostics.enhancedWarnings) {
        diagnostics.warnings.setRuntimeError(m_connection, ErrorCode::UnusableConnectionWarning);
        diagnostics.dropOrDowngradeErrors();
    }
    return call.returns(CORVANE_NOT_OK);
}

Corvane_Retcode PingMessage::exchange(PhysicalConnection& session, std::uint32_t timeout) {
    if (zemtc::ostream* const stream = traceStream(m_connection, Channel::SQL_INFO)) {
        session.sqlTrace(*stream);
    }
    Diagnostics& diagnostics = m_connection.diagnostics();
    Tracer* const tracer = m_connection.getTracer();
    BareExchange ping(m_connection, session, PING_SIZE);
    RequestSegment segment = ping.begin(Protocol::MessageTypeEnum::CLIENT_PING);
    Protocol::Part part = segment.AddPart(Protocol::PartKindEnum::CLIENT_PING);
    segment.ClosePart(part);
    TRACE_LINE(tracer, PACKET_DEBUG, "CLIENT PING REQUEST: ");
    tracePacket(tracer, ping.request());

    const Clock::time_point start = Clock::now();
    const bool sent = ping.send(timeout);
    if (!sent || !ping.receive(remaining(timeout, start))) {
        m_connection.handlePhysicalConnectionCommunicationError(
            session, ping.error(), diagnostics, sent ? ErrorCode::ReceiveFailedWarning : ErrorCode::SendFailedWarning);
        diagnostics.dropOrDowngradeErrors();
        return CORVANE_NOT_OK;
    }

    TRACE_LINE(tracer, PACKET_DEBUG, "CLIENT PING REPLY: ");
    if (ping.reply().validate(tracer)) {
        const ReplySegment reply(ping.reply().view().GetFirstSegment(), &m_connection);
        if (reply.getSQLDiag(diagnostics) && diagnostics.errors) {
            return CORVANE_NOT_OK;
        }
        if (reply.FindPart(Protocol::PartKindEnum::CLIENT_PING).isValid()) {
            return CORVANE_OK;
        }
        ping.reply().traceAsInvalid(tracer);
    }
    diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InvalidReplyPacket);
    return CORVANE_NOT_OK;
}

Corvane_Retcode PingQuery::ping(std::int32_t connectionID, std::uint32_t timeout, bool& usable) {
    const TracedCall call(m_connection.getTraceStreamer(), "PingSelectStatement::ping", this);
    usable = true;
    const Corvane_Retcode result =
        m_connection.executeSqlInternal(m_sql, connectionID, false, false, timeout, ExecutionFlags::WITH_RETRIES);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, TraceEvent("::PingSelectStatement::ping", &m_connection));
    TRACE_LINE(m_connection, SQL_INFO, "::" << m_sql << (succeeded(result) ? " successful" : ""));
    if (succeeded(result) || m_connection.error().getErrorCode() != SqlCode::SESSION_RECONNECTED) {
        return call.returns(result);
    }

    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 TraceEvent("::RECONNECT ERROR CLEARED - PingSelectStatement::ping/vexaexecute -", &m_connection));
    m_connection.resetDiagnostics();
    m_connection.writes().onNotTold();
    usable = false;
    if (m_connection.isClosed()) {
        return call.returns(result);
    }
    return call.returns(m_connection.diagnostics().isWarning() ? CORVANE_SUCCESS_WITH_INFO : CORVANE_OK);
}

}  // namespace Corvane
