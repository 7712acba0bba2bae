#include "Interfaces/Corvane/impl/trace/GlobalTraceManager.hpp"

#include <algorithm>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/trace/Configuration.hpp"
#include "Interfaces/Corvane/impl/trace/DiagnoseBridge.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEnvironment.hpp"
#include "Interfaces/Corvane/impl/trace/Tracer.hpp"
#include "interfaces-common/CallStackInfo.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TraceFlags;
using SynchronizationClient::LockedScope;

/// Under the control mutex.
constinit GlobalTraceManager* firstManager = nullptr;

/// The runtime's lock of the secure store, for `LockedScope`.
struct SecureStoreLock {
    int lock() {
        runtime.lockSecureStore();
        return 0;
    }
    void unlock() { runtime.unlockSecureStore(); }

    Runtime& runtime;
};

}  // namespace

GlobalTraceManager::GlobalTraceManager(Runtime& runtime, zemtc::allocator& allocator)
    : m_runtime(runtime), m_allocator(allocator), m_sharedMemory(allocator), m_tracers(allocator) {
    try {
        m_sharedMemory.attach("CORVANE");
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();  // the trace can't be switched from outside then
    }
    const LockedScope scope(Tracer::controlMutex());
    DiagnoseBridge::install();
    m_nextManager = std::exchange(firstManager, this);
}

GlobalTraceManager::~GlobalTraceManager() {
    const LockedScope scope(Tracer::controlMutex());
    GlobalTraceManager** link = &firstManager;
    while (*link != this) {
        link = &(*link)->m_nextManager;
    }
    *link = m_nextManager;
    if (firstManager == nullptr) {
        DiagnoseBridge::remove();
    }
}

void GlobalTraceManager::init(Tracer& globalTracer) {
    {
        const LockedScope scope(Tracer::controlMutex());
        m_globalTracer = &globalTracer;
    }
    loadRuntimeTraceOptions(/*initial=*/true);
}

void GlobalTraceManager::loadRuntimeTraceOptions(bool initial) {
    const LockedScope scope(m_loadMutex);
    if (initial) {
        const auto environment = TraceEnvironment::read();
        m_optionsFromEnvironment = static_cast<bool>(environment);
        if (environment) {
            m_globalTracer->load(environment->fileNameTemplate.c_str(), &environment->options);
            return;
        }
    } else if (m_optionsFromEnvironment || !m_sharedMemory.isMyReadCountLower()) {
        return;
    }

    // Read first, so that a change that comes during the load is seen by the next check.
    const std::uint32_t changeCount = m_sharedMemory.getChangeCount();
    try {
        loadFromUserSettings();
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();  // no call fails for the sake of its trace
    }
    m_sharedMemory.updateMyReadCount(changeCount);
}

void GlobalTraceManager::loadFromUserSettings() {
    char fileNameTemplate[Configuration::MAX_TRACE_FILE_NAME_LENGTH + 1];
    char storedOptions[1024];
    zemtc::string errorText(m_allocator);
    zemtc::string ownOptions(m_allocator);
    const char* options = nullptr;
    {
        SecureStoreLock storeLock{m_runtime};
        const LockedScope scope(storeLock);
        if (Configuration::getTraceFileNameFromConfig({}, fileNameTemplate, errorText) != Configuration::OK) {
            return;
        }
        // A text that begins with "R" asks to read the user configuration again.
        if (m_sharedMemory.getMyFlags(ownOptions) && *ownOptions.c_str() != 'R') {
            options = ownOptions.c_str();
        } else if (Configuration::getTraceFlags({}, storedOptions, errorText) == Configuration::OK) {
            options = storedOptions;
        }
    }
    const TraceFlags flags(options, /*compact=*/true);
    m_globalTracer->load(fileNameTemplate, options != nullptr ? &flags : nullptr);
}

void GlobalTraceManager::flushAtExit() noexcept {
    const LockedScope scope(Tracer::controlMutex());
    if (!scope.isLocked()) {
        return;  // a thread was ended while it changed the tracers
    }
    if (m_globalTracer != nullptr) {
        m_globalTracer->flushAtExit();
    }
    for (Tracer* const tracer : m_tracers) {
        tracer->flushAtExit();
    }
}

void GlobalTraceManager::addTracer(Tracer& tracer) {
    m_tracers.insert(&tracer);  // it follows, so it adds nothing to the combined settings
}

void GlobalTraceManager::removeTracer(Tracer& tracer) noexcept {
    if (&tracer == m_globalTracer) {
        m_globalTracer = nullptr;
    }
    m_tracers.erase(&tracer);
    if (!tracer.isFollower()) {
        refreshGlobalTraceSettings();
    }
}

void GlobalTraceManager::refreshTraceOptionsAll() {
    for (Tracer* const tracer : m_tracers) {
        if (tracer->isFollower()) {
            tracer->settle(/*renameOwnFile=*/true);
        }
    }
}

void GlobalTraceManager::refreshGlobalTraceSettings() noexcept {
    bool isAnyEnabled = false;
    Corvane_TraceLevel debugLevel = CORVANE_TRACE_NONE;
    const auto combine = [&](const Tracer* tracer) {
        const std::uint64_t word = tracer != nullptr ? tracer->optionsWord() : 0;
        isAnyEnabled = isAnyEnabled || word != 0;
        debugLevel = std::max(debugLevel, InterfacesCommon::Trace::levelOf(word, InterfacesCommon::Trace::Type::Debug));
    };
    for (const GlobalTraceManager* manager = firstManager; manager != nullptr; manager = manager->m_nextManager) {
        combine(manager->m_globalTracer);
        std::for_each(manager->m_tracers.begin(), manager->m_tracers.end(), combine);
    }
    g_isAnyTracingEnabled = isAnyEnabled;
    if (debugLevel != g_globalBasisTracingLevel) {
        DiagnoseBridge::setTraceLevel(debugLevel);
        g_globalBasisTracingLevel = debugLevel;
    }
}

}  // namespace Corvane
