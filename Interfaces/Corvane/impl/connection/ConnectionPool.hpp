#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/vector.hpp"

namespace Corvane {

class Connection;
class Environment;

/// The idle connections that share one connect key, and which it owns. Used under the mutex of its manager.
class ConnectionPool {
public:
    /// A connection may lie idle for `timeout` seconds; with 0 for ever.
    ConnectionPool(Environment& environment, std::uint64_t timeout) noexcept;
    ConnectionPool(const ConnectionPool&) = delete;
    ConnectionPool& operator=(const ConnectionPool&) = delete;
    ~ConnectionPool() { clear(); }

    /// Returns the connection that came back last and is still connected, or null. It doesn't look at the time-out.
    Connection* retrievePooledConnection() noexcept;
    /// Shrinks, and takes the connection over. When memory runs out it is destroyed at once.
    void returnPooledConnection(Connection& connection) noexcept;

    /// Destroys the connections that have been idle for too long, and those that are closed.
    void shrink() noexcept;
    void clear() noexcept;

    std::size_t idlePooledConnectionCount() const noexcept { return m_idle.size(); }

    /// Takes a connection out of all pooling, and destroys it.
    static void discard(Connection& connection) noexcept;

private:
    struct Idle {
        Connection* connection;
        std::uint64_t since;  ///< Calendar time in seconds.
    };

    const std::uint64_t m_timeout;
    zemtc::vector<Idle> m_idle;  ///< The longest idle first.
};

}  // namespace Corvane
