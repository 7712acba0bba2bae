#include "Interfaces/Corvane/impl/connection/ConnectionPoolManager.hpp"

#include <cstdio>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/settings/MalformedText.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "interfaces-common/SecureWipe.hpp"
#include "zemt/impl/checksum/md5.hpp"

namespace Corvane {
namespace {

using Encoding = Corvane_StringEncodingType::Encoding;
using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;
using SynchronizationClient::LockedScope;

std::uint64_t idOf(const ConnectionPool& pool) noexcept {
    return reinterpret_cast<std::uintptr_t>(&pool);
}

ConnectionPool& getPool(std::uint64_t id) noexcept {
    return *reinterpret_cast<ConnectionPool*>(id);  // NOLINT(performance-no-int-to-ptr): see `idOf`
}

void appendNumber(EncodedString& key, unsigned long long number) {
    char text[sizeof "18446744073709551615:"];
    key.append(text, Encoding::Ascii, std::snprintf(text, sizeof text, "%llu:", number));
}

/// Appends a piece after its length, so that no text can pass for the end of one piece and the start of the next.
void appendPiece(EncodedString& key, const EncodedString& piece) {
    EncodedString text(Encoding::CESU8, key.getAllocator(), /*secure=*/true);
    if (!text.append(piece)) {
        // Bytes that are no text must not all become the same key.
        key.append("!", Encoding::Ascii, 1);
        text.clear();
        appendNumber(text, static_cast<unsigned>(piece.encoding()));
        for (std::size_t index = 0; index < piece.byteLength(); ++index) {
            appendNumber(text, static_cast<unsigned char>(piece.buffer()[index]));
        }
    }
    appendNumber(key, text.byteLength());
    key.append(text);
}

}  // namespace

ConnectionPoolManager::ConnectionPoolManager(Environment& environment)
    : RuntimeItem(environment), m_environment(environment), m_inUse(getAllocator()), m_pools(getAllocator()) {}

ConnectionPoolManager::~ConnectionPoolManager() {
    while (!m_inUse.empty()) {
        returnConnection(**m_inUse.begin());
    }
}

EncodedString ConnectionPoolManager::createConnectStr(const ConnectRequest& request) const {
    const auto copy = [this](ConnectRequest::Text text, Encoding encoding, bool secure = false) {
        return EncodedString(text.start, text.length, encoding, getAllocator(), secure);
    };
    const EncodedString server = copy(request.server, Encoding::Ascii);
    const EncodedString user = copy(request.user, request.encoding);
    const EncodedString password = copy(request.password, request.encoding, /*secure=*/true);

    EncodedString key(Encoding::CESU8, getAllocator(), /*secure=*/true);
    appendPiece(key, server);
    appendPiece(key, user);
    zemtc::string digest(getAllocator());
    zemtc::MD5::checkSumHex(password.buffer(), password.byteLength(), digest);
    key.append(digest.c_str(), Encoding::Ascii, static_cast<long long>(digest.size()));
    InterfacesCommon::secureWipe(&digest[0], digest.size());
    if (isMalformed(request.user.start, request.user.length, request.encoding) ||
        isMalformed(request.password.start, request.password.length, request.encoding)) {
        key.append("!", Encoding::Ascii, 1);  // or the session of the sound part would be lent
    }
    for (const auto& [name, value] : request.properties) {
        appendPiece(key, name);
        appendPiece(key, value);
    }

    if (zemtc::ostream* const stream = traceStream(getTracer(), Channel::METHOD_DEBUG)) {
        *stream << "Connection Pool Manager Connect Str: " << server << '>' << user << ">***";
        for (const auto& [name, value] : request.properties) {
            *stream << '(' << name << ")=(";
            (InterfacesCommon::isSecretProperty(name.buffer()) ? *stream << "***" : *stream << value) << ')';
        }
        *stream << zemtc::endl;
    }
    return key;
}

ConnectionPool& ConnectionPoolManager::poolFor(const EncodedString& key, const ConnectProperties& properties) {
    auto found = m_pools.find(key);
    if (found == m_pools.end()) {
        const std::uint32_t timeout = properties.getUInt4Property("_poolTimeout", 0);
        found = m_pools.insert({key, zemtc::make_shared<ConnectionPool>(getAllocator(), m_environment, timeout)}).first;
    }
    return *found->second;
}

ConnectionPoolManager::Loan ConnectionPoolManager::getConnection(Connection* current, const ConnectRequest& request) {
    const TracedCall call(getTraceStreamer(), "ConnectionPoolManager::getConnection(smart)", this);
    const LockedScope scope(m_mutex);
    ConnectionPool& pool = poolFor(createConnectStr(request), request.properties);
    if (current != nullptr && current->getPoolID() == idOf(pool) && !current->isClosed() &&
        !current->logonData().userSwitchedBySQL && m_inUse.find(current) != m_inUse.end()) {
        return {current, CORVANE_OK};
    }
    return lend(pool, request);
}

ConnectionPoolManager::Loan ConnectionPoolManager::lend(ConnectionPool& pool, const ConnectRequest& request) {
    const TracedCall call(getTraceStreamer(), "ConnectionPoolManager::getConnection", this);
    Connection* const idle = pool.retrievePooledConnection();
    Connection* const connection = idle != nullptr ? idle : m_environment.getConnection();
    if (connection == nullptr) {
        return {nullptr, CORVANE_NOT_OK};
    }
    try {
        m_inUse.insert(connection);
    } catch (const zemtc::bad_alloc&) {
        ConnectionPool::discard(*connection);
        throw;
    }

    Diagnostics& diagnostics = connection->diagnostics();
    diagnostics.clear();
    if (idle != nullptr) {
        // As for a new connection: the last borrower may have come before a switch.
        diagnostics.warningAPIEnabled = m_environment.isWarningAPIEnabled();
        diagnostics.enhancedWarnings = diagnostics.enhancedWarnings && diagnostics.warningAPIEnabled;
        return {idle, CORVANE_OK};
    }
    connection->setPoolID(idOf(pool));
    return {connection, guarded(*connection, connection->error(), [&] {
                return connection->connect(request.server.start, request.server.length, request.database.start,
                                           request.database.length, request.user.start, request.user.length,
                                           request.password.start, request.password.length, request.encoding,
                                           request.properties);
            })};
}

void ConnectionPoolManager::returnConnection(Connection& connection) noexcept {
    const LockedScope scope(m_mutex);
    const std::uint64_t id = connection.getPoolID();
    const bool wasInUse = m_inUse.erase(&connection) != 0;
    if (wasInUse) {
        connection.submitCounters(m_environment.getEnvironmentProfile().counters());  // no handle collects them now
        connection.removeApplicationCallbacks();
    }

    // All lines come first: the pool may have to destroy the connection, and its tracer with it.
    TRACE_LINE(connection, DISTRIBUTION_DEBUG, TraceEvent("::RETURN POOLED CONNECTION START", this));
    if (id != 0 && wasInUse) {
        TRACE_LINE(connection, DISTRIBUTION_INFO,
                   "  SUCCESSFULLY RETURNED CONNECTION TO POOL <" << id << "> " << tracepointer(this));
    } else {
        TRACE_LINE(connection, DISTRIBUTION_INFO,
                   "  CANNOT RETURN CONNECTION TO POOL <"
                       << id
                       << (id == 0 ? "> AS THE POOL IS NOT VALID. "
                                   : "> AS IT WAS NOT CHECKED OUT FOR USE / ALREADY RETURNED. ")
                       << tracepointer(this));
    }
    TRACE_LINE(connection, DISTRIBUTION_DEBUG,
               "::RETURN POOLED CONNECTION END" << InterfacesCommon::currenttime << ' ' << tracepointer(this));
    if (id != 0 && wasInUse) {
        getPool(id).returnPooledConnection(connection);
    }
}

std::uint64_t ConnectionPoolManager::PoolCount() {
    const LockedScope scope(m_mutex);
    return m_pools.size();
}

std::uint64_t ConnectionPoolManager::TotalConnectionInUseCount() {
    const LockedScope scope(m_mutex);
    return m_inUse.size();
}

std::uint64_t ConnectionPoolManager::TotalIdlePooledConnectionsCount() {
    const LockedScope scope(m_mutex);
    std::uint64_t count = 0;
    for (const auto& entry : m_pools) {
        count += entry.second->idlePooledConnectionCount();
    }
    return count;
}

std::int64_t ConnectionPoolManager::clearAndDestroyConnectionPools() noexcept {
    const LockedScope scope(m_mutex);
    if (!m_inUse.empty()) {
        return -1;
    }
    const auto count = static_cast<std::int64_t>(TotalIdlePooledConnectionsCount());
    m_pools.clear();
    return count;
}

}  // namespace Corvane
