#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"

#include <mutex>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectionPoolManager.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/IdleThread.hpp"
#include "Interfaces/Corvane/impl/trace/GlobalTraceManager.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;

Environment::Environment(Runtime& runtime, ClientType clientType)
    : RuntimeItem(runtime),
      m_clientType(clientType),
      m_locationManager(zemtc::make_auto<LocationManager>(getAllocator(), runtime)),
      m_idleThread(runtime.getFactory().createIdleThread(getAllocator()), getAllocator()) {
    refreshTraceOptions(/*force=*/false);
    const TracedCall call(getTraceStreamer(), "Environment::Environment");
    runtime.getEnvironments().append(*this);
}

Environment::~Environment() {
    m_poolManager.reset();  // its connections still need all the rest
    getRuntime().getEnvironments().remove(*this);
    m_profile.submitCounters(getRuntime().getProfile().counters());
}

Connection* Environment::getConnection(zemtc::allocator& allocator) {
    refreshTraceOptions(/*force=*/false);
    const TracedCall call(getTraceStreamer(), "Environment::getConnection");
    try {
        return getRuntime().getFactory().createConnection(*this, allocator);
    } catch (const zemtc::bad_alloc& error) {
        error.ignore_on_purpose();
        return nullptr;
    }
}

void Environment::releaseConnection(Connection* connection) noexcept {
    const TracedCall call(getTraceStreamer(), "Environment::releaseConnection");
    if (connection == nullptr) {
        return;
    }
    if (connection->getPoolID() == 0) {
        connection->submitCounters(m_profile.counters());
        zemtc::destroy(connection, connection->getAllocator());
        return;
    }
    {
        const std::lock_guard lock(*connection);
        guarded(*connection, connection->error(), [&] { return connection->close(Close::BY_APPLICATION); });
    }
    m_poolManager->returnConnection(*connection);
}

ConnectionPoolManager* Environment::getPoolManager() {
    const SynchronizationClient::LockedScope scope(m_poolManagerLock);
    if (!m_poolManager) {
        m_poolManager = zemtc::make_auto<ConnectionPoolManager>(getAllocator(), *this);
    }
    return m_poolManager.get();
}

void Environment::setTraceOptions(const PropertyMap& properties) {
    if (Tracer* const tracer = getTracer()) {
        tracer->setTraceOptions(properties);
    }
}

void Environment::getTraceOptions(PropertyMap& properties) {
    properties.clear();
    if (const Tracer* const tracer = getTracer()) {
        tracer->getTraceOptions(properties);
    }
}

void Environment::refreshTraceOptions(bool force) {
    GlobalTraceManager* const manager = getRuntime().getTraceManager();
    if (manager != nullptr && force) {
        manager->loadRuntimeTraceOptions(/*initial=*/true);
    } else if (manager != nullptr) {
        manager->reloadIfChanged();
    }
}

void Environment::submitProfile(ProfileCounters& sums) {
    m_profile.collectCounters();
    m_profile.submitCounters(sums);
}

}  // namespace Corvane
