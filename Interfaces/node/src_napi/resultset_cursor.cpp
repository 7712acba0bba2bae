// How a result set moves: to the next row, by a fetch or in the row cache, and to the next result.

#include <algorithm>
#include <new>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/resultset.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

/// A result that is known to be no longer than this isn't worth a cache.
constexpr std::int32_t kMostRowsWithoutCache = 3;

/// Reads the outcome of a call that moves on. Only the code tells: the end looks like a failure, and a success may have
/// a text.
void readOutcomeOfMove(dqapi_connection* connection, std::int32_t endCode, ErrorInfo& error) {
    const std::int32_t code = g_api.vexel_error(connection, nullptr, 0);
    if (code != DQAPI_OK && code != DQAPI_NO_MORE_ROWS && code != endCode) {
        getFailureMsg(connection, error);
    }
}

}  // namespace

// Rows

struct ResultSet::NextBaton : Call {
    bool hasRow = false;
};

Napi::Value ResultSet::next(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments = checkParameters(info, "next([callback])", {optionalArgument(JS_FUNCTION)});
    if (!arguments || !checkResultSet(info, arguments.callbackIndex, kNoTests)) {
        return info.Env().Undefined();
    }
    if (_is_next_in_progress) {
        throwError(info, AddonError::NextInProgress, arguments.callbackIndex);
        return info.Env().Undefined();
    }
    NextBaton baton;
    baton.fromMemory = isNextRowKnown();
    _is_next_in_progress = true;
    return run(info, arguments.callbackIndex, Steps{&ResultSet::nextWork, &ResultSet::nextAfter}, baton);
}

Napi::Value ResultSet::nextCanBlock(Arguments info) {
    clearWarnings();
    return checkNoArguments(info) ? Napi::Boolean::New(info.Env(), !isNextRowKnown()) : info.Env().Undefined();
}

/// Whether `next` needs no fetch. Not while the cache may be in a worker's hands.
bool ResultSet::isNextRowKnown() const {
    return !_is_closing && !_is_next_in_progress && !_is_nextResult_in_progress && _cached_rows.capacity() > 0 &&
           (_cached_rows.isOnCachedRow() || _all_rows_fetched);
}

void ResultSet::nextWork(ErrorInfo& error, NextBaton& baton) {
    const ConnectionLock lock(baton.connection);
    if (baton.fromMemory) {
        getErrorMsg(AddonError::InternalError, "Internal Error: ResultSet::nextWork called when available cached rows",
                    error);
        return;
    }
    if (!_is_next_in_progress) {
        getErrorMsg(AddonError::InternalError, "Internal Error: in nextWork but _is_next_in_progress is not set",
                    error);
        return;
    }
    ++_next_count;
    if (!checkResultSetWork(lock, kNextResult, error)) {
        return;
    }
    Connection& connection = *baton.connection;
    _cached_rows.resetRows();
    _prefetch_error = {};
    if (!connection.doPendingWork(error) || !RunningExecution(connection.cancellation()).mayGoOn(error)) {
        return;
    }
    _bound_row_valid = false;
    if (_column_count == 0 || !bindColumns(connection, error) || !renewTimeout(connection, error)) {
        return;
    }

    baton.hasRow = nextWorkFetchOneRow(connection, error);
    if (baton.hasRow && !_cache_alloc_tried && _next_count >= 2) {
        maybeAllocCachedRows(connection.settings());
        _cache_alloc_tried = true;
    }
    if (_cached_rows.capacity() > 0) {
        if (baton.hasRow) {
            baton.hasRow = fillCache(connection, error);
        } else if (!error.failed()) {
            _all_rows_fetched = true;
        }
    }
    _bound_row_valid = baton.hasRow;
}

/// The time limit holds for each call of a cursor: the program decides how long it stays on a row.
bool ResultSet::renewTimeout(Connection& connection, ErrorInfo& error) {
    if (_timeout > 0 && g_api.vexel_set_query_timeout(_stmt, _timeout) == 0) {
        getFailureMsg(connection.handle(), error);
    }
    return !error.failed();
}

bool ResultSet::nextWorkFetchOneRow(Connection& connection, ErrorInfo& error) {
    bool fetched = false;
    do {  // a fetch that brings no row is not the end
        fetched = g_api.vexel_fetch_next(_stmt) != 0;
        readOutcomeOfMove(connection.handle(), DQAPI_NO_MORE_ROWS, error);
    } while (fetched && !error.failed() && g_api.vexel_fetched_rows(_stmt) == 0);
    _is_behind_last_row = !fetched && !error.failed();
    if (fetched) {
        _bound_values.completeCutValues(_stmt);
    }
    return fetched;
}

/// Copies the row that was fetched and fetches another, until one stays in the bound buffers or there is none. A row
/// that can't be fetched or copied fails the `next` that reaches it: false when that is this one.
bool ResultSet::fillCache(Connection& connection, ErrorInfo& error) {
    bool full = false;
    while (_cached_rows.cacheFromBindColRow(_prefetch_error, full)) {
        if (!nextWorkFetchOneRow(connection, _prefetch_error)) {
            _all_rows_fetched = !_prefetch_error.failed();
            return true;
        }
    }
    if (full || _cached_rows.isOnCachedRow()) {
        return true;
    }
    error = std::exchange(_prefetch_error, {});
    return false;
}

Napi::Value ResultSet::nextAfter(ErrorInfo& error, NextBaton& baton, Napi::Env env) {
    if (!_is_next_in_progress.exchange(false)) {
        getErrorMsg(AddonError::InternalError, "Internal Error: in nextAfter but _is_next_in_progress is not set",
                    error);
    }
    if (error.failed() || !checkResultSetAfter(baton, kNoTests, error)) {
        return env.Undefined();
    }
    return Napi::Boolean::New(env, baton.fromMemory ? moveToNextRow(error) : baton.hasRow);
}

bool ResultSet::moveToNextRow(ErrorInfo& error) {
    ++_next_count;
    _cached_rows.moveToNextRow();
    if (_cached_rows.isOnCachedRow() || (!_all_rows_fetched && !_prefetch_error.failed())) {
        return true;
    }
    if (!_all_rows_fetched) {
        error = _prefetch_error;
    }
    _bound_row_valid = false;
    return false;
}

// Results

struct ResultSet::NextResultBaton : Call {
    bool hasResult = false;
};

Napi::Value ResultSet::nextResult(Arguments info) {
    clearWarnings();
    const CheckedArguments arguments = checkParameters(info, "nextResult([callback])", {optionalArgument(JS_FUNCTION)});
    if (!arguments || !checkResultSet(info, arguments.callbackIndex, kNoTests)) {
        return info.Env().Undefined();
    }
    _is_nextResult_in_progress = true;
    NextResultBaton baton;
    return run(info, arguments.callbackIndex, Steps{&ResultSet::nextResultWork, &ResultSet::nextResultAfter}, baton);
}

void ResultSet::nextResultWork(ErrorInfo& error, NextResultBaton& baton) {
    const ConnectionLock lock(baton.connection);
    if (!_is_nextResult_in_progress) {
        getErrorMsg(AddonError::InternalError,
                    "Internal Error: in nextResultWork but _is_nextResult_in_progress is not set", error);
        return;
    }
    try {
        baton.hasResult = checkResultSetWork(lock, kNoTests, error) && baton.connection->doPendingWork(error) &&
                          moveToNextResult(*baton.connection, error);
    } catch (const std::bad_alloc&) {
        getErrorMsg(AddonError::AllocationFailed, error);
    }
    _is_nextResult_in_progress = false;
}

bool ResultSet::moveToNextResult(Connection& connection, ErrorInfo& error) {
    ++_nextResult_count;
    _next_count = 0;
    _is_behind_last_row = false;
    leaveBoundColumnMode();
    const bool moved = g_api.vexel_get_next_result(_stmt) != 0;
    readOutcomeOfMove(connection.handle(), DQAPI_NO_MORE_RESULTS, error);

    ColumnInfos columns;
    if (!moved || fetchColumnInfos(_stmt, columns, &_has_lobs, error) < 0) {
        setColumns({});
        return false;
    }
    setColumns(std::move(columns));
    maybeSetupBindCol(connection.settings());
    return true;
}

Napi::Value ResultSet::nextResultAfter(ErrorInfo& error, NextResultBaton& baton, Napi::Env env) {
    if (!error.failed() && isClosedOrClosing()) {
        getErrorMsg(AddonError::ResultSetClosed, error);
    }
    return Napi::Boolean::New(env, baton.hasResult);
}

// Bound-column mode

/// Only chooses the mode. The binding is left to the first fetch, which has the connection's lock anyway: `init` would
/// have to wait for it on the JavaScript thread.
void ResultSet::maybeSetupBindCol(const ConnectionSettings& settings) {
    _using_bind_col = settings._result_set_can_bind && !_has_lobs && !_has_output_parameters;
}

/// Binds the columns if that is still to be done. When the library refuses, the result is read in single-value mode.
/// For that no column may be bound, not even by an earlier execution: a fetch would write to memory that is freed.
bool ResultSet::bindColumns(Connection& connection, ErrorInfo& error) {
    if (_using_bind_col && _bound_values.size() == 0) {
        const std::int32_t lobSize = connection.settings()._result_set_bind_lob_size;
        try {
            if (!allocateAndBindColumns(_stmt, 1, _column_infos, _bound_values, lobSize)) {
                leaveBoundColumnMode();
            }
        } catch (const std::bad_alloc&) {
            leaveBoundColumnMode();
            getErrorMsg(AddonError::OutOfMemory, error);
            return false;
        }
    }
    if (!_using_bind_col && !_is_unbound) {
        _is_unbound = unbindColumns(_stmt);
        if (!_is_unbound) {
            getFailureMsg(connection.handle(), error);
        }
    }
    return !error.failed();
}

void ResultSet::leaveBoundColumnMode() {
    _bound_row_valid = false;
    _using_bind_col = false;
    if (_bound_values.size() > 0) {
        _is_unbound = unbindColumns(_stmt);
    }
    freeCachedRows();
    _bound_values.clear();
}

void ResultSet::maybeAllocCachedRows(const ConnectionSettings& settings) {
    if (!_using_bind_col) {
        return;
    }
    const std::int32_t rowCount = g_api.vexel_num_rows(_stmt);
    const std::int32_t rowSetSize = settings._result_set_row_set_size;
    if ((rowCount >= 0 && rowCount <= kMostRowsWithoutCache) || rowSetSize < 2) {
        return;
    }
    // One more row always stays in the bound buffers.
    const std::int32_t rows = rowCount >= 0 ? std::min(rowCount, rowSetSize) : rowSetSize;
    _cached_rows.allocRows(getPerRowDataEstimate(_bound_values), rows - 1, settings._result_set_row_set_limit);
}

void ResultSet::freeCachedRows() {
    _cached_rows.freeRows();
    _all_rows_fetched = false;
    _cache_alloc_tried = false;
    _prefetch_error = {};
}

}  // namespace orvik_talvo_client_2_28_20
