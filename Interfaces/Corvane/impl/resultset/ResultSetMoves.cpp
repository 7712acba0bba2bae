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
    const std::uint32_t step = m_previousRowSetSize;
    const Corvane_Retcode result = moveOn(step, /*mayLeaveRowsOut=*/false);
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
    if (rows <= 0) {
        return call.returns(rows == 0 ? CORVANE_OK : assertNotForwardOnly());
    }
    return call.returns(noteEndForTrace(moveOn(rows, /*mayLeaveRowsOut=*/true)));
}

Corvane_Retcode ResultSet::moveOn(std::int64_t rows, bool mayLeaveRowsOut) {
    if (assertValid() != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    if (m_cursor.position() == Position::AfterLast) {
        return CORVANE_NO_DATA_FOUND;
    }
    const std::int64_t target = m_cursor.rowAhead(rows);
    const Reach reach = m_cursor.reachOf(target);
    if (reach == Reach::Passed || (reach == Reach::Further && !mayLeaveRowsOut)) {
        return assertNotForwardOnly();
    }
    m_rowSet.resetReadPosition();
    m_rowSet.releaseLOBs();
    const Corvane_Retcode result = advanceTo(target);
    // For larger row sets `fetch` starts the prefetch.
    return result == CORVANE_OK && reach == Reach::InChunk && m_rowSetSize == 1 ? initiatePrefetch(1) : result;
}

Corvane_Retcode ResultSet::advanceTo(std::int64_t row) {
    Corvane_Retcode result = CORVANE_OK;
    for (Reach reach = m_cursor.reachOf(row); reach != Reach::InChunk; reach = m_cursor.reachOf(row)) {
        if (!m_cursor.chunk().checkEnd()) {
            return CORVANE_NOT_OK;
        }
        const Corvane_Retcode fetched = reach == Reach::BehindEnd ? CORVANE_NO_DATA_FOUND : fetchNextChunk();
        if (fetched == CORVANE_NO_DATA_FOUND) {
            m_cursor.moveAfterLast();
        }
        if (!succeeded(fetched)) {
            return fetched;
        }
        result = worseOf(result, fetched);
    }
    if (!m_cursor.moveTo(row)) {
        return CORVANE_NOT_OK;
    }
    m_previousRowSetSize = m_rowSetSize;
    return result;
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
    m_fill.forget();
    if (!growRowStatus() || assertPositionInside() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    const std::int64_t startRow = m_cursor.getCurrentRow();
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
    if (m_fill.begin(m_fetchInfo->columns(), m_conversion, startRow, m_rowSetSize, m_statement.getPacketSize())) {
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
        const Corvane_Retcode fetched = guarded(*this, m_diag.errors, [this] {
            m_cursor.keepCurrentRow();
            return fetchNextChunk();
        });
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
    return call.returns(isOnRow ? m_cursor.getCurrentRow() : 0);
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
