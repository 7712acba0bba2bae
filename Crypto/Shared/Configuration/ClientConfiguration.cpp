#include "Crypto/Shared/Configuration/ClientConfiguration.hpp"

#include "BasisClient/Diagnose/TraceEntryExit.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "zemt/raise.hpp"

namespace Crypto {

ClientConfiguration::ClientConfiguration(zemtc::allocator& allocator) : Configuration(allocator) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Init crypto client configuration";
    initialize();
    useProvider(findProviderType());
}

ClientConfiguration::ClientConfiguration(Provider::Type type, zemtc::allocator& allocator) : Configuration(allocator) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Init crypto client configuration with provider: "
                                        << Provider::Type_tostring(type);
    initialize();
    useProvider(type);
}

void ClientConfiguration::initialize() {
    const ConfigurationHndl defaults = getConfiguration();
    setExternalKeyStorePassword(defaults->getExternalKeyStorePassword());
    setExternalCertificateVerificationRequired(true);
    setExternalCreateSelfSignedCertificate(defaults->getExternalCreateSelfSignedCertificate());
}

void ClientConfiguration::useProvider(Provider::Type type) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Set provider default values";
    setDefaultsOf(type);
}

ConfigurationHndl ClientConfiguration::copy(zemtc::allocator& allocator) const {
    return zemtc::make_handle<ClientConfiguration>(allocator, *this, allocator);
}

void ClientConfiguration::reconfigure() {
    DiagnoseClient::TraceEntryExit call(TRACE_CRYPTO, DiagnoseClient::TraceLevel::Interface, __PRETTY_FUNCTION__,
                                        __FILE__, __LINE__);
    if (call.isEntered()) {
        call.stream() << "Arg this = " << static_cast<const void*>(this) << zemtc::endl;
    }
}

SSL::ContextHndl ClientConfiguration::newContext(SSL::ContextType type) {
    const SynchronizationClient::LockedScope scope(m_contextMutex);
    return createContext(type, get_allocator());
}

void ClientConfiguration::refuse() {
    zemtc::raise<zemtc::runtime_error>("Not Possible");
}

}  // namespace Crypto
