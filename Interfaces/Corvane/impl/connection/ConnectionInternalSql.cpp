// The statements that a connection sends on its own account, without a statement object.
#include <algorithm>
#include <iterator>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::TracedCall;

/// A copy, since sessions may come and go while statements run.
ConnectionIDSet idsOf(const PhysicalConnectionSet& sessions, zemtc::allocator& allocator) {
    ConnectionIDSet ids(allocator);
    for (const auto& member : sessions) {
        ids.insert(member.first);
    }
    return ids;
}

}  // namespace

Corvane_Retcode Connection::executeSqlInternal(std::string_view sql, std::int32_t id, bool sendDuringReconnect,
                                               bool allowSessionFallback, std::uint32_t requestTimeout,
                                               ExecutionFlags moreFlags) {
    const TracedCall call(getTraceStreamer(), "Connection::executeSqlInternal", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "connID=" << id << zemtc::endl;
    }
    Diagnostics diagnostics(getAllocator(), m_diag.warningAPIEnabled, m_diag.enhancedWarnings);
    const RequestHead head{.type = Protocol::MessageTypeEnum::EXECUTEDIRECT,
                           .failureText = "unable to add ExecuteDirect segment",
                           .flags = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND | moreFlags.bits(),
                           .sendDuringReconnect = sendDuringReconnect,
                           .allowSessionFallback = allowSessionFallback,
                           .requestTimeout = requestTimeout};
    const auto addCommand = [&](RequestPacket& /*request*/, RequestSegment& segment) {
        Protocol::Part part = segment.AddPart(Protocol::PartKindEnum::COMMAND);
        if (part.AddArgument(sql.data(), sql.size()) != Protocol::PI_OK) {
            diagnostics.errors.setRuntimeError(*this, ErrorCode::PacketExhausted);
            return false;
        }
        segment.ClosePart(part);
        return true;
    };

    ReplyPacket reply;
    Corvane_Retcode result = executeRequest(id, head, reply, diagnostics, addCommand);
    if (result == CORVANE_OK && diagnostics.errors) {
        result = CORVANE_NOT_OK;
    }
    if (result != CORVANE_OK) {
        setDiagnostics(diagnostics);
    }
    return call.returns(result);
}

Corvane_Retcode Connection::executeSqlInternalOnOpenSessions(std::string_view sql, bool skipRoutedSessions,
                                                             bool sendDuringReconnect,
                                                             std::int32_t excludedConnectionID) {
    const TracedCall call(getTraceStreamer(), "Connection::executeSqlInternalOnOpenSessions", this);
    if (m_physicalConnections.empty()) {
        // As any request for the primary session, this one replaces a lost session or says why it can't.
        return call.returns(excludedConnectionID == 0 ? executeSqlInternal(sql, PRIMARY_SESSION, sendDuringReconnect)
                                                      : CORVANE_NOT_OK);
    }
    Corvane_Retcode result = CORVANE_OK;
    for (const std::int32_t id : idsOf(m_physicalConnections, getAllocator())) {
        const bool isPrimary = id == getPrimaryConnection();
        const PhysicalConnection* const session = m_physicalConnections.find(id);
        if (id == excludedConnectionID || m_physicalConnections.isRetired(id) ||
            session == nullptr ||  // a reply before may have removed it
            (skipRoutedSessions && !isPrimary && session->isQSROrSMVRRouted())) {
            continue;
        }
        const std::optional<std::int32_t> joined =
            isPrimary || isOutsideTransaction(id) ? id : joinToCurrentTransaction(id, true, m_diag);
        const Corvane_Retcode executed =
            joined ? executeSqlInternal(sql, *joined, sendDuringReconnect) : CORVANE_NOT_OK;
        if (!succeeded(executed)) {
            if (fallBackAfterDrop("Connection::executeSqlInternalOnOpenSessions", joined.value_or(id), m_diag)) {
                continue;  // a session that is gone needs no setting
            }
            return call.returns(CORVANE_NOT_OK);
        }
        count(CORVANE_PROFILE_SESSION_SETTINGS);
        result = executed != CORVANE_OK ? executed : result;
    }
    return call.returns(result);
}

Corvane_Retcode Connection::testAllPhysicalConnections(Error& error) {
    const TracedCall call(getTraceStreamer(), "Connection::testAllPhysicalConnections", this);
    if (m_physicalConnections.size() < 2) {
        return call.returns(CORVANE_OK);
    }
    const char* const sql = isolationLevelStatement(m_settings.isolationLevel);
    for (const std::int32_t id : idsOf(m_physicalConnections, getAllocator())) {
        if (const Corvane_Retcode result = executeSqlInternal(sql, id, false, false); result != CORVANE_OK) {
            error.assign(m_diag.errors);
            return call.returns(result);
        }
    }
    return call.returns(CORVANE_OK);
}

const char* Connection::isolationLevelStatement(std::int32_t level) noexcept {
    static constexpr const char* STATEMENTS[] = {
        "SET TRANSACTION ISOLATION LEVEL READ COMMITTED",
        "SET TRANSACTION ISOLATION LEVEL READ COMMITTED",
        "SET TRANSACTION ISOLATION LEVEL REPEATABLE READ",
        "SET TRANSACTION ISOLATION LEVEL SERIALIZABLE",
    };
    return STATEMENTS[std::clamp<std::int32_t>(level, 0, std::size(STATEMENTS) - 1)];
}

}  // namespace Corvane
