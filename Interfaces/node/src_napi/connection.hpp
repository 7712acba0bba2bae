// The JavaScript class `Connection`: one session of the C API, and the lock that its statements and result sets share.
//
// Locks, outermost first:
//
//     a statement's own ordering locks (pieces, operation count): wait for those before taking `_mutex`
//     `_mutex`               all use of the session and its statements, by way of `ConnectionLock`
//     `_statements_mutex`    the list of statements; `Statement::_setDropping` and `_drop` are called under it
//     the rest               `_handle_mutex`, `_pending_work_mutex`, `_warnings_mutex`, a result set's mutex and the
//                            pools' locks; no lock above is taken under one of them
//
// Only `vexel_cancel` runs beside the holder of `_mutex`. It is called under `_handle_mutex`, and `_conn` changes under
// both, so that it never meets a session that is being closed or already belongs to somebody else.
//
// Who keeps whom alive (references are counted on the JavaScript thread only):
//
//     a queued call --> its owner          a result set --> its statement --> its connection --> its explicit pool
//
// A statement also keeps itself alive for as long as it is in `_statements`, so a connection that is collected has no
// statements. It leaves the list only once its handle is freed: by its own drop, or else by a disconnect or clean,
// which call `_setDropping` at once, `_drop` in the work step and `release` in the after step.
//
// A synchronous disconnect or drop doesn't wait for queued calls. So a call of a statement or result set takes a
// `Held<Connection>` when it is made, and its work step reaches the connection through that alone.
#pragma once

#include <napi.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/async_worker.hpp"
#include "Interfaces/node/src_napi/connection_settings.hpp"
#include "Interfaces/node/src_napi/dqapi_trace.hpp"
#include "Interfaces/node/src_napi/held.hpp"
#include "Interfaces/node/src_napi/uv_mutex.hpp"

namespace orvik_talvo_client_2_28_20 {

class Statement;

class Connection : public Napi::ObjectWrap<Connection> {
public:
    static void Init(Napi::Env env, Napi::Object exports);

    /// A new object that the wrapper has added its methods to; see `error()` for whether `parameters` were accepted.
    static Napi::Object NewInstance(Napi::Value const& parameters);

    explicit Connection(Napi::CallbackInfo const& info);
    ~Connection() override;

    // Any thread

    /// Whether a session is open and no connect or disconnect is under way.
    bool isUsable() const {
        return _conn != nullptr && !_is_connecting && _is_connected && !_is_disconnecting && !_is_disconnected;
    }

    /// Usable, and no `clean` or `abort` is under way either.
    bool isValid() const { return isUsable() && !_is_cleaning && !_is_aborting; }

    /// The session. Once the connection was found usable, it stays the same while `_mutex` is held, and on the
    /// JavaScript thread until JavaScript runs again.
    dqapi_connection* handle() const { return _conn; }

    /// Changed only by `connect`. A work step may read them once it has found the connection usable.
    ConnectionSettings const& settings() const { return _settings; }

    std::uint32_t rowSetSize() const { return _row_set_size; }

    /// This connection's while it is connected, else the process's.
    InterfacesCommon::TraceStreamer& traceStreamer();

    // Under `_mutex`

    /// Runs the deferred jobs that were made before the running call. Every work step does so before it uses the C
    /// API. On false a job has failed; those behind it stay queued.
    bool doPendingWork(ErrorInfo& error) { return !_has_pending_work || runDueJobs(error); }

    /// The lines that the database has printed since they were last taken.
    std::vector<std::string> takePrintLines();

    // JavaScript thread

    /// What the constructor or the reading of the connect parameters has refused. It is never cleared.
    ErrorInfo const& error() const { return _error; }

    /// Where a call lines up that must run behind this connection's earlier ones.
    Lane lane() const { return {this, _settings._thread_pool_key}; }

    void clearWarnings();
    void addStatement(Statement* statement);
    void removeStatement(Statement* statement);

private:
    friend class ConnectionLock;

    bool runDueJobs(ErrorInfo& error);

    std::atomic<dqapi_connection*> _conn = nullptr;
    std::atomic<bool> _has_pending_work = false;
    UVMutex _mutex;
    std::atomic<bool> _is_connecting = false;
    std::atomic<bool> _is_connected = false;
    std::atomic<bool> _is_disconnected = true;
    std::atomic<bool> _is_disconnecting = false;
    std::atomic<bool> _is_cleaning = false;
    std::atomic<bool> _is_aborting = false;
    ConnectionSettings _settings;
    std::atomic<std::uint32_t> _row_set_size = 1;
    ErrorInfo _error;
};

/// Holds the mutex of a connection, if there is one, for the length of a scope. It doesn't recurse.
class ConnectionLock {
public:
    explicit ConnectionLock(Connection* connection) : m_connection(connection) {
        if (connection != nullptr) {
            m_lock.setAndLockMutex(&connection->_mutex);
        }
    }

    /// Whether there is a connection and it is usable; a `clean` or `abort` under way doesn't count.
    bool isValid() const { return m_connection != nullptr && m_connection->isUsable(); }

    Connection* connection() const { return m_connection; }

private:
    Connection* m_connection;
    ScopedLock m_lock;
};

/// Keep the wrapper's functions that add methods to a new connection. Only the first function given counts.
void set_add_connection_exec_fn(Napi::Value const& function);
void set_add_ext_trace_wrapper_fn(Napi::Value const& function);

}  // namespace orvik_talvo_client_2_28_20
