#include "Interfaces/Corvane/impl/trace/TraceEnvironment.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/trace/TraceFileNames.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace Corvane {
namespace {

struct LastReading {
    SynchronizationClient::SystemMutex lock;  ///< Nothing else is locked under it.
    bool isDone = false;
    zemtc::shared_ptr<const TraceEnvironment> result;
};
constinit zemtc::impl::never_destroyed<LastReading> lastReading;

}  // namespace

zemtc::shared_ptr<const TraceEnvironment> TraceEnvironment::get() {
    const SynchronizationClient::LockedScope scope(lastReading.value.lock);
    return lastReading.value.isDone ? lastReading.value.result : read();
}

zemtc::shared_ptr<const TraceEnvironment> TraceEnvironment::read() {
    LastReading& reading = lastReading.value;
    const SynchronizationClient::LockedScope scope(reading.lock);
    const char* const file = SystemClient::Environment::getenv("ZQB_CORVANE_TRACEFILE");
    const char* const options = SystemClient::Environment::getenv("ZQB_CORVANE_TRACEOPTS");
    reading.result.reset();
    if (file != nullptr && options != nullptr) {
        SystemClient::DateTime now;
        SystemClient::DateTime::getLocalDateTime(now);
        const std::int32_t processId = SystemClient::ProcessInformation::getProcessID();
        reading.result = zemtc::make_shared<const TraceEnvironment, TraceEnvironment>(
            clientlib_allocator(),
            TraceEnvironment{prepareEnvironmentTraceFilename(file, now, processId, clientlib_allocator()),
                             InterfacesCommon::TraceFlags(options, /*compact=*/false)});
    }
    reading.isDone = true;
    return reading.result;
}

}  // namespace Corvane
