// What all connections and both kinds of pool share: the count and limit of open sessions, and the way to end one.
// Any thread.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

using TimePoint = std::chrono::steady_clock::time_point;

/// Whether `seconds` is a limit, that is above 0, and at least that long has passed since `start`.
inline bool hasExpired(TimePoint start, std::int32_t seconds) {
    return seconds > 0 && TimePoint::clock::now() - start >= std::chrono::seconds(seconds);
}

/// A process uses one style of pooling only.
enum class PoolType : std::int32_t { None = -1, Implicit = 0, Explicit = 1 };
extern std::atomic<PoolType> g_pool_type;

/// Chooses `type` for the process. False when the other one has been chosen.
bool choosePoolType(PoolType type);

/// The sessions that are open, the parked ones among them. Testing the limit reserves nothing, so that connects which
/// run side by side can pass it.
namespace OpenConnections {

std::int32_t count();
void increment();
void decrement();

/// 0 is no limit. The first test replaces it by ZQB_NODEJS_MAX_OPEN_CONNECTIONS, if that is set.
void setLimit(std::int32_t limit);
bool isLimitReached();

}  // namespace OpenConnections

/// Disconnects and frees a handle, also when the disconnect fails. The failure goes to `error`, unless that is null or
/// holds one already.
void freeConnection(dqapi_connection* handle, ErrorInfo* error = nullptr);

/// The same for a session that is counted as open.
void closeSession(dqapi_connection* handle, ErrorInfo* error = nullptr);

/// Takes a session out of the count at once and leaves its closing to a thread of its own.
void closeSessionLater(dqapi_connection* handle);

/// For a session whose owner goes after all work has been stopped, when the C API is no longer called. It is kept in a
/// list, so that a leak checker can tell it from one that was lost.
void leaveOpenUntilExit(dqapi_connection* handle);

}  // namespace orvik_talvo_client_2_28_20
