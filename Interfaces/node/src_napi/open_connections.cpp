#include "Interfaces/node/src_napi/open_connections.hpp"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/node/src_napi/detached_thread.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/utils.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

std::mutex g_open_connections_mutex;
constinit std::int32_t g_open_connections = 0;
constinit std::int32_t g_max_open_connections = 0;
constinit bool g_max_open_connections_set = false;

}  // namespace

constinit std::atomic<PoolType> g_pool_type = PoolType::None;

bool choosePoolType(PoolType type) {
    PoolType chosen = PoolType::None;
    return g_pool_type.compare_exchange_strong(chosen, type) || chosen == type;
}

std::int32_t OpenConnections::count() {
    const std::lock_guard lock(g_open_connections_mutex);
    return g_open_connections;
}

void OpenConnections::increment() {
    const std::lock_guard lock(g_open_connections_mutex);
    ++g_open_connections;
}

void OpenConnections::decrement() {
    const std::lock_guard lock(g_open_connections_mutex);
    g_open_connections = std::max(g_open_connections - 1, 0);
}

void OpenConnections::setLimit(std::int32_t limit) {
    const std::lock_guard lock(g_open_connections_mutex);
    g_max_open_connections = limit;
}

bool OpenConnections::isLimitReached() {
    const std::lock_guard lock(g_open_connections_mutex);
    if (!std::exchange(g_max_open_connections_set, true)) {
        if (const char* const text = SystemClient::Environment::getenv("ZQB_NODEJS_MAX_OPEN_CONNECTIONS")) {
            g_max_open_connections = readDecimalPrefix(text);
        }
    }
    return g_max_open_connections > 0 && g_open_connections >= g_max_open_connections;
}

void freeConnection(dqapi_connection* handle, ErrorInfo* error) {
    if (g_api.vexel_disconnect(handle) == 0 && error != nullptr && !error->failed()) {
        getFailureMsg(handle, *error);
    }
    g_api.vexel_free_connection(handle);
}

void closeSession(dqapi_connection* handle, ErrorInfo* error) {
    freeConnection(handle, error);
    OpenConnections::decrement();
}

void closeSessionLater(dqapi_connection* handle) {
    runDetached([handle] { freeConnection(handle); });
    OpenConnections::decrement();
}

void leaveOpenUntilExit(dqapi_connection* handle) {
    static zemtc::impl::never_destroyed<std::vector<dqapi_connection*>> handles;
    const std::lock_guard lock(g_open_connections_mutex);
    handles.value.push_back(handle);
}

}  // namespace orvik_talvo_client_2_28_20
