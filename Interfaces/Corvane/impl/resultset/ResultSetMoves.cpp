// The moves of the cursor, and the fetch of a row set.
#include <utility>

#include "Interfaces/Corvane/impl/connection/item/Outcome.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using InterfacesCommon::currenttime;
using InterfacesCommon::TracedCall;
using Position = Cursor::Position;
using Reach = Cursor::Reach;

Corvane_Retcode ResultSet::next() {
    const TracedCall call(streamerOf(this), "ResultSet::next", this);
    TRACE_LINE(this, SQL_INFO, zemtc::endl << "::FETCH NEXT " << TraceResultSet{*this} << ' ' << currenttime);
    resetDiagnostics();
    if (assertNotClosed() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    m_rowSet.resetReadPosition();
    m_rowSet.releaseLOBs();
    const std::uint32_t step = std::exchange(m_previousRowSetSize, m_rowSetSize);
    if (m_previousFetchFailed) {
        return call.returns(fail(ErrorCode::ResultSetClosedByFetchError));
    }
    if (m_cursor.position() == Position::BeforeFirst) {
        return call.returns(moveToFirstRow());
    }
    const Corvane_Retcode result = m_cursor.position() == Position::Inside ? stepOver(step) : CORVANE_NO_DATA_FOUND;
    return call.returns(step > 1 ? noteEndForTrace(result) : result);
}

Corvane_Retcode ResultSet::relative(std::int64_t rows) {
    const TracedCall call(streamerOf(this), "ResultSet::relative", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "relativePos=" << rows << zemtc::endl;
    }
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::FETCH RELATIVE(" << rows << ") " << TraceResultSet{*this} << ' ' << currenttime);
    resetDiagnostics();
    if (assertNotClosed() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    m_rowSet.resetReadPosition();
    m_rowSet.releaseLOBs();
    const bool isInside = m_cursor.position() == Position::Inside;
    if (rows < 0 || (isInside && m_cursor.reachOf(m_cursor.rowAhead(rows)) == Reach::Passed)) {
        return call.returns(assertNotForwardOnly());  // `next` still has the same row set to step over.
    }
    m_previousRowSetSize = m_rowSetSize;
    if (m_cursor.position() == Position::BeforeFirst) {
        return call.returns(moveToFirstRow());
    }
    return call.returns(noteEndForTrace(isInside ? advanceTo(m_cursor.rowAhead(rows)) : CORVANE_NO_DATA_FOUND));
}

Corvane_Retcode ResultSet::afterLast() {
    const TracedCall call(streamerOf(this), "ResultSet::afterLast", this);
    const Corvane_Retcode result = assertNotClosed();
    if (result == CORVANE_OK) {
        m_cursor.moveAfterLast();
        m_rowSet.releaseLOBs();
    }
    return call.returns(result);
}

Corvane_Retcode ResultSet::moveToFirstRow() {
    if (m_cursor.isRowNotFound()) {
        m_cursor.moveAfterLast();
        return CORVANE_NO_DATA_FOUND;
    }
    return advanceTo(1);
}

Corvane_Retcode ResultSet::stepOver(std::uint32_t rows) {
    const TracedCall call(streamerOf(this), "ResultSet::executeFetchNext", this);
    const std::int64_t target = m_cursor.rowAhead(rows);
    const Reach reach = m_cursor.reachOf(target);
    if (reach == Reach::Further) {
        return call.returns(assertNotForwardOnly());
    }
    const Corvane_Retcode result = advanceTo(target);
    // For larger row sets `fetch` starts the prefetch.
    return call.returns(result == CORVANE_OK && reach == Reach::InChunk && rows == 1 ? initiatePrefetch(1) : result);
}

Corvane_Retcode ResultSet::advanceTo(std::int64_t row) {
    Corvane_Retcode result = CORVANE_OK;
    for (Reach reach = m_cursor.reachOf(row); reach != Reach::InChunk; reach = m_cursor.reachOf(row)) {
        if (reach == Reach::Passed) {
            return assertNotForwardOnly();
        }
        if (!m_cursor.chunk().checkEnd()) {
            return CORVANE_NOT_OK;
        }
        if (reach == Reach::BehindEnd) {
            m_cursor.moveAfterLast();
            return CORVANE_NO_DATA_FOUND;
        }
        const Corvane_Retcode fetched = fetchNextChunk();
        if (!succeeded(fetched)) {
            return fetched;
        }
        result = worseOf(result, fetched);
    }
    return m_cursor.moveTo(row) ? result : CORVANE_NOT_OK;
}

/// A trace may have been told to stop at the end of a result, as at an error with that code.
Corvane_Retcode ResultSet::noteEndForTrace(Corvane_Retcode result) {
    if (result == CORVANE_NO_DATA_FOUND) {
        m_diag.errors.traceErrorAndEvaluateTraceStopping(getTracer(), CORVANE_NO_DATA_FOUND);
    }
    return result;
}

Corvane_Retcode ResultSet::fetch() {
    const TracedCall call(streamerOf(this), "ResultSet::fetch", this);
    resetDiagnostics();
    m_fill.rowStatus().fill(0, CORVANE_NOT_OK);
    if (!growRowStatus() || assertPositionInside() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    const std::int64_t startRow = m_cursor.getRowSetStartRow();
    if (m_cursor.reachOf(startRow) != Reach::InChunk) {
        return call.returns(assertNotForwardOnly());
    }
    if (!m_cursor.moveTo(startRow)) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (const Corvane_Retcode result = initiatePrefetch(m_rowSetSize); result != CORVANE_OK) {
        return call.returns(result);
    }
    m_previousRowSetSize = m_rowSetSize;
    if (m_fill.begin(m_fetchInfo->columns(), conversionOptions(), startRow, m_rowSetSize,
                     m_statement.getPacketSize())) {
        fillRowSet();
    }
    return call.returns(m_fill.finish());
}

void ResultSet::fillRowSet() {
    FetchChunk& chunk = m_cursor.chunk();
    while (m_fill.fillRowsWithData(chunk) && !m_fill.isFull()) {
        if (!chunk.checkEnd()) {
            m_fill.noteResult(CORVANE_NOT_OK);
            return;
        }
        if (chunk.isLast()) {
            return;
        }
        const Corvane_Retcode fetched = fetchNextChunk();
        m_fill.noteResult(fetched);
        if (!succeeded(fetched)) {
            return;
        }
    }
}

std::uint32_t ResultSet::getFetchedRows() const {
    const TracedCall call(streamerOf(this), "ResultSet::getFetchedRows", this);
    TRACE_LINE(this, SQL_DEBUG,
               zemtc::endl
                   << "::GET FETCHED ROWS: " << TraceResultSet{*this} << zemtc::endl
                   << "ROWS:" << m_fill.getFilledRows());
    return call.returns(m_fill.getFilledRows());
}

std::int64_t ResultSet::getRowNumber() {
    const TracedCall call(streamerOf(this), "ResultSet::getRowNumber", this);
    const bool isOnRow = assertValid() == CORVANE_OK && m_cursor.position() == Position::Inside;
    return call.returns(isOnRow ? m_cursor.chunk().getCurrentRow() : 0);
}

std::int64_t ResultSet::getResultCount() {
    const TracedCall call(streamerOf(this), "ResultSet::getResultCount", this);
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::GET RESULT COUNT " << TraceResultSet{*this} << zemtc::endl
                   << "COUNT:" << m_cursor.getRowsInResultSet());
    resetDiagnostics();
    return call.returns(assertValid() == CORVANE_OK ? m_cursor.getRowsInResultSet() : 0);
}

}  // namespace Corvane
