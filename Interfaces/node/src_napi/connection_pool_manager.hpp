// The implicit pool: where connections with POOLING park their sessions for the next connect with the same parameters.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <mutex>
#include <string>
#include <string_view>

#include "Interfaces/node/src_napi/connect_parameters.hpp"
#include "Interfaces/node/src_napi/open_connections.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The most sessions in the pool; 0 is no limit.
extern std::atomic<std::int32_t> g_max_pool_size;

/// Whether `add` and `allocate` close the sessions that have been idle for too long. Nothing else does.
extern std::atomic<bool> g_release_expired_pooled_conns;

/// It never opens a session and hands out the parked ones untested. Any thread; the C API is never called under its
/// lock.
class ConnectionPoolManager {
public:
    /// Parks a session that was opened at `connectTime`. False when it is too old or its key is full: the caller then
    /// closes it.
    bool add(const SessionIdentity& identity, const ConnectionSettings& settings, dqapi_connection* handle,
             TimePoint connectTime);

    /// Takes out the newest session that fits and tells when it was opened; null when there is none.
    dqapi_connection* allocate(const SessionIdentity& identity, const std::string& poolKey, TimePoint& connectTime);

    /// Closes the session that was parked first; false when there is none.
    bool freeOldestConnection();

    /// Closes all sessions and returns their number. If an expired or cleared session has ever failed to disconnect,
    /// `error` gets the first such failure.
    std::int32_t clearPool(ErrorInfo& error);

    /// The sessions that were opened with this connection string, or with the empty text all.
    std::int32_t getConnectionCount(std::string_view text = {});

private:
    /// With a pool key, the credentials are kept apart from the key, so that all users share one size limit.
    struct Key {
        Key(const SessionIdentity& identity, std::string poolKey);

        bool sharesLimitWith(const Key& other) const;
        bool mayTakeSessionOf(const Key& other) const;

        std::string text;
        std::string poolKey;
        std::string user;
        std::string password;
        std::string sessionVariables;
    };

    struct PooledConnection {
        Key key;
        dqapi_connection* handle;
        std::int32_t maxIdleTime;  ///< Seconds.
        TimePoint connectTime;
        TimePoint pooledTime;
    };
    using Entries = std::list<PooledConnection>;

    void evictTimeoutImplicitPooledConnections();
    void freePooledConnections(const Entries& entries);

    std::mutex m_mutex;
    Entries m_entries;  ///< Newest first.
    ErrorInfo m_error;
};

/// The process's pool. It is never destroyed.
ConnectionPoolManager& g_conn_pool_manager();

}  // namespace orvik_talvo_client_2_28_20
