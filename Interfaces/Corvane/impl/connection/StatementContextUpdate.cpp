#include "Interfaces/Corvane/impl/connection/StatementContextUpdate.hpp"

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ReplyOptionParts.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::Part;
using Communication::Protocol::PartKindEnum;
using Communication::Protocol::PI_OK;
using Communication::Protocol::StatementContextPart;
using ContextOption = Communication::Protocol::StatementContextEnum;

bool makeRoomForStatementContext(Connection& connection, RequestPacket& request, RequestSegment& segment, Part& part,
                                 Diagnostics& diagnostics) {
    constexpr std::uint32_t ROOM_BESIDE_SEQUENCE = 512;
    const std::uint64_t room = ROOM_BESIDE_SEQUENCE + connection.statementContext().size();
    if (segment.getRemainingBytes() >= room) {
        return true;
    }
    TRACE_LINE(connection, SQL_DEBUG, "RESIZING PACKET TO MAKE SPACE FOR StatementSequenceInfo");
    // The packet may be as full as the limit allows, and its rows can go nowhere else.
    if (request.resizePacket(segment, part, room, /*connection=*/nullptr, diagnostics)) {
        return true;
    }
    TRACE_LINE(connection, SQL_ERROR, "RESIZING PACKET FOR StatementSequenceInfo FAILED");
    return false;
}

Corvane_Retcode addStatementContextLate(Connection& connection, RequestPacket& request, Diagnostics& diagnostics) {
    RequestSegment segment = request.getFirstSegment();
    if (Part none; !makeRoomForStatementContext(connection, request, segment, none, diagnostics)) {
        return CORVANE_NOT_OK;
    }
    TRACE_LINE(connection, SQL_DEBUG, "ADDING StatementContextPart TO requestPacket");
    if (!request.addStatementContextPart(segment, connection, /*queryTimeout=*/0, /*fullCompile=*/false)) {
        TRACE_LINE(connection, SQL_ERROR, "Connection::updateStatementContextInRequest got PACKET_EXHAUSTED");
        diagnostics.errors.setRuntimeError(connection, ErrorCode::PacketExhausted);
        return CORVANE_NOT_OK;
    }
    return CORVANE_OK;
}

}  // namespace

Corvane_Retcode updateStatementContextInRequest(Connection& connection, RequestPacket& request,
                                                Diagnostics& diagnostics) {
    const StatementContextInfo& context = connection.statementContext();
    if (request.getStatementContextSetCount() == context.getSetCount()) {
        return CORVANE_OK;
    }
    TRACE_LINE(connection, SQL_DEBUG, "StatementContext PART IN REQUEST PACKET NEEDS TO BE UPDATED");
    StatementContextPart part(request.getFirstSegment().FindPart(PartKindEnum::STATEMENT_CONTEXT));
    if (!part.isValid()) {
        return context.empty() ? CORVANE_OK : addStatementContextLate(connection, request, diagnostics);
    }

    std::uint32_t length = 0;
    part.getStringOption(ContextOption::StatementSequenceInfo, length);
    if (length == context.size()) {
        part.overwriteOptionString({context.data(), length});
        return CORVANE_OK;
    }
    if (context.empty()) {
        part.removeOption();
        TRACE_LINE(connection, SQL_DEBUG, "REMOVED StatementSequenceInfo FROM REQUEST PACKET");
        return CORVANE_OK;
    }

    RequestSegment segment = request.getFirstSegment();
    if (!makeRoomForStatementContext(connection, request, segment, part, diagnostics)) {
        return CORVANE_NOT_OK;
    }
    const auto sequence = Communication::Protocol::OptionValue::Binary(context.data(), context.size());
    if (part.replaceOption(segment, ContextOption::StatementSequenceInfo, sequence) != PI_OK) {
        TRACE_LINE(connection, SQL_ERROR, "INTERNAL ERROR: FAILED TO UPDATE StatementContext PART IN REQUEST PACKET");
        diagnostics.errors.setRuntimeError(connection, ErrorCode::PacketExhausted);
        return CORVANE_NOT_OK;
    }
    return CORVANE_OK;
}

}  // namespace Corvane
