// The application's root object: it makes the connections, and owns what they share.
#pragma once

#include <atomic>

#include "Interfaces/Corvane/impl/runtime/ClientType.hpp"
#include "Interfaces/Corvane/impl/runtime/Profile.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "zemt/memory.hpp"

class IdleThread;

namespace Corvane {

class Connection;
class ConnectionPoolManager;
class LocationManager;

/// Any thread may call it. Its connections must be released before it goes.
class Environment : public RuntimeItem, public ProfileSource {
public:
    explicit Environment(Runtime& runtime, ClientType clientType = ClientType::Corvane);
    virtual ~Environment();

    /// Returns a new connection that is not connected, or null when there is no memory for it.
    Connection* getConnection(zemtc::allocator& allocator);
    Connection* getConnection() { return getConnection(getAllocator()); }

    /// Takes over the connection's profile counters and destroys it. A pooled one is closed and goes back to its pool.
    void releaseConnection(Connection* connection) noexcept;

    ClientType getClientType() const noexcept { return m_clientType; }
    LocationManager& getLocationManager() noexcept { return *m_locationManager; }
    IdleThread& getIdleThread() noexcept { return *m_idleThread; }
    /// Makes it at the first call, and throws `zemtc::bad_alloc` if that fails.
    ConnectionPoolManager* getPoolManager();

    // Connections, statements and result sets copy these two switches when they are made.
    bool isWarningAPIEnabled() const noexcept { return m_warningAPIEnabled; }
    void setWarningAPIEnabled(bool enabled) noexcept { m_warningAPIEnabled = enabled; }
    bool isMultiConversionDiagnosticsEnabled() const noexcept { return m_multiConversionDiagnostics; }
    void setMultiConversionDiagnosticsEnabled(bool enabled) noexcept { m_multiConversionDiagnostics = enabled; }

    // The trace settings are those of the whole process: see `Tracer`.
    void setTraceOptions(const PropertyMap& properties);
    /// Empties the map first.
    void getTraceOptions(PropertyMap& properties);
    void setTracewriter(Runtime::ExternalTracewriter writer) { getRuntime().setExternalTracewriter(writer); }
    /// Loads the trace options if another process has changed them, and with `force` in any case.
    void refreshTraceOptions(bool force);

    EnvironmentProfile& getEnvironmentProfile() noexcept { return m_profile; }
    void submitProfile(ProfileCounters& sums) override;

private:
    const ClientType m_clientType;
    std::atomic<bool> m_warningAPIEnabled = false;
    std::atomic<bool> m_multiConversionDiagnostics = false;
    EnvironmentProfile m_profile;

    zemtc::auto_ptr<LocationManager> m_locationManager;
    zemtc::auto_ptr<IdleThread> m_idleThread;
    SynchronizationClient::SystemMutex m_poolManagerLock;
    zemtc::auto_ptr<ConnectionPoolManager> m_poolManager;
};

}  // namespace Corvane
