// How rows come from the server: with the execution, by a FETCH, or by a prefetch.
#include <algorithm>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::Part;
using Communication::Protocol::PartAttributesEnum;
using Communication::Protocol::PartKindEnum;
using Communication::Protocol::WorkloadReplayContextEnum;
using Communication::Protocol::WorkloadReplayContextPart;
using InterfacesCommon::TracedCall;
using Segment = Communication::Protocol::ReplySegment;

/// What a rows part says.
enum class Rows : std::uint8_t { Some, End, NoneYet, Invalid };

Rows rowsIn(const Part& part) noexcept {
    const std::int32_t count = part.getArgumentCount();
    if (count < 0) {
        return Rows::Invalid;
    }
    if (part.hasAttribute(PartAttributesEnum::ROW_NOT_FOUND)) {
        return Rows::End;
    }
    if (count > 0) {
        return Rows::Some;
    }
    if (part.getBufferLength() != 0) {
        return Rows::Invalid;  // There are rows that the count denies.
    }
    const bool isEnd =
        part.hasAttribute(PartAttributesEnum::LAST_PACKET) || part.hasAttribute(PartAttributesEnum::RESULTSET_CLOSED);
    return isEnd ? Rows::End : Rows::NoneYet;
}

Part findRowsPart(const Segment& segment) noexcept {
    Part part = segment.getFirstPart();
    while (part.isValid() && part.getPartKind() != PartKindEnum::RESULTSET &&
           part.getPartKind() != PartKindEnum::COLUMN_RESULT &&
           part.getPartKind() != PartKindEnum::ROWSLOTIMAGE_RESULT) {
        part = segment.GetNextPart(part);
    }
    return part;
}

/// Each line of the part may hold one hash.
void takeResultHashes(const Segment& segment, ResultSet& resultSet) {
    WorkloadReplayContextPart lines(segment.FindPart(PartKindEnum::WORKLOAD_REPLAY_CONTEXT));
    lines.forEachHash(WorkloadReplayContextEnum::ResultHash, [&resultSet](std::string_view hash) {
        if (!hash.empty()) {
            resultSet.addWorkloadReplayResultHash(hash);
        }
    });
}

bool isServerError(const ReplyPacket& reply) noexcept {
    return reply.getRawPacket() != nullptr &&
           reply.GetFirstSegment().getSegmentKind() == Communication::Protocol::SegmentKindEnum::ERROR;
}

/// Adds the errors and warnings of a FETCH to those of the call that it was made for.
void handOver(const Diagnostics& source, Diagnostics& target) noexcept {
    target.errors.add(source.errors);
    target.warnings.add(source.warnings);
}

}  // namespace

Corvane_Retcode ResultSet::takeFirstRows(const Part& part) {
    m_serverCursorClosed = part.hasAttribute(PartAttributesEnum::RESULTSET_CLOSED);
    const Corvane_Retcode result = guarded(*this, m_diag.errors, [&] {
        switch (rowsIn(part)) {
        case Rows::Invalid: return fail(ErrorCode::InvalidReplyPacket);
        case Rows::NoneYet: break;
        case Rows::End: m_cursor.takeEmptyResult(); break;
        case Rows::Some: setCurrentFetchChunk(part, getResultSetID().connectionID); break;
        }
        return CORVANE_OK;
    });
    m_previousFetchFailed = result != CORVANE_OK;  // A FETCH would go on after the lost rows.
    return result;
}

void ResultSet::setCurrentFetchChunk(const Part& part, std::int32_t connectionID) {
    const TracedCall call(streamerOf(this), "FetchChunk::setCurrentFetchChunk", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "fetchchunk=" << static_cast<const void*>(&m_cursor.chunk()) << zemtc::endl;
    }
    m_statement.profile().add(CORVANE_PROFILE_FETCHED_ROWS, static_cast<std::uint64_t>(part.getArgumentCount()));
    m_statement.profile().add(CORVANE_PROFILE_FETCHED_BYTES, part.getBufferLength());
    m_cursor.takeChunk(part, connectionID);
    if (m_fetchSize.isDynamic()) {
        m_fetchSize.updateDynamicFetchSize(fetchSizeInputs());
    }
    // Only for the method trace: there is nothing to register.
    const TracedCall hook(streamerOf(this), "ResultSet::registerOpenLOBsOfFetchChunk", this);
    call.returns(hook.returns(CORVANE_OK));
}

Corvane_Retcode ResultSet::assertMayFetch() {
    // Under auto-commit the last FETCH may have ended the cursor, whose id may be another's by now.
    if (assertValid() != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    m_previousFetchFailed = assertNotReconnected() != CORVANE_OK;
    return m_previousFetchFailed ? CORVANE_NOT_OK : CORVANE_OK;
}

std::int64_t ResultSet::rowsToFetch() const noexcept {
    if (m_maxRows <= 0) {
        return m_fetchSize.rows();
    }
    const FetchChunk& chunk = m_cursor.chunk();
    return std::min(m_fetchSize.rows(), chunk.hasRows() ? m_maxRows - chunk.getEndRow() + 1 : m_maxRows);
}

Corvane_Retcode ResultSet::fetchNextChunk() {
    const bool isFirst = !m_cursor.chunk().hasRows();
    const TracedCall call(streamerOf(this), isFirst ? "ResultSet::fetchFirst" : "Result::fetchNextChunk", this);
    if (assertMayFetch() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    ReplyPacket reply;
    const Corvane_Retcode outcome = m_prefetch->isIdle() ? m_fetchInfo->executeFetchNext(rowsToFetch(), reply)
                                                         : m_prefetch->getPrefetchReply(reply);
    observe(reply);
    if (zemtc::ostream* const stream = call.getStream()) {
        ::operator<<(*stream << "rc=", outcome) << zemtc::endl;
    }
    if (!succeeded(outcome)) {
        // The first FETCH can be made again when it is certain that it has not moved the cursor.
        m_previousFetchFailed = !isFirst || (m_fetchInfo->wasFetchSent() && !isServerError(reply));
        handOver(m_fetchInfo->diagnostics(), m_diag);
        return call.returns(CORVANE_NOT_OK);
    }

    const bool hasWarnings = outcome == CORVANE_SUCCESS_WITH_INFO && !isFirst;
    if (hasWarnings) {
        handOver(m_fetchInfo->diagnostics(), m_diag);
    }
    const Corvane_Retcode result = guarded(*this, m_diag.errors, [&] { return takeFetchReply(reply, isFirst); });
    m_previousFetchFailed = result == CORVANE_NOT_OK;
    return call.returns(result == CORVANE_OK && hasWarnings ? CORVANE_SUCCESS_WITH_INFO : result);
}

Corvane_Retcode ResultSet::takeFetchReply(ReplyPacket& reply, bool isFirst) {
    const Segment segment = reply.GetFirstSegment();
    takeResultHashes(segment, *this);
    if (!isFirst) {
        m_workloadReplayContext.retrieveWorkloadReplayContext(segment, true);
    }
    const Part part = findRowsPart(segment);
    if (!part.isValid()) {
        m_diag.errors.addMemoryAllocationFailed();  // Applications know the failure by this text.
        return CORVANE_NOT_OK;
    }
    const Rows rows = rowsIn(part);
    if (rows == Rows::End) {
        const TracedCall call(streamerOf(this), "ResultSet::clearCurrentChunk", this);
        m_cursor.takeEnd();
        return CORVANE_NO_DATA_FOUND;
    }
    if (rows != Rows::Some) {
        return fail(ErrorCode::InvalidReplyPacket);
    }
    setCurrentFetchChunk(part, reply.getConnectionID());
    if (!isFirst) {
        m_prefetch->setNextPosToPrefetch(m_cursor.chunk());
    }
    return CORVANE_OK;
}

Corvane_Retcode ResultSet::initiatePrefetch(std::uint32_t rowSetSize) {
    const FetchChunk& chunk = m_cursor.chunk();
    if (!m_prefetch->isDueAt(chunk.getCurrentRow()) || chunk.isLast() || chunk.isClosed() ||
        chunk.getPosition() + rowSetSize >= chunk.getRowCount() ||
        !m_connection->checkResultValidity(m_holdability, m_transactionCount)) {
        // A row set that reaches the end of the chunk fetches the next one itself. And when the cursor has ended with
        // its transaction, the rows at hand can still be read.
        return CORVANE_OK;
    }
    const TracedCall call(streamerOf(this), "ResultSet::initiatePrefetch", this);
    TRACE_LINE(this, METHOD_DEBUG, "Initiating prefetch " << rowsToFetch() << " rows at pos " << chunk.getCurrentRow());
    if (assertMayFetch() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    const Corvane_Retcode result = m_prefetch->sendPrefetchRequest(rowsToFetch());
    if (result != CORVANE_OK) {
        m_previousFetchFailed = true;
        handOver(m_fetchInfo->diagnostics(), m_diag);
    }
    return call.returns(result);
}

std::int64_t ResultSet::fetchSizeSetting() const noexcept {
    return static_cast<std::int64_t>(std::min<std::uint64_t>(m_connection->settings().fetchSize, INT64_MAX));
}

FetchSize::Inputs ResultSet::fetchSizeInputs() const {
    std::uint64_t packetSize = m_statement.getPacketSize();
    if (packetSize == 0) {
        packetSize = m_connection->getStandardPacketSize();
    }
    return {.setting = fetchSizeSetting(),
            .allowsLargeSizes = m_connection->settings().fetchSize32Bit,
            .packetSize = packetSize != 0 ? packetSize : PacketSize::STANDARD,
            .estimatedRowSize = m_fetchInfo ? m_fetchInfo->columns().estimatedRowSize() : 0,
            .hasChunk = m_cursor.chunk().hasRows(),
            .averageRowSize = static_cast<std::uint64_t>(getAverageRowDataSize())};
}

Corvane_Retcode ResultSet::setFetchSize(std::int64_t rows) {
    const TracedCall call(streamerOf(this), "ResultSet::setFetchSize", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "fetchsize=" << rows << zemtc::endl;
    }
    if (rows < 0 || assertValid() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    const std::int64_t before = m_fetchSize.rows();
    m_fetchSize.set(rows, fetchSizeInputs());
    if (m_fetchSize.rows() != before) {
        const TracedCall hook(streamerOf(this), "ResultSet::forceFetchCommand", this);  // only for the trace
    }
    return call.returns(CORVANE_OK);
}

}  // namespace Corvane
