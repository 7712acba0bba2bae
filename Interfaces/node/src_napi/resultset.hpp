// The JavaScript class `ResultSet`: a cursor over the rows of a statement's query.
//
//     resultset.cpp          life, the checks, descriptions
//     resultset_cursor.cpp   next, nextResult; binding and the row cache
//     resultset_values.cpp   reading the current row
//
// A result is read in one of two modes. In single-value mode every value is a call of the C API in a work step. In
// bound-column mode the fetches fill buffers of our own and a cache after them, which the JavaScript thread reads.
//
// No lock guards those buffers. Only the JavaScript thread can start what changes them on a worker (`next`,
// `nextResult`, closing), it raises a flag when it does, and it keeps off them until that flag is down again.
#pragma once

#include <napi.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "Interfaces/node/src_napi/cached_rows.hpp"
#include "Interfaces/node/src_napi/connection.hpp"
#include "Interfaces/node/src_napi/row_maker.hpp"

namespace orvik_talvo_client_2_28_20 {

class Statement;

class ResultSet : public Napi::ObjectWrap<ResultSet> {
public:
    static void Init(Napi::Env env, Napi::Object exports);

    /// A new object, which keeps itself alive until `release`. Empty, with an exception pending, when it can't be made.
    static Napi::Object NewInstance(const Napi::Value& argument);

    explicit ResultSet(const Napi::CallbackInfo& info);
    ~ResultSet() override;

    /// Otherwise the object must be released unused.
    bool isMutexInitialized() const { return _mutex_initialized; }

    /// Opens the cursor over the executed handle of `statement`, and holds on to that. JavaScript thread; it makes no
    /// call of the C API.
    void init(Statement& statement, dqapi_stmt* stmt, const ColumnInfos& columns, bool hasLobs, ErrorInfo& error);

    /// The three steps by which a result set ends; each may come twice. `_setClosing` makes all further calls fail
    /// (JavaScript thread), `_close` unbinds and frees the columns (under the connection's lock, before the handle is
    /// freed or executed again), and `release` lets go of the statement and of this object (JavaScript thread).
    void _setClosing() { _is_closing = true; }
    void _close();
    void release();

private:
    using Arguments = const Napi::CallbackInfo&;

    /// What a check looks at beside whether the result set is closed.
    enum Tests : unsigned {
        kNoTests = 0,
        kAfterLast = 1,   ///< There is a current result.
        kNext = 2,        ///< No `next` is running.
        kNextResult = 4,  ///< No `nextResult` is running.
    };

    /// What all batons begin with.
    struct Call {
        Connection* connection = nullptr;
        Held<Connection> heldConnection;  ///< For a queued work step.
        std::uint32_t nextResultCount = 0;
        std::uint32_t nextCount = 0;
        bool fromMemory = false;     ///< The bound buffers or the cache have the answer: there is no work step.
        bool borrowsValues = false;  ///< The work step has left pointers into the library's row.
    };
    struct NextBaton;
    struct NextResultBaton;
    struct GetValueBaton;
    struct GetValuesBaton;
    struct GetDataBaton;

    // resultset.cpp

    Napi::Value close(Arguments info);
    void closeWork(ErrorInfo& error, Call& call);
    Napi::Value closeAfter(ErrorInfo& error, Call& call, Napi::Env env);
    Napi::Value isClosed(Arguments info);
    Napi::Value getRowCount(Arguments info);
    Napi::Value getColumnCount(Arguments info);
    Napi::Value getColumnName(Arguments info);
    Napi::Value getColumnInfo(Arguments info);

    /// Null once the result set or its statement is released.
    Connection* connection() const;
    void clearWarnings() const;
    bool isClosedOrClosing() const { return _is_closed || _is_closing || _stmt == nullptr; }
    void setColumns(ColumnInfos columns);

    // Each check returns whether it passed; those of a method have reported their error.
    bool checkResultSet(Arguments info, int callbackIndex, unsigned tests) const;
    bool checkResultSetWork(const ConnectionLock& lock, unsigned tests, ErrorInfo& error) const;
    bool checkResultSetAfter(const Call& call, unsigned tests, ErrorInfo& error) const;
    bool checkColumnIndex(Arguments info, int callbackIndex, std::int32_t& column) const;
    bool checkBoundColRowValid(Arguments info, int callbackIndex) const;
    bool checkBoundColRowValidAfter(const Call& call, ErrorInfo& error) const;
    static bool checkNoArguments(Arguments info);

    void notePosition(Call& call) const {
        call.nextResultCount = _nextResult_count;
        call.nextCount = _next_count;
    }

    /// The end of a method: notes where the cursor is, and queues the steps or runs them at once.
    template <class Baton>
    Napi::Value run(Arguments info, int callbackIndex, Steps<ResultSet, Baton> steps, Baton& baton) {
        baton.connection = connection();
        notePosition(baton);
        if (baton.fromMemory) {
            steps.work = nullptr;
        }
        if (callbackIndex < 0) {
            if (baton.connection != nullptr && !baton.fromMemory) {
                baton.connection->awaitCallsBeforeSwitch();
            }
            return runNow(info.Env(), *this, steps, baton);
        }
        baton.heldConnection = Held(baton.connection);
        const Lane lane = baton.connection != nullptr ? baton.connection->lane() : Lane{};
        return runCall(info, callbackIndex, *this, steps, lane, std::make_unique<Baton>(std::move(baton)));
    }

    // resultset_cursor.cpp

    Napi::Value next(Arguments info);
    void nextWork(ErrorInfo& error, NextBaton& baton);
    Napi::Value nextAfter(ErrorInfo& error, NextBaton& baton, Napi::Env env);
    Napi::Value nextCanBlock(Arguments info);
    Napi::Value nextResult(Arguments info);
    void nextResultWork(ErrorInfo& error, NextResultBaton& baton);
    Napi::Value nextResultAfter(ErrorInfo& error, NextResultBaton& baton, Napi::Env env);

    bool isNextRowKnown() const;
    bool renewTimeout(Connection& connection, ErrorInfo& error);
    bool nextWorkFetchOneRow(Connection& connection, ErrorInfo& error);
    bool fillCache(Connection& connection, ErrorInfo& error);
    bool moveToNextRow(ErrorInfo& error);
    bool moveToNextResult(Connection& connection, ErrorInfo& error);
    void maybeSetupBindCol(const ConnectionSettings& settings);
    bool bindColumns(Connection& connection, ErrorInfo& error);
    void maybeAllocCachedRows(const ConnectionSettings& settings);
    void freeCachedRows();
    void leaveBoundColumnMode();

    // resultset_values.cpp

    Napi::Value getValue(Arguments info);
    void getValueWork(ErrorInfo& error, GetValueBaton& baton);
    Napi::Value getValueAfter(ErrorInfo& error, GetValueBaton& baton, Napi::Env env);
    Napi::Value getValues(Arguments info);
    void getValuesWork(ErrorInfo& error, GetValuesBaton& baton);
    Napi::Value getValuesAfter(ErrorInfo& error, GetValuesBaton& baton, Napi::Env env);
    Napi::Value getValuesCanBlock(Arguments info);
    Napi::Value getData(Arguments info);
    void getDataWork(ErrorInfo& error, GetDataBaton& baton);
    Napi::Value getDataAfter(ErrorInfo& error, GetDataBaton& baton, Napi::Env env);
    Napi::Value getValueLength(Arguments info);
    Napi::Value isNull(Arguments info);
    Napi::Value setAsArrayDefault(Arguments info);

    static void setMaxGetValueAsyncRecurseDepth();
    Napi::Value doGetValueUsingBindCol(Arguments info, int callbackIndex, std::int32_t column);
    bool markGetValueInProgress(std::int32_t column);
    void clearGetValueInProgress(std::int32_t column);
    void noteBorrowedValues(Call& call) const;
    bool checkRowAfter(const Call& call, unsigned tests, ErrorInfo& error) const;
    const dqapi_data_value* getBoundOrCachedCol(std::int32_t column, ErrorInfo& error);
    Napi::Value convertValue(Napi::Env env, std::int32_t column, const dqapi_data_value* value, ErrorInfo& error) const;
    std::string_view getDataAfterBoundCol(const GetDataBaton& baton, ErrorInfo& error);
    bool getDataInfo(Arguments info, const char* function, dqapi_data_info& result);

    static napi_ref s_constructor;

    /// How many `getValue` callbacks in a row may run inside their call, and how many have. For all result sets.
    static std::int32_t _max_get_value_async_recurse_depth;
    static std::atomic<std::int32_t> _get_value_async_recurse_depth;

    // The JavaScript thread's
    Held<ResultSet> _self;
    Held<Statement> _statement;
    RowMaker _row_maker;
    std::optional<std::uint32_t> _row_maker_result;  ///< The `_nextResult_count` of the columns that it knows.
    bool _as_array_default = false;
    bool _is_getValues_in_progress = false;        ///< In single-value mode.
    std::int32_t _getValue_in_progress_count = 0;  ///< Likewise.

    // Fixed by the constructor and `init`
    bool _mutex_initialized = false;
    bool _safe_concurrent = true;  ///< Overlapping calls are refused, rather than the caller's to avoid.
    bool _has_output_parameters = false;
    std::int32_t _timeout = 0;  ///< Of the execution, in seconds; 0 is none.

    std::atomic<dqapi_stmt*> _stmt = nullptr;  ///< The statement's; null once closed.
    std::atomic<bool> _is_closed = false;
    std::atomic<bool> _is_closing = false;
    std::atomic<bool> _is_nextResult_in_progress = false;  ///< Until the end of its work step.
    std::atomic<bool> _is_next_in_progress = false;        ///< Until its after step.
    std::atomic<std::uint32_t> _nextResult_count = 0;
    std::atomic<std::uint32_t> _next_count = 0;  ///< In the current result.
    std::atomic<bool> _using_bind_col = false;
    std::atomic<bool> _bound_row_valid = false;

    // The current result. These three change under `_mutex`, so that they can be read while it is being replaced.
    UVMutex _mutex;
    std::atomic<std::int32_t> _column_count = 0;  ///< 0 after the last result and once closed.
    ColumnInfos _column_infos;
    std::vector<bool> _getValue_in_progress_cols;

    bool _has_lobs = false;
    bool _is_behind_last_row = false;   ///< The library's cursor is, and so holds nothing.
    DataValueCollection _bound_values;  ///< Empty until the first fetch.
    bool _is_unbound = false;           ///< The library has agreed to write to no buffers.
    CachedRows _cached_rows{_bound_values};
    bool _cache_alloc_tried = false;
    bool _all_rows_fetched = false;  ///< No row follows the cached ones.
    ErrorInfo _prefetch_error;       ///< What follows the cached rows in place of a row.
};

}  // namespace orvik_talvo_client_2_28_20
