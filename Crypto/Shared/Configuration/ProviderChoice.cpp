// What a configuration does with providers: it chooses one, takes its default stores and has it make contexts.
#include "BasisClient/Diagnose/TraceEntryExit.hpp"
#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptTls.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "Crypto/Shared/Provider/SystemTls.hpp"
#include "zemt/raise.hpp"

namespace Crypto {
namespace {

using DiagnoseClient::TraceLevel;
using Provider::FerrocryptTls;
using SystemClient::Environment;

bool isFerrocryptChosen() {
    const char* const directory = Environment::getenv("SECUDIR", "");
    if (!FerrocryptTls::getInstance().hasContextsAndStores() || *directory == '\0') {
        return false;
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "SECUDIR environment variable is set to '" << directory
                                        << "' => try to load the Orvik Ferrocrypt Library";
    try {
        return Provider::Provider::getInstance(Provider::Type::Ferrocrypt)->initialize();
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error loading Orvik Ferrocrypt Library: " << error;
        return false;
    }
}

zemtc::string ferrocryptStore(const char* fileName) {
    zemtc::string path(getAllocator());
    if (const char* const directory = Environment::getenv("SECUDIR")) {
        path.append(directory).append("/");
    }
    path.append(fileName);
    return path;
}

void traceSNIEntry(const SNIEntry& entry) {
    if (TRACE_CRYPTO.isActive(TraceLevel{static_cast<int>(TraceLevel::DebugFull) + 1})) {
        zemtc::string hosts(getAllocator());
        for (const zemtc::string& name : entry.hostNames) {
            hosts.append(hosts.empty() ? "'" : ", '").append(name).append("'");
        }
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "set certStore " << CryptoUtil::maskStoreName(entry.keyStoreName.c_str())
                                            << " for SNI Entry hosts: " << hosts;
    }
}

}  // namespace

Provider::Type Configuration::findProviderType() {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Find crypto provider type";
    const Provider::Type type = isFerrocryptChosen() ? Provider::Type::Ferrocrypt : Provider::Type::OpenSSL;
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Use crypto provider type: " << Provider::Type_tostring(type);
    return type;
}

void Configuration::setDefaultsOf(Provider::Type type) {
    switch (type) {
    case Provider::Type::OpenSSL: setOpenSSLDefaults(); break;
    case Provider::Type::Ferrocrypt: setFCXDefaults(); break;
    default: zemtc::raise<zemtc::runtime_error>("wrong provider");
    }
}

void Configuration::setOpenSSLDefaults() {
    const Provider::SystemTls::DefaultStores stores(get_allocator());
    setProviderType(Provider::Type::OpenSSL);
    setExternalKeyStoreName(stores.externalKeyStore.c_str());
    setExternalTrustStoreName(stores.externalTrustStore.c_str());
    m_settings.externalStores.markAsDefaults();
    if (stores.hasInternalStores) {
        setInternalKeyStoreName(stores.internalKeyStore.c_str());
        setInternalTrustStoreName(stores.internalTrustStore.c_str());
        m_settings.internalStores.markAsDefaults();
    }
}

void Configuration::setFCXDefaults() {
    const zemtc::string external = ferrocryptStore("orvikcli.pse");
    const zemtc::string internal = ferrocryptStore("orviksrv_internal.pse");
    setProviderType(Provider::Type::Ferrocrypt);
    setExternalKeyStoreName(external.c_str());
    setExternalTrustStoreName(external.c_str());
    setInternalKeyStoreName(internal.c_str());
    setInternalTrustStoreName(internal.c_str());
    m_settings.externalStores.markAsDefaults();
    m_settings.internalStores.markAsDefaults();
}

SSL::ContextHndl Configuration::createContext(Provider::Type providerType, SSL::ContextType type,
                                              zemtc::allocator& allocator) {
    DiagnoseClient::TraceEntryExit call(TRACE_CRYPTO, TraceLevel::Interface, __PRETTY_FUNCTION__, __FILE__, __LINE__);
    if (call.isEntered()) {
        call.stream() << "Arg this = " << static_cast<const void*>(this) << zemtc::endl;
    }

    SSL::ContextHndl context;
    switch (providerType) {
    case Provider::Type::OpenSSL: context = Provider::SystemTls::createContext(*this, type, allocator); break;
    case Provider::Type::Ferrocrypt:
        context = FerrocryptTls::getInstance().createContext(*this, type, nullptr, allocator);
        break;
    default: return nullptr;
    }
    try {
        context->initialize();
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception&) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "No default SSL context";
        throw;
    }
    if (providerType == Provider::Type::Ferrocrypt && type == SSL::ContextType::EXTERNAL && !m_sniEntries.empty()) {
        buildVirtualHosts(context, allocator);
    }
    return context;
}

void Configuration::buildVirtualHosts(const SSL::ContextHndl& mainContext, zemtc::allocator& allocator) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "build SNI list for context";
    FerrocryptTls& library = FerrocryptTls::getInstance();
    const auto virtualHosts = library.createVHosts(get_allocator());
    for (const SNIEntry& entry : m_sniEntries) {
        const ConfigurationHndl clone = copyWithoutLock(allocator);
        clone->setExternalKeyStoreName(entry.keyStoreName.c_str());
        clone->setExternalCertificateVerificationRequired(entry.verifyCertificate);
        const X509::CertificateStoreHndl store = X509::CertificateStore::createInstance(
            Provider::Type::Ferrocrypt, entry.keyStoreName.c_str(), nullptr, allocator, 0);
        const SSL::ContextHndl context = library.createContext(*clone, SSL::ContextType::EXTERNAL, store, allocator);
        context->initialize();
        addSNIContext(context, clone);
        virtualHosts->addContext(context, entry.hostNames);
        context->setHostNames(entry.hostNames);
        traceSNIEntry(entry);
    }
    virtualHosts->setDefaultContext(mainContext);
}

}  // namespace Crypto
