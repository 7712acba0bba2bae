#include "Interfaces/Corvane/impl/connection/ConnectionPool.hpp"

#include <algorithm>
#include <mutex>

#include "BasisClient/Timer.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"

namespace Corvane {

ConnectionPool::ConnectionPool(Environment& environment, std::uint64_t timeout) noexcept
    : m_timeout(timeout), m_idle(environment.getAllocator()) {}

Connection* ConnectionPool::retrievePooledConnection() noexcept {
    while (!m_idle.empty()) {
        Connection* const connection = m_idle.back().connection;
        m_idle.pop_back();
        if (!connection->isClosed()) {
            return connection;
        }
        discard(*connection);
    }
    return nullptr;
}

void ConnectionPool::returnPooledConnection(Connection& connection) noexcept {
    shrink();
    try {
        m_idle.push_back({&connection, BasisClient::Timer::getTimer()});
    } catch (const zemtc::bad_alloc&) {
        discard(connection);
    }
}

void ConnectionPool::shrink() noexcept {
    const std::uint64_t now = BasisClient::Timer::getTimer();
    const auto discardIfDue = [&](const Idle& idle) {
        Connection& connection = *idle.connection;
        if (m_timeout != 0 && now - idle.since >= m_timeout) {
            const std::lock_guard lock(connection);
            connection.setPoolID(0);
            guarded(connection, connection.error(), [&] { return connection.close(Close::DISCONNECT); });
        }
        if (!connection.isClosed()) {
            return false;
        }
        discard(connection);
        return true;
    };
    m_idle.erase(std::remove_if(m_idle.begin(), m_idle.end(), discardIfDue), m_idle.end());
}

void ConnectionPool::clear() noexcept {
    for (const Idle& idle : m_idle) {
        discard(*idle.connection);
    }
    m_idle.clear();
}

void ConnectionPool::discard(Connection& connection) noexcept {
    connection.setPoolID(0);
    connection.getEnvironment().releaseConnection(&connection);
}

}  // namespace Corvane
