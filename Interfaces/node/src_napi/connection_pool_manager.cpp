#include "Interfaces/node/src_napi/connection_pool_manager.hpp"

#include <algorithm>
#include <utility>

#include "Interfaces/node/src_napi/connection_string.hpp"
#include "Interfaces/node/src_napi/utils.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace orvik_talvo_client_2_28_20 {

constinit std::atomic<std::int32_t> g_max_pool_size = 0;
constinit std::atomic<bool> g_release_expired_pooled_conns = true;

ConnectionPoolManager& g_conn_pool_manager() {
    static zemtc::impl::never_destroyed<ConnectionPoolManager> manager;
    return manager.value;
}

ConnectionPoolManager::Key::Key(const SessionIdentity& identity, std::string poolKey)
    : text(identity._pool_conn_str), poolKey(std::move(poolKey)), sessionVariables(identity._session_variables) {
    if (!this->poolKey.empty()) {
        text = removeUidPwdFromConnString(identity._pool_conn_str, user, password);
    }
}

bool ConnectionPoolManager::Key::sharesLimitWith(const Key& other) const {
    return text == other.text && (poolKey.empty() || poolKey == other.poolKey);
}

bool ConnectionPoolManager::Key::mayTakeSessionOf(const Key& other) const {
    return sharesLimitWith(other) && compareString(user, other.user, false) && password == other.password &&
           sessionVariables == other.sessionVariables;
}

bool ConnectionPoolManager::add(const SessionIdentity& identity, const ConnectionSettings& settings,
                                dqapi_connection* handle, TimePoint connectTime) {
    if (hasExpired(connectTime, settings._connection_lifetime)) {
        return false;
    }
    evictTimeoutImplicitPooledConnections();

    Key key(identity, settings._pool_key);
    const auto sharesLimit = [&key](const PooledConnection& entry) { return key.sharesLimitWith(entry.key); };
    const std::lock_guard lock(m_mutex);
    if (settings._max_pool_size > 0 && std::ranges::count_if(m_entries, sharesLimit) >= settings._max_pool_size) {
        return false;
    }
    m_entries.push_front(
        {std::move(key), handle, settings._max_pooled_idle_time, connectTime, TimePoint::clock::now()});
    return true;
}

dqapi_connection* ConnectionPoolManager::allocate(const SessionIdentity& identity, const std::string& poolKey,
                                                  TimePoint& connectTime) {
    evictTimeoutImplicitPooledConnections();

    const Key key(identity, poolKey);
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(
        m_entries, [&key](const PooledConnection& entry) { return key.mayTakeSessionOf(entry.key); });
    if (found == m_entries.end()) {
        return nullptr;
    }
    dqapi_connection* const handle = found->handle;
    connectTime = found->connectTime;
    m_entries.erase(found);
    return handle;
}

bool ConnectionPoolManager::freeOldestConnection() {
    dqapi_connection* handle = nullptr;
    {
        const std::lock_guard lock(m_mutex);
        if (m_entries.empty()) {
            return false;
        }
        handle = m_entries.back().handle;
        m_entries.pop_back();
    }
    OpenConnections::decrement();
    freeConnection(handle);
    return true;
}

std::int32_t ConnectionPoolManager::clearPool(ErrorInfo& error) {
    Entries taken;
    {
        const std::lock_guard lock(m_mutex);
        taken.swap(m_entries);
    }
    freePooledConnections(taken);

    const std::lock_guard lock(m_mutex);
    if (m_error.failed()) {
        error = m_error;
    }
    return static_cast<std::int32_t>(taken.size());
}

std::int32_t ConnectionPoolManager::getConnectionCount(std::string_view text) {
    if (text.empty()) {
        const std::lock_guard lock(m_mutex);
        return static_cast<std::int32_t>(m_entries.size());
    }
    ConnectionStringWriter writer;
    for (const std::string_view pair : splitPairs(text)) {
        if (!isSessionVariable(pair)) {
            writer.addPair(pair);
        }
    }
    const std::string key = writer.text() + std::string(kCharsetSuffix);
    const std::lock_guard lock(m_mutex);
    return static_cast<std::int32_t>(std::ranges::count_if(
        m_entries, [&key](const PooledConnection& entry) { return compareString(entry.key.text, key, false); }));
}

void ConnectionPoolManager::evictTimeoutImplicitPooledConnections() {
    Entries evicted;
    if (g_release_expired_pooled_conns) {
        const std::lock_guard lock(m_mutex);
        for (auto next = m_entries.begin(); next != m_entries.end();) {
            const auto entry = next++;
            if (hasExpired(entry->pooledTime, entry->maxIdleTime)) {
                evicted.splice(evicted.end(), m_entries, entry);
            }
        }
    }
    freePooledConnections(evicted);
}

void ConnectionPoolManager::freePooledConnections(const Entries& entries) {
    ErrorInfo firstFailure;
    for (const PooledConnection& entry : entries) {
        closeSession(entry.handle, &firstFailure);
    }
    if (firstFailure.failed()) {
        const std::lock_guard lock(m_mutex);
        if (!m_error.failed()) {
            m_error = std::move(firstFailure);
        }
    }
}

}  // namespace orvik_talvo_client_2_28_20
