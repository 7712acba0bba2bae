#include "Crypto/Shared/Configuration/DefaultConfiguration.hpp"

#include "BasisClient/Diagnose/TraceEntryExit.hpp"
#include "BasisClient/IO/FileAccess/Path.hpp"
#include "BasisClient/Synchronization/ForkMutex.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "zemt/exception.hpp"

namespace Crypto {
namespace {

using SynchronizationClient::forkMutex;
using SynchronizationClient::LockedScope;
using SynchronizationClient::ReadWriteLock;
using Shared = SynchronizationClient::LockedScope<SynchronizationClient::SharedLock>;
using Exclusive = SynchronizationClient::LockedScope<SynchronizationClient::ExclusiveLock>;

struct ProcessState {
    static constexpr auto COMPONENT = zemtc::quenda_component(7);

    ReadWriteLock reconfigure{"Crypto/DefaultConfiguration/Reconfigure", COMPONENT};
    ReadWriteLock externalContext{"Crypto/DefaultConfiguration/ExternalSSLContext", COMPONENT};
    ReadWriteLock internalContext{"Crypto/DefaultConfiguration/InternalSSLContext", COMPONENT};
    ReadWriteLock config{"Crypto/DefaultConfiguration/Config", COMPONENT};
    ConfigurationHndl installed;  ///< Guarded by `config`.
};

ProcessState& process() {
    return SynchronizationClient::onlyInstance<ProcessState>();
}

ConfigurationHndl installedIfReady() {
    ConfigurationHndl installed = DefaultConfiguration::getConfigurationHndl();
    return installed && installed->getProviderType() != Provider::Type::None ? installed : nullptr;
}

zemtc::string pathToPlimsecKeyFiles() {
    const char* const globalDirectory = SystemClient::Environment::getGlobalDir();
    zemtc::string path(globalDirectory != nullptr ? globalDirectory : "", getAllocator());
    for (const char* name : {"zqb", "security", "plimsec"}) {
        FileAccessClient::joinPath(path.c_str(), name, path);
    }
    return path;
}

}  // namespace

DefaultConfiguration::DefaultConfiguration(zemtc::allocator& allocator)
    : Configuration(allocator), m_sniContexts(allocator) {}

DefaultConfiguration::DefaultConfiguration(const DefaultConfiguration& other, zemtc::allocator& allocator)
    : Configuration(other, allocator), m_sniContexts(allocator) {}

ConfigurationHndl DefaultConfiguration::getInstance(bool fips) {
    if (ConfigurationHndl ready = installedIfReady()) {
        return ready;
    }
    const LockedScope noFork(forkMutex());
    ConfigurationHndl ready = installedIfReady();
    return ready ? ready : initialize(fips);
}

ConfigurationHndl DefaultConfiguration::initialize(bool fips) {
    ConfigurationHndl configuration = getConfigurationHndl();
    if (!configuration) {
        configuration = zemtc::make_handle<DefaultConfiguration>(getAllocator(), getAllocator());
        configuration->setFipsEnabled(fips || isFipsModeEnvVarSet());
    }
    configuration->setDefaultsOf(findProviderType());
    configuration->setPathToPlimsecKeyFiles(pathToPlimsecKeyFiles());
    setConfigurationHndl(configuration);  // last, since its readers take no lock
    return configuration;
}

ConfigurationHndl DefaultConfiguration::getConfigurationHndl() {
    const Shared scope(process().config);
    return process().installed;
}

bool DefaultConfiguration::isFipsRequested() {
    try {
        // A password logon loads the library before there is a configuration.
        if (const ConfigurationHndl configuration = getConfigurationHndl()) {
            return configuration->isFipsEnabled();
        }
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during FIPS initialization, using default (off): " << error;
    }
    return isFipsModeEnvVarSet();
}

void DefaultConfiguration::setConfigurationHndl(const ConfigurationHndl& configuration) {
    ConfigurationHndl other = configuration;  // the former one goes after the lock
    const Exclusive scope(process().config);
    process().installed.swap(other);
}

ReadWriteLock& DefaultConfiguration::getReconfigureLock() {
    return process().reconfigure;
}

ReadWriteLock& DefaultConfiguration::getExternalSSLContextLock() {
    return process().externalContext;
}

ReadWriteLock& DefaultConfiguration::getInternalSSLContextLock() {
    return process().internalContext;
}

ConfigurationHndl DefaultConfiguration::copy(zemtc::allocator& allocator) const {
    return zemtc::make_handle<DefaultConfiguration>(allocator, *this, allocator);
}

// ---- Contexts

SSL::ContextHndl DefaultConfiguration::CachedContext::getOrCreate(Configuration& configuration) {
    const auto trace = [this](DiagnoseClient::TraceLevel level, const char* text) {
        if (type == SSL::ContextType::EXTERNAL && TRACE_CRYPTO.isActive(level)) {
            DiagnoseClient::TraceStream(TRACE_CRYPTO, level, __FILE__, __LINE__).stream() << text;
        }
    };
    const Shared noCleanup(getReconfigureLock());
    if (const Shared scope(lock); context) {
        trace(DiagnoseClient::TraceLevel::Info, "using cached external SSL context");
        return context;
    }
    const Exclusive scope(lock);
    trace(DiagnoseClient::TraceLevel::Info, "try to create cached external SSL context");
    if (context) {
        trace(DiagnoseClient::TraceLevel::Debug, "cached external SSL context created by other thread");
    } else {
        trace(DiagnoseClient::TraceLevel::Debug, "creating external SSL context");
        context = configuration.createContext(type, configuration.get_allocator());
    }
    return context;
}

SSL::ContextHndl DefaultConfiguration::getExternalSSLContextHandle() const {
    const Shared scope(m_external.lock);
    return m_external.context;
}

SSL::ContextHndl DefaultConfiguration::newContext(SSL::ContextType type) {
    const Shared noCleanup(getReconfigureLock());
    return createContext(type, get_allocator());
}

SSL::ContextHndl DefaultConfiguration::getDatabaseReplicationSSLContext() {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
        << "Reach unreachable code: DefaultConfiguration::getDatabaseReplicationSSLContext()";
    return nullptr;
}

void DefaultConfiguration::addSNIContext(const SSL::ContextHndl& context, const ConfigurationHndl& configuration) {
    m_sniContexts.push_back(SNIContext{configuration, context});
}

void DefaultConfiguration::reconfigure() {
    DiagnoseClient::TraceEntryExit call(TRACE_CRYPTO, DiagnoseClient::TraceLevel::Interface, __PRETTY_FUNCTION__,
                                        __FILE__, __LINE__);
    if (call.isEntered()) {
        call.stream() << "Arg this = " << static_cast<const void*>(this) << zemtc::endl;
    }
    cleanup();
}

void DefaultConfiguration::cleanup() {
    const Exclusive scope(getReconfigureLock());
    cleanupWithoutLock();
}

void DefaultConfiguration::cleanupWithoutLock() {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Resetting SSL contexts";
    cleanupExternalSSLContext();
    cleanupInternalSSLContext();
}

void DefaultConfiguration::cleanupExternalSSLContext() {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Resetting External SSL and SNI contexts";
    const Exclusive scope(m_external.lock);
    m_external.context.reset();
    m_sniContexts.clear();
}

void DefaultConfiguration::cleanupInternalSSLContext() {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Resetting Internal SSL and SNI contexts";
    const Exclusive scope(m_internal.lock);
    m_internal.context.reset();
}

}  // namespace Crypto
