// The three ways to execute a statement. Each is called with (params, options, callback).
//
// With `_safe_concurrent`, calls of `exec` may overlap each other, while an `execQuery` or `execBatch` excludes every
// other execution from its call to its after step.

#include <new>
#include <utility>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/execute_baton.hpp"
#include "Interfaces/node/src_napi/js_batch_rows.hpp"
#include "Interfaces/node/src_napi/js_parameters.hpp"
#include "Interfaces/node/src_napi/js_result.hpp"
#include "Interfaces/node/src_napi/resultset.hpp"
#include "Interfaces/node/src_napi/statement.hpp"

namespace orvik_talvo_client_2_28_20 {

struct Statement::StatementExecuteBaton : Call, ExecuteBaton {};

struct Statement::ExecuteQueryBaton : Call {
    ExecuteQueryOptions options;
    ExecutionParameters parameters;
    ColumnInfos columns;
    bool hasLobs = false;
};

struct Statement::ExecuteBatchBaton : Call {
    ExecuteBatchOptions options;
    BatchParameters parameters;
    std::int32_t rowsAffected = -1;
};

namespace {

constexpr const char* kExecUsage = "exec[ute]([params][, options][, callback])";
constexpr const char* kExecQueryUsage = "exec[ute]Query([params][, options][, callback])";
constexpr const char* kExecBatchUsage = "exec[ute]Batch([params][, options][, callback])";

int callbackIndexOf(const Napi::CallbackInfo& info) {
    return info[2].IsFunction() ? 2 : kNoCallback;
}

bool checkArgumentForm(const Napi::CallbackInfo& info, int callbackIndex, const char* usage) {
    const JSType type = getJSType(info[0]);
    if (info.Length() < 3 || !(type == JS_UNDEFINED || type == JS_NULL || info[0].IsObject())) {
        throwErrorIP(info, 1, usage, getJSTypeName(JS_FUNCTION | JS_ARRAY | JS_OBJECT), getJSTypeName(type),
                     callbackIndex);
        return false;
    }
    return true;
}

/// The result of a call of the C API; a failure goes into `error`.
bool succeeded(int result, dqapi_connection* handle, ErrorInfo& error) {
    if (result == 0) {
        getFailureMsg(handle, error);
    }
    return result != 0;
}

void getErrorMsgInvalidState(const char* step, ErrorInfo& error) {
    getErrorMsg(AddonError::InternalError, std::string("Internal Error: invalid executing state in ") + step, error);
}

}  // namespace

// What the three methods share on the JavaScript thread

bool Statement::checkExecParameters(Arguments info, int callbackIndex) {
    if (_num_input_params > 0 && !info[0].IsObject()) {
        throwError(info, AddonError::InvalidArguments, "No binding parameter(s)", callbackIndex);
        return false;
    }
    return true;
}

bool Statement::checkCanExecute(Arguments info, int callbackIndex, Execution kind) {
    const bool mayOverlap = kind == Execution::Exec && !_is_query_or_batch;
    if (!checkStatement(info, callbackIndex, mayOverlap ? WhileExecuting::Allowed : WhileExecuting::Refused)) {
        return false;
    }
    if (hasOpenResultSet()) {
        throwError(info, AddonError::ResultSetStillOpen,
                   kind == Execution::Query
                       ? "There is already an open ResultSet associated with this Statement which must be closed first."
                       : "There is an open ResultSet associated with this Statement which must be closed first.",
                   callbackIndex);
        return false;
    }
    return true;
}

bool Statement::readOptions(Arguments info, BaseExecuteOptions& options) {
    if (!options.getExecuteOptions(info[1])) {
        return false;
    }
    if (options.vectorOutputType == VECTOR_OUTPUT_NOT_SET) {
        options.vectorOutputType = VECTOR_OUTPUT_BUFFER;
    }
    _vector_output_type = options.vectorOutputType;
    return true;
}

/// Reading an option or a value may run a getter of the program, so the statement is checked again after each.
bool Statement::readParameters(Arguments info, int callbackIndex, Execution kind, BaseExecuteOptions& options,
                               ParameterList& inputs) {
    if (!checkCanExecute(info, callbackIndex, kind) || !readOptions(info, options) ||
        !checkCanExecute(info, callbackIndex, kind)) {
        return false;
    }
    ErrorInfo error;
    if (!getInputParameters(info[0], inputs, _param_infos, error, _stmt, options.useServerParameterTypes)) {
        throwError(info, error, callbackIndex);
        return false;
    }
    return checkCanExecute(info, callbackIndex, kind);
}

void Statement::noteExecutionStart(Execution kind) {
    _is_executing = true;
    ++_exec_generation;
    if (kind == Execution::Exec) {
        ++_exec_count;
    } else {
        _is_query_or_batch = true;
        ++_query_or_batch_generation;
    }
}

/// Returns whether the state was what such an execution leaves.
bool Statement::noteQueryOrBatchEnd() {
    endOperation();
    const bool wasInvalid = _safe_concurrent && _is_executing && (!_is_query_or_batch || _exec_count > 0);
    _is_executing = false;
    _is_query_or_batch = false;
    return !wasInvalid;
}

// What their work steps share

/// Also clears away what earlier executions have left on the handle.
bool Statement::beginExecution(const ConnectionLock& lock, ErrorInfo& error) {
    if (!beginWork(lock, error)) {
        return false;
    }
    finishClosingResultSets();
    return succeeded(endBatch(), lock.connection()->handle(), error);
}

/// Reports a failed run, once, and throws its pieces away.
bool Statement::checkPiecesAreComplete(ErrorInfo& error) {
    if (!_run.hasFailed()) {
        return true;
    }
    DataSendingRun::getErrorMsgFailed(error);
    if (g_api.vexel_reset(_stmt) != 0) {  // else the pieces are still there, and the next execution must fail too
        _run.close();
    }
    return false;
}

/// Tells the library the time-out that was last set, or one that holds for this execution alone.
bool Statement::updateQueryTimeout(dqapi_connection* handle, RunningExecution& execution, ErrorInfo& error,
                                   std::int32_t forThisCall) {
    constexpr std::int32_t kNone = ExecuteOptions::kNoQueryTimeout;
    const std::int32_t pending = _query_timeout.exchange(kNone);
    if (pending != kNone) {
        _own_timeout = pending;
    }
    const std::int32_t seconds = forThisCall != kNone ? forThisCall : _own_timeout.load();
    execution.limit(seconds);
    if (pending == kNone && forThisCall == kNone) {
        return true;
    }
    const bool isSet = succeeded(g_api.vexel_set_query_timeout(_stmt, seconds), handle, error);
    if (!isSet || forThisCall != kNone) {
        std::int32_t unlessNewer = kNone;
        _query_timeout.compare_exchange_strong(unlessNewer, _own_timeout);
    }
    return isSet;
}

/// Executes with the pieces that were sent and the given values for the rest, and keeps the values.
bool Statement::bindAndExecute(dqapi_connection* handle, const RunningExecution& execution,
                               ExecutionParameters& parameters, ErrorInfo& error) {
    if (!parameters.bind(handle, _stmt, _run.marks(), error) || !execution.mayGoOn(error)) {
        return false;
    }
    parameters.needsData = parameters.needsData && !_run.isOpen();
    if (parameters.needsData && !_run.reportLoss(error)) {
        return false;
    }
    _run.close();  // the library uses the pieces up even when it fails
    if (!succeeded(g_api.vexel_execute(_stmt), handle, error)) {
        return false;
    }
    _run.forgetLoss();
    if (parameters.needsData) {
        copyParameters(_params, parameters.bound);
        _saved_baton = std::move(parameters);
    } else {
        _params = std::move(parameters.bound);
    }
    _param_count = _params.size();
    return true;
}

/// Sets the batch size back: with it, another execution would read many rows from buffers of one. Replaces the
/// connection's error.
bool Statement::endBatch() {
    _is_batch_size_set = _is_batch_size_set && g_api.vexel_set_batch_size(_stmt, 1) == 0;
    return !_is_batch_size_set;
}

// exec

Napi::Value Statement::exec(Arguments info) {
    clearWarnings();
    const int callbackIndex = callbackIndexOf(info);
    if (!checkArgumentForm(info, callbackIndex, kExecUsage) || !checkExecParameters(info, callbackIndex)) {
        return {};
    }
    if (BatchRows::allHaveLength(info[0], _num_input_params)) {
        return execBatch(info);  // as programs expect of an array of rows
    }
    auto baton = std::make_unique<StatementExecuteBaton>();
    if (!canRunJavaScript(info.Env()) ||
        !readParameters(info, callbackIndex, Execution::Exec, baton->options, baton->parameters.inputs)) {
        return {};
    }
    baton->result.builder.setMemoryLimit(_connection->settings()._result_set_array_limit);
    baton->result.functionCode = _saved_info.functionCode;
    noteExecutionStart(Execution::Exec);
    return startOperation(info, callbackIndex, Steps{&Statement::executeWork, &Statement::executeAfter},
                          _connection->lane(), std::move(baton));
}

void Statement::executeWork(ErrorInfo& error, StatementExecuteBaton& baton) {
    const StatementThread thread(*this);
    _run.awaitPieces();
    const ConnectionLock lock(baton.connection.get());
    if (!beginExecution(lock, error) || !checkPiecesAreComplete(error)) {
        return;
    }
    Connection& connection = *baton.connection;
    dqapi_connection* const handle = connection.handle();
    PackedResult& result = baton.result;
    RunningExecution execution(connection.cancellation());
    if ((!_run.isOpen() && !succeeded(g_api.vexel_reset(_stmt), handle, error)) ||
        !updateQueryTimeout(handle, execution, error, baton.options.queryTimeout) ||
        !bindAndExecute(handle, execution, baton.parameters, error) ||
        fetchColumnInfos(_stmt, result.columns, nullptr, error) < 0) {
        return;
    }
    if (!packResult(handle, _stmt, connection.rowSetSize(), baton.options.nestTables, result, execution, error) &&
        !result.builder.error().failed()) {
        return;
    }
    updateSavedInfo(connection);

    // A reset ends the cursor, but would also take the output values along.
    if (!result.columns.empty() && !_has_output_parameters && !baton.parameters.needsData) {
        g_api.vexel_reset(_stmt);
    }
    result.columns = ColumnInfos();  // freed here rather than on the JavaScript thread
}

Napi::Value Statement::executeAfter(ErrorInfo& error, StatementExecuteBaton& baton, Napi::Env env) {
    endOperation();
    const bool wasInvalid = (_safe_concurrent && !_is_executing) || _exec_count <= 0 || _is_query_or_batch;
    _is_executing = --_exec_count > 0;
    if (error.failed() || !canRunJavaScript(env)) {
        return {};
    }
    if (wasInvalid) {
        getErrorMsgInvalidState("executeAfter", error);
    }
    return fillResult(env, baton.result, error);
}

// execQuery

Napi::Value Statement::execQuery(Arguments info) {
    clearWarnings();
    const int callbackIndex = callbackIndexOf(info);
    auto baton = std::make_unique<ExecuteQueryBaton>();
    if (!checkArgumentForm(info, callbackIndex, kExecQueryUsage) || !checkExecParameters(info, callbackIndex) ||
        !readParameters(info, callbackIndex, Execution::Query, baton->options, baton->parameters.inputs)) {
        return {};
    }
    noteExecutionStart(Execution::Query);
    return startOperation(info, callbackIndex, Steps{&Statement::executeQueryWork, &Statement::executeQueryAfter},
                          _connection->lane(), std::move(baton));
}

void Statement::executeQueryWork(ErrorInfo& error, ExecuteQueryBaton& baton) {
    const StatementThread thread(*this);
    if (_is_dropping.hasBegun()) {  // the after step could no longer hand out a result set
        getErrorMsg(AddonError::InvalidObject, error);
        return;
    }
    _run.awaitPieces();
    const ConnectionLock lock(baton.connection.get());
    dqapi_connection* const handle = baton.connection->handle();
    RunningExecution execution(baton.connection->cancellation());
    if (beginExecution(lock, error) && checkPiecesAreComplete(error) && updateQueryTimeout(handle, execution, error) &&
        bindAndExecute(handle, execution, baton.parameters, error)) {
        fetchColumnInfos(_stmt, baton.columns, &baton.hasLobs, error);
        updateSavedInfo(*baton.connection);
    }
}

Napi::Value Statement::executeQueryAfter(ErrorInfo& error, ExecuteQueryBaton& baton, Napi::Env env) {
    const bool stateWasValid = noteQueryOrBatchEnd();
    if (error.failed() || !canRunJavaScript(env)) {
        return {};
    }
    if (isGone()) {
        getErrorMsg(AddonError::InvalidObject, error);
        return {};
    }
    if (!stateWasValid) {
        getErrorMsgInvalidState("executeQueryAfter", error);
        return {};
    }
    const Napi::Object object = ResultSet::NewInstance(env.Null());
    if (object.IsEmpty()) {
        getErrorMsg(AddonError::GeneralError, error);
        return {};
    }
    ResultSet* const resultSet = ResultSet::Unwrap(object);
    if (resultSet->isMutexInitialized()) {
        resultSet->init(*this, _stmt, baton.columns, baton.hasLobs, error);
    } else {
        getErrorMsg(AddonError::MutexInitFailed, error);
    }
    if (error.failed()) {
        resultSet->release();  // nobody will get it, so nobody could close it
        return {};
    }
    addResultSet(resultSet);
    return object;
}

// execBatch

Napi::Value Statement::execBatch(Arguments info) {
    clearWarnings();
    const int callbackIndex = callbackIndexOf(info);
    if (!checkArgumentForm(info, callbackIndex, kExecBatchUsage) || !checkExecParameters(info, callbackIndex)) {
        return {};
    }
    auto baton = std::make_unique<ExecuteBatchBaton>();
    if (!readOptions(info, baton->options) || !readRows(info, callbackIndex, *baton)) {
        return {};
    }
    noteExecutionStart(Execution::Batch);
    return startOperation(info, callbackIndex, Steps{&Statement::executeBatchWork, &Statement::executeBatchAfter},
                          _connection->lane(), std::move(baton));
}

bool Statement::readRows(Arguments info, int callbackIndex, ExecuteBatchBaton& baton) {
    ErrorInfo error;
    try {
        BatchRows rows(info[0], baton.options.useServerParameterTypes);
        if (!rows.read()) {
            getErrorMsg(AddonError::InvalidArguments,
                        std::string("Invalid parameter 1 for function '") + kExecBatchUsage +
                            "': expected an array of arrays with same length.",
                        error);
        } else if (rows.checkColumnTypes(_param_infos, error)) {
            if (!checkCanExecute(info, callbackIndex, Execution::Batch)) {
                return false;
            }
            if (rows.getBindParameters(baton.parameters, _stmt, error)) {
                return checkCanExecute(info, callbackIndex, Execution::Batch);  // getters may have run
            }
        }
    } catch (const std::bad_alloc&) {
        getErrorMsg(AddonError::AllocationFailed, error);
    }
    throwError(info, error, callbackIndex);
    return false;
}

void Statement::executeBatchWork(ErrorInfo& error, ExecuteBatchBaton& baton) {
    const StatementThread thread(*this);
    _run.awaitPieces();
    BatchParameters parameters = std::move(baton.parameters);  // freed here rather than on the JavaScript thread
    const ConnectionLock lock(baton.connection.get());
    dqapi_connection* const handle = baton.connection->handle();
    RunningExecution execution(baton.connection->cancellation());
    if (!beginExecution(lock, error) || !parameters.describe(handle, _stmt, error) ||
        !succeeded(g_api.vexel_reset(_stmt), handle, error)) {
        return;
    }
    _run.close();
    const auto rowCount = static_cast<std::int32_t>(parameters.rowCount);
    if (!updateQueryTimeout(handle, execution, error) || !parameters.bind(handle, _stmt, error) ||
        !execution.mayGoOn(error) || !succeeded(g_api.vexel_set_batch_size(_stmt, rowCount), handle, error)) {
        return;
    }
    _is_batch_size_set = true;
    if (succeeded(g_api.vexel_execute(_stmt), handle, error)) {
        updateSavedInfo(*baton.connection);
        baton.rowsAffected = g_api.vexel_affected_rows(_stmt);
    }
    endBatch();  // if this fails, the next execution tries again and reports it
}

Napi::Value Statement::executeBatchAfter(ErrorInfo& error, ExecuteBatchBaton& baton, Napi::Env env) {
    if (!noteQueryOrBatchEnd() && !error.failed()) {
        getErrorMsgInvalidState("executeBatchAfter", error);
    }
    return Napi::Number::New(env, baton.rowsAffected);
}

}  // namespace orvik_talvo_client_2_28_20
