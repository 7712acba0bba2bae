// The base of every object that belongs to a connection and reports errors to the application.
#pragma once

#include "Interfaces/Corvane/impl/Diagnostics.hpp"

namespace Corvane {

/// Used under the lock of its connection.
class ConnectionItem {
public:
    /// Allocator and tracer are the connection's and outlive the item; the tracer may be null.
    ConnectionItem(zemtc::allocator& allocator, Tracer* tracer, bool warningAPIEnabled, bool enhancedWarnings) noexcept
        : m_diag(allocator, warningAPIEnabled, enhancedWarnings), m_allocator(allocator), m_tracer(tracer) {}
    ConnectionItem(const ConnectionItem&) = delete;
    ConnectionItem& operator=(const ConnectionItem&) = delete;
    virtual ~ConnectionItem() = default;

    Diagnostics& diagnostics() noexcept { return m_diag; }
    Error& error() noexcept { return m_diag.errors; }
    zemtc::allocator& getAllocator() const noexcept { return m_allocator; }
    Tracer* getTracer() const noexcept { return m_tracer; }

protected:
    Diagnostics m_diag;

private:
    zemtc::allocator& m_allocator;
    Tracer* m_tracer;
};

}  // namespace Corvane
