// The JavaScript class `ConnectionPool`: the explicit pool of sessions for one set of connect parameters.
//
// A session is idle in `_pooled`, reserved by a request that is still on its way to JavaScript, or in use by a
// `Connection`, which keeps the pool alive. `_pool_mutex` guards these three and the limits. No session is opened or
// closed under it, and `_wait_mutex` is never held together with it.
#pragma once

#include <napi.h>

#include <cstdint>
#include <list>

#include "BasisClient/Synchronization/CondVariable.hpp"
#include "Interfaces/node/src_napi/connect_parameters.hpp"
#include "Interfaces/node/src_napi/connection_pool_limits.hpp"
#include "Interfaces/node/src_napi/credentials.hpp"
#include "Interfaces/node/src_napi/open_connections.hpp"
#include "Interfaces/node/src_napi/uv_mutex.hpp"

namespace orvik_talvo_client_2_28_20 {

class ConnectionPool : public Napi::ObjectWrap<ConnectionPool> {
public:
    static void Init(Napi::Env env, Napi::Object exports);

    /// A new object; see `getError()` for whether the arguments were accepted.
    static Napi::Object NewInstance(const Napi::Value& connectParameters, const Napi::Value& poolParameters);

    explicit ConnectionPool(const Napi::CallbackInfo& info);
    ~ConnectionPool() override;

    /// Closes the idle connections of all pools. JavaScript thread only.
    static void clearAll();

    /// What the constructor has refused. Such a pool hands out no connections.
    const ErrorInfo& getError() const { return _error; }

    // For the connections that are in use; any thread

    bool isAlive() const { return _alive_marker == kAlive; }

    /// Ends the use of a session. With `keep` it becomes the pool's again; without, the caller has closed it.
    void returnConnection(dqapi_connection* handle, const Credentials& credentials, bool keep);

    /// Ends the use of a session that is not coming back, without calling the C API.
    void forgetConnection();

private:
    static constexpr std::uint32_t kAlive = 222;
    static constexpr std::uint32_t kDestroyed = 888;

    struct PooledConnectionResource {
        dqapi_connection* handle;
        TimePoint pooledTime;
        Credentials credentials;
    };
    using Resources = std::list<PooledConnectionResource>;

    struct Request;

    template <class Access>
    auto underPoolMutex(Access access) {
        const ScopedLock lock(_pool_mutex);
        return access();
    }

    void configure(const Napi::Value& connectParameters, const Napi::Value& poolParameters);
    void updateProperties(const Napi::Value& properties, ErrorInfo& error);

    Napi::Value getConnection(const Napi::CallbackInfo& info);
    Napi::Value setProperties(const Napi::CallbackInfo& info);
    Napi::Value getProperties(const Napi::CallbackInfo& info);
    Napi::Value clear(const Napi::CallbackInfo& info);
    Napi::Value getPooledCount(const Napi::CallbackInfo& info);
    Napi::Value getInUseCount(const Napi::CallbackInfo& info);

    void getConnectionWork(ErrorInfo& error, Request& request);
    Napi::Value getConnectionAfter(ErrorInfo& error, Request& request, Napi::Env env);
    void clearWork(ErrorInfo& error, std::int32_t& count);
    Napi::Value clearAfter(ErrorInfo& error, std::int32_t& count, Napi::Env env);

    void acquire(ErrorInfo& error, Request& request);
    bool reserve(Request& request);
    bool tryReserve(Request& request);
    void cancelReservation(Request& request);
    bool maxLimitReached() const;
    dqapi_connection* createBrandNewConnection(ErrorInfo& error) const;
    void evictTimeoutPooledConnections();
    void closeAll(const Resources& resources, ErrorInfo* error);

    std::uint64_t generation();
    bool waitForChange(std::uint64_t seenGeneration, TimePoint deadline);
    void wakeOneWaiter();

    // Fixed by the constructor
    ErrorInfo _error;
    std::string _conn_str;                  ///< All properties, for the connections.
    ConnectParameters _session_parameters;  ///< Those for the C API.
    Credentials _credentials;
    std::uint32_t _alive_marker = kAlive;

    UVMutex _pool_mutex;
    ConnectionPoolLimits _properties;
    Resources _pooled;  ///< Oldest first.
    std::int32_t _pending_count = 0;
    std::int32_t _in_use_count = 0;

    SynchronizationClient::Mutex _wait_mutex;
    SynchronizationClient::CondVariable _cond_var;
    std::uint64_t _generation = 0;  ///< Raised under `_wait_mutex` whenever a connection may have become available.
};

}  // namespace orvik_talvo_client_2_28_20
