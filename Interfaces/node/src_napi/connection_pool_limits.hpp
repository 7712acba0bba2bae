// The properties of an explicit pool that `createPool` and `setProperties` take.
#pragma once

#include <napi.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Interfaces/node/src_napi/error_info.hpp"

namespace orvik_talvo_client_2_28_20 {

/// One property as a program has given it.
struct PoolPropertyChange {
    std::string name;
    std::optional<std::int32_t> value;  ///< Nothing when it is no number.
    std::string received;               ///< What it is instead.
};
using PoolPropertyChanges = std::vector<PoolPropertyChange>;

/// Reads an object, or a text of "name=value" pairs. This can run JavaScript, so no lock may be held. False, with the
/// exception pending, when a getter threw.
bool readPoolProperties(const Napi::Value& properties, PoolPropertyChanges& changes);

/// For each, 0 means none.
struct ConnectionPoolLimits {
    /// Makes all changes, or none when one is refused. Unknown names are ignored.
    void updateProperties(ErrorInfo& error, const PoolPropertyChanges& changes, std::int32_t pooledCount,
                          std::int32_t inUseCount);

    /// What `getProperties` returns.
    std::string toText() const;

    std::int32_t poolCapacity = 0;                   ///< The most idle connections.
    std::int32_t maxConnectedOrPooled = 0;           ///< The most connections, idle or in use.
    std::int32_t maxPooledIdleTime = 0;              ///< Seconds after which an idle connection is closed.
    std::int32_t maxWaitTimeoutIfPoolExhausted = 0;  ///< Milliseconds that a request waits for a connection.
};

}  // namespace orvik_talvo_client_2_28_20
