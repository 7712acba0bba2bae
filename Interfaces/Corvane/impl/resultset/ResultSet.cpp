// The object, its checks and its end.
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"

#include <algorithm>
#include <cstring>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/MetaColumns.hpp"
#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;

FetchChunk::Layout layoutOf(const ResultSet::Origin& origin, const ConnectionSettings& settings) noexcept {
    if (!origin.columns) {
        return {};
    }
    return {origin.columns->typeCodes(), settings.dataFormatVersion, origin.maxRows,
            origin.type == Corvane_Statement::FORWARD_ONLY && !origin.columns->hasLOBColumn()};
}

/// A value that is absent reads as 0, and as NULL.
template <class Number>
void deliver(std::optional<Number> value, void* data, long long* lengthIndicator) noexcept {
    const Number number = value.value_or(0);
    std::memcpy(data, &number, sizeof number);
    if (lengthIndicator != nullptr) {
        const long long length = value ? static_cast<long long>(sizeof number) : CORVANE_NULL_DATA;
        std::memcpy(lengthIndicator, &length, sizeof length);
    }
}

}  // namespace

ResultSet::ResultSet(Statement& statement, const Origin& origin)
    : ConnectionItem(&statement.connection()),
      m_statement(statement),
      m_resultSetType(origin.type),
      m_concurrencyType(origin.concurrency),
      m_holdability(origin.holdability),
      m_transactionCount(origin.transactionCount),
      m_maxRows(origin.maxRows),
      m_cachedViewMaximumAge(origin.cachedViewMaximumAge),
      m_cachedViewRefreshTimestamp(origin.cachedViewRefreshTimestamp),
      m_conversion(ValueReader::optionsOf(statement)),
      m_fetchSize(*this, fetchSizeSetting()),
      m_cursor(*this, layoutOf(origin, m_connection->settings())),
      m_bindings(getAllocator()),
      m_fill(*this, m_bindings),
      m_rowSet(*this),
      m_workloadReplayResultHash(getAllocator()) {
    const TracedCall call(streamerOf(this), "ResultSet::ResultSet", this);
    if (origin.columns) {
        m_fetchInfo.emplace(statement, origin.id, origin.columns);
        m_prefetch.emplace(*m_fetchInfo, origin.type == Corvane_Statement::FORWARD_ONLY);
    } else {
        m_cursor.takeEmptyResult();
        m_serverCursorClosed = true;
    }
}

ResultSet::~ResultSet() {
    const TracedCall call(streamerOf(this), "ResultSet::~ResultSet", this);
    traceClose();
}

void ResultSet::close() {
    const TracedCall call(streamerOf(this), "ResultSet::close", this);
    resetDiagnostics();
    if (m_closed) {
        fail(ErrorCode::ResultSetClosed);
    } else {
        drop();
    }
}

void ResultSet::drop() {
    const TracedCall call(streamerOf(this), "ResultSet::drop", this);
    if (m_closed) {
        return;
    }
    if (m_prefetch) {
        m_prefetch->discardPrefetchReply();
    }
    if (isCloseDue() && m_connection->checkResultValidity(m_holdability, m_transactionCount)) {
        resetDiagnostics();  // What they hold afterwards is a failure of the close.
        m_connection->guardTransaction(
            m_diag, [&] { return m_connection->closeCursor(getResultSetID(), m_diag, &m_statement); });
    }
    traceClose();
    m_closed = true;
    m_rowSet.releaseLOBs();
    m_fill.rowStatus().reset();
    m_cursor.clear();
}

bool ResultSet::isCloseDue() const {
    if (m_serverCursorClosed) {
        return false;
    }
    // The server keeps a cursor after its last row for the sake of its large objects.
    return m_cursor.isRowNotFound() ? m_fetchInfo->hasLOBColumn() : !m_cursor.chunk().isClosed();
}

void ResultSet::traceClose() const {
    const FetchChunk& chunk = m_cursor.chunk();
    if (chunk.hasRows()) {
        TRACE_LINE(this, SQL_INFO,
                   zemtc::endl
                       << "::CLOSE RESULTSET " << TraceResultSet{*this} << zemtc::endl
                       << "FETCHED " << chunk.getCurrentRow() << " ROWS (" << (chunk.isLast() ? "" : "MORE THAN ")
                       << chunk.getEndRow() << " ROWS IN RESULTSET)");
    }
}

zemtc::ostream& operator<<(zemtc::ostream& stream, TraceResultSet name) {
    const ResultSet& resultSet = name.resultSet;
    return stream << resultSet.getCursorName() << ' ' << resultSet.getResultSetID() << ' ' << tracepointer(&resultSet);
}

Corvane_Retcode ResultSet::assertNotClosed() {
    const TracedCall call(streamerOf(this), "ResultSet::assertNotClosed", this);
    if (m_closed) {
        return call.returns(fail(ErrorCode::ResultSetClosed));
    }
    if (!m_connection->checkResultValidity(m_holdability, m_transactionCount)) {
        return call.returns(fail(ErrorCode::ResultSetClosedByTransactionEnd));
    }
    return call.returns(CORVANE_OK);
}

Corvane_Retcode ResultSet::assertValid() {
    return m_previousFetchFailed ? fail(ErrorCode::ResultSetClosedByFetchError) : assertNotClosed();
}

Corvane_Retcode ResultSet::assertNotReconnected() const {
    const TracedCall call(streamerOf(this), "ResultSet::assertNotReconnected", this);
    if (!m_statement.isReconnected()) {
        return call.returns(CORVANE_OK);
    }
    TRACE_FORCED(this, DISTRIBUTION_ERROR,
                 "::RECONNECT ERROR SET - assertNotReconnected - " << InterfacesCommon::currenttime << ' '
                                                                   << tracepointer(m_connection));
    m_diag.errors.setRuntimeError(getTracer(), ErrorCode::ResultSetLostByReconnect);
    return call.returns(CORVANE_NOT_OK);
}

Corvane_Retcode ResultSet::assertNotForwardOnly() {
    const TracedCall call(streamerOf(this), "ResultSet::assertNotForwardOnly", this);
    return call.returns(fail(ErrorCode::ForwardOnly));
}

Corvane_Retcode ResultSet::assertPositionInside() {
    if (m_cursor.position() == Cursor::Position::Inside) {
        return CORVANE_OK;
    }
    return fail(m_cursor.position() == Cursor::Position::BeforeFirst ? ErrorCode::BeforeFirstRow
                                                                     : ErrorCode::AfterLastRow);
}

const EncodedString& ResultSet::getCursorName() const noexcept {
    return m_statement.getCursorName();
}

const ResultSetID& ResultSet::getResultSetID() const noexcept {
    static constexpr ResultSetID NO_ID;
    return hasServerCursor() ? m_fetchInfo->getResultSetID() : NO_ID;
}

std::int32_t ResultSet::getColumnCount() const {
    return hasServerCursor() ? m_fetchInfo->getColumnCount() : 0;
}

const Conversion::Translator* ResultSet::getColumnTranslator(std::int32_t column) const {
    return hasServerCursor() ? m_fetchInfo->getColumnTranslator(static_cast<std::uint64_t>(column)) : nullptr;
}

ResultSetMetaData* ResultSet::getResultSetMetaData() {
    const TracedCall call(streamerOf(this), "ResultSet::getResultSetMetaData", this);
    return call.returns<ResultSetMetaData*>(assertNotClosed() == CORVANE_OK && m_fetchInfo ? &*m_fetchInfo : nullptr);
}

Corvane_Retcode ResultSet::getMetaColumnData(std::int32_t column, Corvane_HostType hostType, void* data,
                                             long long* lengthIndicator, long long bufferLength, bool /*terminate*/) {
    const TracedCall call(streamerOf(this), "ResultSet::getMetaColumnData", this);
    resetDiagnostics();
    if (assertNotClosed() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (bufferLength < 0) {
        return call.returns(fail(ErrorCode::NegativeBufferLength, column, bufferLength));
    }
    if (data == nullptr) {
        return call.returns(fail(ErrorCode::NullBuffer, column));
    }
    const MetaColumn* const meta = findMetaColumn(column);
    if (meta == nullptr) {
        fail(ErrorCode::InvalidColumnIndex, column);
        return call.returns(CORVANE_INVALID_OBJECT);
    }
    if (hostType != meta->hostType) {
        return call.returns(fail(ErrorCode::ConversionNotSupportedNamed, column, meta->name, hosttype_tostr(hostType),
                                 hosttype_tostr(meta->hostType)));
    }
    switch (meta->number) {
    case MetaColumn::SERVER_MEMORY_USAGE:
        deliver<std::int64_t>(getServerMemoryUsage("RESULTSET"), data, lengthIndicator);
        break;
    case MetaColumn::SERVER_CPU_TIME:
        deliver<std::int64_t>(getServerCPUTime("RESULTSET"), data, lengthIndicator);
        break;
    case MetaColumn::FETCH_SIZE:
        deliver<std::int32_t>(static_cast<std::int32_t>(std::min<std::int64_t>(getFetchSize(), INT32_MAX)), data,
                              lengthIndicator);
        break;
    case MetaColumn::CACHED_VIEW_REFRESH_TIMESTAMP: deliver(m_cachedViewRefreshTimestamp, data, lengthIndicator); break;
    case MetaColumn::CACHED_VIEW_MAXIMUM_AGE: deliver(m_cachedViewMaximumAge, data, lengthIndicator); break;
    }
    return call.returns(CORVANE_OK);
}

WorkloadReplayContext& ResultSet::getWorkloadReplayContext() {
    const TracedCall call(streamerOf(this), "ResultSet::getWorkloadReplayContext", this);
    return m_workloadReplayContext;
}

void ResultSet::addWorkloadReplayResultHash(std::string_view hash) {
    if (!m_workloadReplayResultHash.empty()) {
        m_workloadReplayResultHash.append(",");
    }
    m_workloadReplayResultHash.append(hash.data(), hash.size());
    m_hasWorkloadReplayResultHash = true;
}

void ResultSet::clearWorkloadReplayResultHash() {
    m_workloadReplayResultHash.clear();
    m_hasWorkloadReplayResultHash = false;
}

}  // namespace Corvane
