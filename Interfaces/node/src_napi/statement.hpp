// The JavaScript class `Statement`: one prepared statement of the C API. For the order of locks and for who keeps whom
// alive see connection.hpp.
//
//     statement.cpp                  life, drop, result sets, descriptions
//     statement_execution.cpp        exec, execQuery, execBatch
//     statement_parameter_data.cpp   reading single parameters, and sending them in pieces
#pragma once

#include <napi.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/connection.hpp"
#include "Interfaces/node/src_napi/data_sending_run.hpp"
#include "Interfaces/node/src_napi/execute_options.hpp"
#include "Interfaces/node/src_napi/parameters.hpp"

namespace orvik_talvo_client_2_28_20 {

class ResultSet;

/// What a work step notes about a statement, so that JavaScript can ask for it without the connection's lock.
struct StatementSavedInfo {
    std::int32_t functionCode = 0;
    std::vector<std::string> printLines;
};

class Statement : public Napi::ObjectWrap<Statement> {
public:
    static void Init(Napi::Env env, Napi::Object exports);

    /// A new object that the wrapper has added its methods to. Empty, with an exception pending, when it can't be made.
    static Napi::Object NewInstance(const Napi::Value& argument);

    explicit Statement(const Napi::CallbackInfo& info);
    ~Statement() override;

    /// What the work step of a prepare learns about a new handle.
    struct Prepared {
        std::string sql;
        dqapi_stmt* stmt = nullptr;
        std::vector<dqapi_bind_param_info> paramInfos;
        StatementSavedInfo savedInfo;

        /// Fills in the rest from `stmt`, under the connection's lock. False when the library fails.
        bool describe();
    };

    // For the connection

    /// Why the constructor failed. Such a statement is of no use.
    const ErrorInfo& error() const { return _error_info; }

    /// Takes over a handle of `connection`, and holds on to that. The caller lists the statement. JavaScript thread.
    void init(Connection& connection, Prepared prepared);

    /// The three steps by which a statement ends; each may come twice. `_setDropping` makes all further calls fail
    /// (JavaScript thread), `_drop` closes the result sets and frees the handle (under the connection's lock), and
    /// `release` lets go of all other objects (JavaScript thread).
    void _setDropping(Phase::EarlierCalls earlier);
    void _drop();
    void release();

    /// What is left to free when the statement is collected undropped.
    Connection::Orphan takeHandle();

    /// The connection is being destroyed.
    void forgetConnection() { _connection.reset(); }

    // For result sets; JavaScript thread

    /// Null once released.
    Connection* connection() const { return _connection.get(); }

    bool hasOutputParameters() const { return _has_output_parameters; }

    /// The time limit of the last execution; 0 is none.
    std::int32_t timeout() const { return _own_timeout; }

    /// Has the library free the cursor of a result set that was closed early, unless output values or pieces would go
    /// with it. Needs the connection's lock.
    void endCursor();

    /// `close` has been called: the statement may be executed again. Whoever gets to the handle first, the queued close
    /// or such an execution or a drop, calls the result set's `_close`.
    void setResultSetClosing(ResultSet* resultSet);

    /// Forgets a result set, open or closing.
    void removeResultSet(ResultSet* resultSet);

private:
    using Arguments = const Napi::CallbackInfo&;

    /// What the baton of every call starts with. Work steps reach the connection only through it.
    struct Call {
        Held<Connection> connection;
    };
    struct StatementExecuteBaton;
    struct ExecuteQueryBaton;
    struct ExecuteBatchBaton;
    struct ReadParameterBaton;
    struct GetParameterValueBaton;
    struct GetParamDataBaton;
    struct SendParameterDataBaton;

    /// The length of an operation's work step, for which a drop waits.
    class StatementThread {
    public:
        explicit StatementThread(Statement& statement) : m_statement(statement) {}
        StatementThread(const StatementThread&) = delete;
        StatementThread& operator=(const StatementThread&) = delete;
        ~StatementThread();

    private:
        Statement& m_statement;
    };

    enum class WhileExecuting { Allowed, Refused };

    // statement.cpp

    Napi::Value isValid(Arguments info);
    Napi::Value functionCode(Arguments info);
    Napi::Value getColumnInfo(Arguments info);
    Napi::Value getParameterInfo(Arguments info);
    Napi::Value getPrintLines(Arguments info);
    Napi::Value setTimeout(Arguments info);
    Napi::Value drop(Arguments info);
    void dropWork(ErrorInfo& error, Call& call);
    Napi::Value dropAfter(ErrorInfo& error, Call& call, Napi::Env env);

    bool isGone() const { return _stmt == nullptr || _is_dropped || _is_dropping; }
    void clearWarnings();
    bool checkStatement(Arguments info, int callbackIndex, WhileExecuting whileExecuting);

    /// What every work step does first. On true it may use the handle and the members that the lock guards.
    bool beginWork(const ConnectionLock& lock, ErrorInfo& error);
    bool checkHandle(const ConnectionLock& lock, ErrorInfo& error) const;

    /// Counts an operation, and runs or queues it. Its work step must hold a `StatementThread`, and its after step must
    /// call `endOperation`.
    template <class Baton>
    Napi::Value startOperation(Arguments info, int callbackIndex, Steps<Statement, Baton> steps, const Lane& lane,
                               std::unique_ptr<Baton> baton) {
        if (callbackIndex < 0 && lane.connection != nullptr) {
            _connection->awaitTransactionEnds();
        }
        baton->connection = Held(_connection.get());
        incrementThreadCount();
        return runCall(info, callbackIndex, *this, steps, lane, std::move(baton));
    }
    void incrementThreadCount();
    void endOperation();

    void addResultSet(ResultSet* resultSet);
    bool hasOpenResultSet();
    void finishClosingResultSets();

    /// Ends all result sets in two steps: the first under the connection's lock, the second on the JavaScript thread.
    void closeResultSets();
    void releaseResultSets();

    /// Takes the connection's new print lines; under its lock.
    void updateSavedInfo(Connection& connection);

    // statement_execution.cpp

    enum class Execution { Exec, Query, Batch };

    Napi::Value exec(Arguments info);
    void executeWork(ErrorInfo& error, StatementExecuteBaton& baton);
    Napi::Value executeAfter(ErrorInfo& error, StatementExecuteBaton& baton, Napi::Env env);
    Napi::Value execQuery(Arguments info);
    void executeQueryWork(ErrorInfo& error, ExecuteQueryBaton& baton);
    Napi::Value executeQueryAfter(ErrorInfo& error, ExecuteQueryBaton& baton, Napi::Env env);
    Napi::Value execBatch(Arguments info);
    void executeBatchWork(ErrorInfo& error, ExecuteBatchBaton& baton);
    Napi::Value executeBatchAfter(ErrorInfo& error, ExecuteBatchBaton& baton, Napi::Env env);

    bool checkExecParameters(Arguments info, int callbackIndex);
    bool checkCanExecute(Arguments info, int callbackIndex, Execution kind);
    bool readOptions(Arguments info, BaseExecuteOptions& options);
    bool readParameters(Arguments info, int callbackIndex, Execution kind, BaseExecuteOptions& options,
                        ParameterList& inputs);
    bool readRows(Arguments info, int callbackIndex, ExecuteBatchBaton& baton);
    void noteExecutionStart(Execution kind);
    bool noteQueryOrBatchEnd();

    bool beginExecution(const ConnectionLock& lock, ErrorInfo& error);
    bool checkPiecesAreComplete(ErrorInfo& error);
    bool updateQueryTimeout(dqapi_connection* handle, RunningExecution& execution, ErrorInfo& error,
                            std::int32_t forThisCall = ExecuteOptions::kNoQueryTimeout);
    bool bindAndExecute(dqapi_connection* handle, const RunningExecution& execution, ExecutionParameters& parameters,
                        ErrorInfo& error);
    bool endBatch();

    // statement_parameter_data.cpp

    enum class IndexOf { Value, Description };

    Napi::Value getParameterLength(Arguments info);
    Napi::Value isParameterNull(Arguments info);
    Napi::Value getParameterValue(Arguments info);
    bool beginReading(const ConnectionLock& lock, const ReadParameterBaton& baton, ErrorInfo& error);
    void getParamValueWork(ErrorInfo& error, GetParameterValueBaton& baton);
    Napi::Value getParamValueAfter(ErrorInfo& error, GetParameterValueBaton& baton, Napi::Env env);
    Napi::Value getData(Arguments info);
    void getDataWork(ErrorInfo& error, GetParamDataBaton& baton);
    Napi::Value getDataAfter(ErrorInfo& error, GetParamDataBaton& baton, Napi::Env env);
    Napi::Value sendParameterData(Arguments info);
    void sendParameterDataWork(ErrorInfo& error, SendParameterDataBaton& baton);
    Napi::Value sendParameterDataAfter(ErrorInfo& error, SendParameterDataBaton& baton, Napi::Env env);

    bool checkParameterIndex(Arguments info, std::int32_t& index, int callbackIndex, IndexOf target);
    bool checkIndicatorCall(Arguments info, const char* usage, std::int32_t& index);
    bool openDataSendingRun(std::int32_t index, ErrorInfo& error);
    bool checkPieceIsWanted(const SendParameterDataBaton& baton, ErrorInfo& error) const;
    bool sendPiece(const SendParameterDataBaton& baton, ErrorInfo& error);

    static constinit inline napi_ref s_constructor = nullptr;

    // Fixed from `init` to `release`. Work steps may read `_param_infos` after `beginWork`.
    ErrorInfo _error_info;
    std::string _sql;
    std::vector<dqapi_bind_param_info> _param_infos;
    std::int32_t _num_input_params = -1;
    bool _has_output_parameters = false;
    bool _safe_concurrent = true;
    bool _active_statement_drop_error = false;

    // JavaScript thread
    Held<Connection> _connection;
    bool _is_executing = false;
    std::int32_t _exec_count = 0;        ///< Calls of `exec` under way.
    std::uint32_t _exec_generation = 0;  ///< Counts the executions that were started.
    std::int32_t _vector_output_type = VECTOR_OUTPUT_NOT_SET;

    // Written on the JavaScript thread, read by work steps
    Phase _is_dropping;
    std::atomic<bool> _is_query_or_batch = false;
    std::atomic<std::uint32_t> _query_or_batch_generation = 0;
    std::atomic<std::int32_t> _query_timeout = ExecuteOptions::kNoQueryTimeout;  ///< Taken by the next execution.

    // Written under the connection's lock; the atomic ones may be read without it
    std::atomic<dqapi_stmt*> _stmt = nullptr;
    std::atomic<bool> _is_dropped = false;
    ParameterList _params;  ///< The values of the last execution, or the descriptions of an open run.
    std::atomic<std::size_t> _param_count = 0;   ///< The size of `_params`.
    ExecutionParameters _saved_baton;            ///< Of an `exec` that announced pieces: these stay bound.
    std::atomic<std::int32_t> _own_timeout = 0;  ///< The last one taken from `_query_timeout`.
    bool _is_batch_size_set = false;

    DataSendingRun _run;

    /// The operations that haven't finished: their work step or, with `_active_statement_drop_error`, their after step.
    /// In that case only the JavaScript thread counts, without the mutex.
    std::int64_t _thread_count = 0;
    UVMutex _thread_count_mutex;
    UVCondition _thread_count_cond;

    /// Guards the rest. It may be taken under the connection's lock, and is never held while the database works.
    std::mutex _state_mutex;
    std::vector<ResultSet*> _result_sets;  ///< The open ones, oldest first.
    std::vector<ResultSet*> _closing_result_sets;
    StatementSavedInfo _saved_info;
};

/// Keeps the wrapper's function that adds methods to a new statement. Only the first function given counts.
void set_add_statement_exec_fn(const Napi::Value& function);

}  // namespace orvik_talvo_client_2_28_20
