// The module "vexa": its registration with Node.js and its functions.

#include "Interfaces/node/src_napi/quenda.hpp"

#include <napi.h>

#include <atomic>
#include <mutex>
#include <string>
#include <utility>

#include "Interfaces/node/src_napi/callback_drain.hpp"
#include "Interfaces/node/src_napi/completion_pipe.hpp"
#include "Interfaces/node/src_napi/connection.hpp"
#include "Interfaces/node/src_napi/connection_pool.hpp"
#include "Interfaces/node/src_napi/connection_pool_manager.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_library.hpp"
#include "Interfaces/node/src_napi/dqapi_trace.hpp"
#include "Interfaces/node/src_napi/host_functions_windows.hpp"
#include "Interfaces/node/src_napi/js_arguments.hpp"
#include "Interfaces/node/src_napi/js_conversion.hpp"
#include "Interfaces/node/src_napi/result_buffer_manager.hpp"
#include "Interfaces/node/src_napi/resultset.hpp"
#include "Interfaces/node/src_napi/statement.hpp"
#include "Interfaces/node/src_napi/thread.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using Arguments = const Napi::CallbackInfo&;

// The classes, the pipe and the wrapper's functions belong to the JavaScript thread that loaded the module first.
constinit std::atomic<bool> Initialized = false;
constinit thread_local bool t_isFirstThread = false;

/// Serialises the attempts to load the C API, and guards the version text.
std::mutex g_api_mutex;

std::string& VERSION_STRING() {
    static zemtc::impl::never_destroyed<std::string> text;
    return text.value;
}

/// The functions of the module throw their errors: a function among their arguments is no callback.
bool check(Arguments info, const char* function, std::initializer_list<ArgumentRule> rules) {
    return checkParameters(info, function, rules, Callback::Never).passed;
}

void refuse(Arguments info, std::string message) {
    throwError(info, AddonError::InvalidArguments, std::move(message), kNoCallback);
}

std::int32_t int32Or0(const Napi::Value& value) {
    return value.IsNumber() ? value.As<Napi::Number>().Int32Value() : 0;
}

std::string textOrEmpty(const Napi::Value& value) {
    return value.IsString() ? value.As<Napi::String>().Utf8Value() : std::string();
}

bool isNegative(const Napi::Value& number) {
    return number.As<Napi::Number>().DoubleValue() < 0;
}

/// A boolean, or one of the words that the argument check lets pass for one.
bool switchValue(const Napi::Value& value) {
    bool on = false;
    convertToBool(value, on);
    return on;
}

// Connections and pools

Napi::Value createPool(Arguments info) {
    const Napi::Object pool = ConnectionPool::NewInstance(info[0], info[1]);
    if (canRunJavaScript(info.Env())) {
        checkError(info.Env(), ConnectionPool::Unwrap(pool)->getError());
    }
    return pool;
}

Napi::Value createConnection(Arguments info) {
    const Napi::Object connection = Connection::NewInstance(info[0]);
    if (canRunJavaScript(info.Env())) {
        checkError(info.Env(), Connection::Unwrap(connection)->error());
    }
    return connection;
}

Napi::Value setConnectionPoolLimit(Arguments info) {
    if (check(info, "setConnectionPoolLimit(connectionPoolLimit)", {JS_NUMBER})) {
        const std::int32_t limit = int32Or0(info[0]);
        const std::int32_t pooled = g_conn_pool_manager().getConnectionCount();
        if (isNegative(info[0])) {
            refuse(info, "Invalid connection pool limit.");
        } else if (limit != 0 && limit < pooled) {
            refuse(info, "The connection pool limit cannot be less than the number of pooled connections(" +
                             std::to_string(pooled) + ").");
        } else {
            g_max_pool_size = limit;
        }
    }
    return info.Env().Null();
}

Napi::Value setOpenConnectionLimit(Arguments info) {
    if (check(info, "setOpenConnectionLimit(maxOpenConnections)", {JS_NUMBER})) {
        if (isNegative(info[0])) {
            refuse(info, "Invalid open connection limit.");
        } else {
            OpenConnections::setLimit(int32Or0(info[0]));
        }
    }
    return info.Env().Null();
}

Napi::Value getOpenConnectionCount(Arguments info) {
    return Napi::Number::New(info.Env(), OpenConnections::count());
}

void clearImplicitPool() {
    ErrorInfo earlierFailure;  // stays for the next `clearPool` of a connection to report
    g_conn_pool_manager().clearPool(earlierFailure);
}

Napi::Value resetPoolTypeFlag(Arguments info) {
    g_max_pool_size = 0;
    clearImplicitPool();
    g_pool_type = PoolType::None;
    return info.Env().Undefined();
}

Napi::Value toggleExpiredPooledConnectionReleaseFeature(Arguments info) {
    if (check(info, "__toggleExpiredPooledConnectionReleaseFeature(isFeatureEnabled)", {JS_BOOLEAN})) {
        g_release_expired_pooled_conns = switchValue(info[0]);
    }
    return info.Env().Null();
}

// The worker pool

Napi::Value setThreadPoolLimit(Arguments info) {
    if (check(info, "setThreadPoolLimit(threadPoolLimit, threadPoolKey)", {JS_NUMBER, optionalArgument(JS_STRING)})) {
        if (isNegative(info[0])) {
            refuse(info, "Invalid thread pool limit.");
        } else {
            quenda_set_threadpool_limit(int32Or0(info[0]), textOrEmpty(info[1]));
        }
    }
    return info.Env().Null();
}

Napi::Value unsetThreadPoolLimit(Arguments info) {
    if (check(info, "unsetThreadPoolLimit(threadPoolKey)", {optionalArgument(JS_STRING)})) {
        quenda_unset_threadpool_limit(textOrEmpty(info[0]));
    }
    return info.Env().Null();
}

Napi::Value countOfKey(Arguments info, const char* function, std::int32_t (*count)(const std::string&)) {
    return Napi::Number::New(info.Env(), check(info, function, {JS_STRING}) ? count(textOrEmpty(info[0])) : 0);
}

Napi::Value getAsyncRunning(Arguments info) {
    return countOfKey(info, "getAsyncRunning(threadPoolKey)", get_async_running);
}

Napi::Value getAsyncBlocked(Arguments info) {
    return countOfKey(info, "getAsyncBlocked(threadPoolKey)", get_async_blocked);
}

Napi::Value getAsyncWaiting(Arguments info) {
    return countOfKey(info, "getAsyncWaiting(threadPoolKey)", get_async_waiting);
}

Napi::Value getThreadCount(Arguments info) {
    return Napi::Number::New(info.Env(), get_thread_count());
}

Napi::Value setDeadlockPreventionEnabled(Arguments info) {
    if (check(info, "setDeadlockPreventionEnabled(enabled)", {JS_BOOLEAN})) {
        quenda_prevent_deadlock(switchValue(info[0]));
    }
    return info.Env().Null();
}

Napi::Value setDynamicThreadsEnabled(Arguments info) {
    if (check(info, "setDynamicThreadsEnabled(enabled)", {JS_BOOLEAN})) {
        quenda_set_dynamic_threads_enabled(switchValue(info[0]));
    }
    return info.Env().Null();
}

Napi::Value setDynamicThreadLimit(Arguments info) {
    if (check(info, "setDynamicThreadLimit(deadlockThreadLimit)", {JS_NUMBER})) {
        g_max_dynamic_threads = int32Or0(info[0]);
    }
    return info.Env().Null();
}

// The cache of result buffers

Napi::Value clearExecCachedBuffers(Arguments info) {
    g_int_rs_buffer_manager().freeAllCachedBuffers();
    return info.Env().Undefined();
}

Napi::Value getExecCachedBufferInfo(Arguments info) {
    return g_int_rs_buffer_manager().getInfo(info.Env());
}

Napi::Value setExecCachedBuffers(Arguments info) {
    if (check(info, "setExecCachedBuffers(maxBuffers [,initialBufferKB[,maxCachedBufferKB]])",
              {JS_NUMBER, optionalArgument(JS_NUMBER), optionalArgument(JS_NUMBER)})) {
        g_int_rs_buffer_manager().setLimits(int32Or0(info[0]), int32Or0(info[1]), int32Or0(info[2]));
    }
    return info.Env().Undefined();
}

// What the JavaScript wrapper calls

/// Loads and starts the C API, and returns null or what went wrong. After a failure the table is empty again.
const char* startDqapi(const char* path, char (&version)[256]) {
    constexpr const char* kLoadFailed = "Failed to load DQAPI.";
    if (dqapi_initialize_interface(&g_api, path) == 0) {
        return kLoadFailed;
    }
    std::uint32_t newest = 0;
    if (g_api.vexel_init("Node.js", 7, &newest) == 0 && g_api.vexel_init("Node.js", 6, &newest) == 0) {
        dqapi_finalize_interface(&g_api);
        return kLoadFailed;
    }
    if (g_api.vexel_client_version(version, sizeof version) == 0) {
        g_api.vexel_fini();
        dqapi_finalize_interface(&g_api);
        return "Invalid DQAPI version.";
    }
    createGlobalDQAPITracer(node_global_allocator());
    return nullptr;
}

Napi::Value loadDqapi(Arguments info) {
    const std::string path = info[0].As<Napi::String>().Utf8Value();
    const std::lock_guard lock(g_api_mutex);
    if (canRunJavaScript(info.Env()) && g_api.initialized == 0) {
        char version[256] = {};
        const char* const failure = startDqapi(path.empty() ? nullptr : path.c_str(), version);
        version[sizeof version - 1] = '\0';
        VERSION_STRING() = std::string("node.js driver version: 2.28.020.1776191499: tuplib version: ") + version + ".";
        if (failure != nullptr) {
            throwError(info, AddonError::CannotInitializeApi, failure, kNoCallback);
        }
    }
    return info.Env().Undefined();
}

Napi::Value getDriverVersion(Arguments info) {
    const std::lock_guard lock(g_api_mutex);
    return Napi::String::New(info.Env(), VERSION_STRING());
}

Napi::Value getPipe(Arguments info) {
    const PipeEnd end = create_pipe();
    Napi::Object result = Napi::Object::New(info.Env());
    result.Set("fd", end.fd);
    result.Set("IPCEndpoint", end.endpoint);
    return result;
}

Napi::Value runCallbacks(Arguments info) {
    run_callbacks();
    return info.Env().Undefined();
}

void limitLockWaits(std::int32_t milliseconds) {
    void* const entry = g_api.library != nullptr ? findEntryPoint(g_api.library, "vexel_limit_lock_waits") : nullptr;
    if (entry != nullptr) {
        reinterpret_cast<decltype(&vexel_limit_lock_waits)>(entry)(milliseconds);
    }
}

/// Calls that wait for a lock may wait for a transaction that nobody can end any more. Those that the program makes
/// afterwards, while it exits, wait as usual.
void stopWorkers() {
    constexpr std::int32_t kLastLockWaitMs = 1000;
    limitLockWaits(kLastLockWaitMs);
    quenda_stop_all_work();
    limitLockWaits(-1);
}

Napi::Value stopAllWork(Arguments info) {
    // Another thread has no work here, and its end must not drop that of the first.
    if (t_isFirstThread) {
        stopWorkers();
        clearImplicitPool();
        ConnectionPool::clearAll();
        g_int_rs_buffer_manager().freeAllCachedBuffers();
    }
    return info.Env().Undefined();
}

Napi::Value setRefFunctions(Arguments info) {
    set_ref_fns(info[0], info[1]);
    return info.Env().Undefined();
}

Napi::Value setAddFnsThatAddMethodsToObjects(Arguments info) {
    set_add_connection_exec_fn(info[0]);
    set_add_statement_exec_fn(info[1]);
    set_add_ext_trace_wrapper_fn(info[2]);
    return info.Env().Undefined();
}

// The module

using ModuleFunction = Napi::Value (*)(Arguments);

template <ModuleFunction function>
Napi::Value onFirstThread(Arguments info) {
    if (!t_isFirstThread) {
        Napi::Error::New(info.Env(), "The module can only be used by the thread that loaded it first.")
            .ThrowAsJavaScriptException();
        return {};
    }
    return function(info);
}

constexpr std::pair<const char*, ModuleFunction> kModuleFunctions[] = {
    {"createPool", onFirstThread<createPool>},
    {"createConnection", onFirstThread<createConnection>},
    {"createClient", onFirstThread<createConnection>},
    {"setConnectionPoolLimit", setConnectionPoolLimit},
    {"getDriverVersion", getDriverVersion},
    {"setThreadPoolLimit", setThreadPoolLimit},
    {"unsetThreadPoolLimit", unsetThreadPoolLimit},
    {"getAsyncRunning", getAsyncRunning},
    {"getAsyncBlocked", getAsyncBlocked},
    {"setOpenConnectionLimit", setOpenConnectionLimit},
    {"getOpenConnectionCount", getOpenConnectionCount},
    {"getAsyncWaiting", getAsyncWaiting},
    {"getThreadCount", getThreadCount},
    {"setDeadlockPreventionEnabled", setDeadlockPreventionEnabled},
    {"setDynamicThreadsEnabled", setDynamicThreadsEnabled},
    {"setDynamicThreadLimit", setDynamicThreadLimit},
    {"clearExecCachedBuffers", clearExecCachedBuffers},
    {"getExecCachedBufferInfo", getExecCachedBufferInfo},
    {"setExecCachedBuffers", setExecCachedBuffers},
    {"__resetPoolTypeFlag", resetPoolTypeFlag},
    {"__loadDqapi", loadDqapi},
    {"__getPipe", onFirstThread<getPipe>},
    {"__runCallbacks", onFirstThread<runCallbacks>},
    {"__stopAllWork", stopAllWork},
    {"__setRefFunctions", onFirstThread<setRefFunctions>},
    {"__setAddFnsThatAddMethodsToObjects", onFirstThread<setAddFnsThatAddMethodsToObjects>},
    {"__toggleExpiredPooledConnectionReleaseFeature", toggleExpiredPooledConnectionReleaseFeature},
};

Napi::Object InitAll(Napi::Env env, Napi::Object exports) {
    if (!Initialized.exchange(true)) {
        t_isFirstThread = true;
        Connection::Init(env, exports);
        ConnectionPool::Init(env, exports);
        Statement::Init(env, exports);
        ResultSet::Init(env, exports);
        // Runs before the environment finalises its objects, which it does whatever still points to them.
        napi_add_env_cleanup_hook(
            env, [](void*) { stopWorkers(); }, nullptr);
    }
    ModuleFunction previous = nullptr;
    Napi::Function made;
    for (const auto& [name, function] : kModuleFunctions) {
        if (std::exchange(previous, function) != function) {  // else a second name for the one before
            made = Napi::Function::New(env, function);
        }
        exports.Set(name, made);
    }
    return exports;
}

napi_value __napi_InitAll(napi_env env, napi_value exports) {
    return Napi::RegisterModule(env, exports, InitAll);
}

constinit napi_module _module = {NAPI_MODULE_VERSION, 0, __FILE__, __napi_InitAll, "vexa", nullptr, {}};

[[gnu::constructor]] void _register_vexa() {
#ifdef _WIN32
    const bool hosted = isHostedByNode();
#else
    const bool hosted = &napi_module_register != nullptr;  // it is null in a C++ program
#endif
    if (hosted) {
        napi_module_register(&_module);
    }
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20
