// The base of every object that belongs to a connection and reports errors to the application.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"

namespace Communication::Protocol {
class ReplySegment;
}

namespace Corvane {

class Connection;
class ReadLOBHost;
class ReplyPacket;
class WriteLOBHost;

/// Holds the object's diagnostics, the mark that a reconnect has taken its state on the server, and what the server
/// has spent on its last requests. Used under the lock of its connection, which outlives it.
class ConnectionItem {
public:
    // This constructor and `observe` use `Connection`, which this folder doesn't know: their bodies are several layers
    // up, in connection/ConnectionItems.cpp.

    /// For an object of `connection`, whose allocator and warning switches it takes.
    explicit ConnectionItem(Connection* connection) noexcept;
    /// For an item without a connection. Allocator and tracer outlive it; the tracer may be null.
    ConnectionItem(zemtc::allocator& allocator, Tracer* tracer, bool warningAPIEnabled, bool enhancedWarnings) noexcept
        : m_diag(allocator, warningAPIEnabled, enhancedWarnings), m_allocator(allocator), m_tracer(tracer) {}
    ConnectionItem(const ConnectionItem&) = delete;
    ConnectionItem& operator=(const ConnectionItem&) = delete;
    virtual ~ConnectionItem() = default;

    /// Null for an item without a connection.
    Connection* getConnection() const noexcept { return m_connection; }
    zemtc::allocator& getAllocator() const noexcept { return m_allocator; }
    /// The connection's current tracer; may be null.
    Tracer* getTracer() const noexcept { return m_connectionItem->m_tracer; }

    Diagnostics& diagnostics() noexcept { return m_diag; }
    const Diagnostics& diagnostics() const noexcept { return m_diag; }
    Error& error() noexcept { return m_diag.errors; }
    /// Begins an operation: clears the errors of the last one, or makes warnings of them.
    void resetDiagnostics() noexcept { m_diag.dropOrDowngradeErrors(); }

    // The two lists for the application, with a line in the trace.
    const Error& applicationCheckError() const;
    const Warns& applicationCheckWarnings() const;

    // Who reads and who writes the large objects of this item; null when it has none.
    virtual ReadLOBHost* getGetvalHost() { return nullptr; }
    virtual WriteLOBHost* getPutvalHost() { return nullptr; }

    /// Notes that the connection has a new session, which knows nothing of this item.
    virtual void onReconnect() { m_reconnected = true; }
    bool isReconnected() const noexcept { return m_reconnected; }
    void clearReconnectState() noexcept { m_reconnected = false; }
    /// Returns CORVANE_NOT_OK, with error -10108, from `onReconnect` until `clearReconnectState`.
    virtual Corvane_Retcode assertNotReconnected() const;

    /// Takes the statistics of a reply, which may be empty, and tells the passport handler of its return.
    virtual void observe(ReplyPacket& reply);
    void updateServerStat(const Communication::Protocol::ReplySegment& segment);
    void resetServerStat();

    // Since `resetServerStat`: two sums in microseconds, and the peak in bytes.
    std::int64_t getServerProcessingTime() const noexcept { return m_serverProcessingTime; }
    std::int64_t getServerCPUTime() const noexcept { return m_serverCPUTime; }
    std::int64_t getServerMemoryUsage() const noexcept { return m_serverMemoryUsage; }
    // The same with a line in the trace, in which `label` names the kind of item.
    std::int64_t getServerProcessingTime(const char* label) const;
    std::int64_t getServerCPUTime(const char* label) const;
    std::int64_t getServerMemoryUsage(const char* label) const;

protected:
    /// For the connection itself.
    ConnectionItem(Connection* self, zemtc::allocator& allocator, Tracer* tracer, bool warningAPIEnabled) noexcept
        : m_diag(allocator, warningAPIEnabled, false), m_connection(self), m_allocator(allocator), m_tracer(tracer) {}
    /// Changes the tracer of the connection and of all its items.
    void setTracerOfItems(Tracer* tracer) noexcept { m_tracer = tracer; }

    mutable Diagnostics m_diag;  ///< Readers report their failures here too.
    Connection* m_connection = nullptr;

private:
    zemtc::allocator& m_allocator;
    const ConnectionItem* m_connectionItem = this;  ///< The item whose `m_tracer` counts.
    Tracer* m_tracer = nullptr;
    bool m_reconnected = false;
    std::int64_t m_serverProcessingTime = 0;
    std::int64_t m_serverCPUTime = 0;
    std::int64_t m_serverMemoryUsage = 0;
};

}  // namespace Corvane
