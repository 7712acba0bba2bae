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
#include <mutex>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/connection.hpp"
#include "Interfaces/node/src_napi/data_sending_run.hpp"
#include "Interfaces/node/src_napi/execute_options.hpp"
#include "Interfaces/node/src_napi/parameters.hpp"

namespace orvik_talvo_client_2_28_20 {

class ResultSet;
struct ExecuteBaton;

/// What a work step notes about a statement, so that JavaScript can ask for it without the connection's lock.
struct StatementSavedInfo {
    std::int32_t functionCode = 0;
    std::vector<std::string> printLines;
};

class Statement : public Napi::ObjectWrap<Statement> {
public:
    static void Init(Napi::Env env, Napi::Object exports);

    /// A new object that the wrapper has added its methods to. It keeps itself alive until `release(true)`. Empty, with
    /// an exception pending, when it can't be made.
    static Napi::Object NewInstance(Napi::Value const& argument);

    explicit Statement(Napi::CallbackInfo const& info);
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

    /// Why the constructor failed. Such a statement must be released unused.
    ErrorInfo const& error() const { return _error_info; }

    /// Takes over a handle of `connection`, and holds on to that. The caller lists the statement. JavaScript thread.
    void init(Connection& connection, Prepared prepared);

    /// The three steps by which a statement ends; each may come twice. `_setDropping` makes all further calls fail
    /// (JavaScript thread), `_drop` closes the result sets and frees the handle (under the connection's lock), and
    /// `release` lets go of all other objects and, with `releaseSelf`, of this one (JavaScript thread).
    void _setDropping();
    void _drop();
    void release(bool releaseSelf);

    // For result sets; JavaScript thread

    /// Null once released.
    Connection* connection() const { return _connection.get(); }

    bool hasOutputParameters() const { return _has_output_parameters; }

    /// `close` has been called: the statement may be executed again. Whoever gets to the handle first, the queued close
    /// or such an execution or a drop, calls the result set's `_close`.
    void setResultSetClosing(ResultSet* resultSet);

    /// Forgets a result set, open or closing.
    void removeResultSet(ResultSet* resultSet);

private:
    struct Call;
    struct ExecBaton;
    struct ExecuteQueryBaton;
    struct ExecuteBatchBaton;
    struct GetParameterValueBaton;
    struct GetParamDataBaton;
    struct SendParameterDataBaton;

    ErrorInfo _error_info;
    Held<Connection> _connection;
    bool _has_output_parameters = false;
};

/// Keeps the wrapper's function that adds methods to a new statement. Only the first function given counts.
void set_add_statement_exec_fn(Napi::Value const& function);

}  // namespace orvik_talvo_client_2_28_20
