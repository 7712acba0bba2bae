// The settings. ProviderChoice.cpp has the providers' defaults and the making of contexts.
#include "Crypto/Shared/Configuration/Configuration.hpp"

#include <atomic>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Exception.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/ClientConfiguration.hpp"
#include "Crypto/Shared/Configuration/DefaultConfiguration.hpp"
#include "zemt/raise.hpp"

namespace Crypto {
namespace {

using CryptoUtil::maskStoreName;

constinit std::atomic<bool> s_bSkipOpenSSL3 = false;

const char* orEmpty(const char* text) noexcept {
    return text != nullptr ? text : "";
}

const char* wordOf(bool value) noexcept {
    return value ? "true" : "false";
}

template <class Value>
void traceSetting(const char* setter, const Value& shown) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << setter << '=' << shown;
}

template <class Field, class Value>
void set(const char* setter, Field& field, const Value& value) {
    traceSetting(setter, value);
    field = value;
}

void setUnlessNull(const char* setter, zemtc::string& field, const char* text) {
    traceSetting(setter, orEmpty(text));
    if (text != nullptr) {
        field = text;
    }
}

}  // namespace

SNIEntry::SNIEntry(const SNIEntry& other, zemtc::allocator& allocator)
    : hostNames(allocator),
      keyStoreName(other.keyStoreName.c_str(), allocator),
      verifyCertificate(other.verifyCertificate) {
    for (const zemtc::string& name : other.hostNames) {
        hostNames.push_back(zemtc::string(name, allocator));
    }
}

Configuration::Settings::Settings(zemtc::allocator& allocator)
    : externalStores(allocator),
      internalStores(allocator),
      keyStorePassword(allocator),
      systemPKIKeyStoreName(allocator),
      hostname(allocator),
      targetPrincipalName(allocator),
      sniName(allocator),
      externalCipherSuites(allocator),
      internalCipherSuites(allocator),
      keyLogFile(allocator),
      plimsecPath(allocator),
      systemPKIPlimsecPath(allocator),
      fcxSecudir(allocator),
      ignoredHosts(allocator),
      applicationProtocols(allocator) {}

Configuration::Configuration(zemtc::allocator& allocator)
    : allocated_refcounted(allocator), m_settings(allocator), m_sniEntries(allocator) {}

Configuration::Configuration(const Configuration& other, zemtc::allocator& allocator) : Configuration(allocator) {
    m_settings = other.m_settings;
}

ConfigurationHndl Configuration::create(zemtc::allocator& allocator) {
    return zemtc::make_handle<ClientConfiguration>(allocator, allocator);
}

ConfigurationHndl Configuration::create(Provider::Type type, zemtc::allocator& allocator) {
    return zemtc::make_handle<ClientConfiguration>(allocator, type, allocator);
}

ConfigurationHndl Configuration::getConfiguration() {
    return DefaultConfiguration::getInstance(false);
}

ConfigurationHndl Configuration::getConfigurationHndl() {
    ConfigurationHndl installed = DefaultConfiguration::getConfigurationHndl();
    if (!installed) {
        zemtc::raise<InitializationException>("Crypto configuration not initialized");
    }
    return installed;
}

bool Configuration::isFipsModeEnvVarSet() noexcept {
    static const bool isSet = std::string_view(SystemClient::Environment::getenv("ZQB_FIPS_MODE", "")) == "1";
    return isSet;
}

void Configuration::skipOpenSSL3Loading(bool skip) noexcept {
    s_bSkipOpenSSL3 = skip;
}

bool Configuration::isOpenSSL3LoadingSkipped() noexcept {
    return s_bSkipOpenSSL3;
}

ConfigurationHndl Configuration::copyWithoutLock(zemtc::allocator& /*allocator*/) const {
    DiagnoseClient::AssertError::triggerAssertNotImplemented(__FILE__, __LINE__);
}

// ---- Provider and stores

Provider::Type Configuration::providerTypeNamed(const char* text) noexcept {
    for (const Provider::Type type : {Provider::Type::OpenSSL, Provider::Type::Ferrocrypt}) {
        if (std::string_view(orEmpty(text)) == Provider::Type_tostring(type)) {
            return type;
        }
    }
    return Provider::Type::None;
}

void Configuration::setNewExternalConfiguration(const char* type, const char* keyStore, const char* trustStore,
                                                const char* keyStorePassword) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Setting external SSL configuration: type=" << orEmpty(type)
                                       << ", keyStore=" << maskStoreName(keyStore)
                                       << ", hasKeyStorePwd=" << wordOf(keyStorePassword != nullptr)
                                       << ", trustStore=" << maskStoreName(trustStore);
    if (const Provider::Type named = providerTypeNamed(type); named != Provider::Type::None) {
        setProviderType(named);
    }
    if (keyStore != nullptr) {
        setExternalKeyStoreName(keyStore);
    }
    if (keyStorePassword != nullptr) {
        setExternalKeyStorePassword(keyStorePassword);
    }
    if (trustStore != nullptr) {
        setExternalTrustStoreName(trustStore);
    }
}

void Configuration::setNewInternalConfiguration(const char* type, const char* keyStore, const char* trustStore) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Setting internal SSL configuration: type=" << orEmpty(type)
                                       << ", keyStoreName=" << maskStoreName(keyStore)
                                       << ", trustStoreName=" << maskStoreName(trustStore);
    if (const Provider::Type named = providerTypeNamed(type); named != Provider::Type::None) {
        setProviderType(named);
    }
    if (keyStore != nullptr) {
        setInternalKeyStoreName(keyStore);
    }
    if (trustStore != nullptr) {
        setInternalTrustStoreName(trustStore);
    }
}

void Configuration::setProviderType(Provider::Type type) {
    traceSetting(__func__, Provider::Type_tostring(type));
    m_settings.providerType = type;
}

void Configuration::setExternalKeyStoreName(const char* name) {
    traceSetting(__func__, maskStoreName(name));
    m_settings.externalStores.setKeyStoreName(name);
}

void Configuration::setExternalTrustStoreName(const char* name) {
    traceSetting(__func__, maskStoreName(name));
    m_settings.externalStores.setTrustStoreName(name);
}

void Configuration::setInternalKeyStoreName(const char* name) {
    traceSetting(__func__, maskStoreName(name));
    m_settings.internalStores.setKeyStoreName(name);
}

void Configuration::setInternalTrustStoreName(const char* name) {
    traceSetting(__func__, maskStoreName(name));
    m_settings.internalStores.setTrustStoreName(name);
}

void Configuration::setSystemPKIKeyStoreName(const char* name) {
    traceSetting(__func__, maskStoreName(name));
    m_settings.systemPKIKeyStoreName.assign(name);
}

void Configuration::setExternalKeyStorePassword(const char* password) {
    traceSetting(__func__, wordOf(*orEmpty(password) != '\0'));
    m_settings.keyStorePassword.assign(password);
}

// ---- Lists and ranges

void Configuration::setValidateHostnameIgnoreHosts(const Names& hosts) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << __func__ << '=' << hosts.size() << " hostnames";
    Names copies(get_allocator());
    for (const zemtc::string& host : hosts) {
        copies.emplace_back(host, getAllocator());
    }
    m_settings.ignoredHosts = std::move(copies);
}

void Configuration::addSNIEntry(const SNIEntry& entry) {
    m_sniEntries.emplace_back(entry, get_allocator());
}

void Configuration::setSSLVersions(SSL::ProtocolVersion minimum, SSL::ProtocolVersion maximum) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "setSSLVersions min=" << minimum << " (" << minimum << "), max=" << maximum
                                        << " (" << maximum << ")";
    if (maximum < minimum) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "SSL Version configuration is not valid (" << minimum << " - " << maximum << ")";
        return;
    }
    m_settings.minimumVersion = minimum;
    m_settings.maximumVersion = maximum;
}

void Configuration::setSSLApplicationProtocols(std::span<const zemtc::string> names) {
    m_settings.applicationProtocols = names;
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "set SSL Application Protocols to: " << m_settings.applicationProtocols;
}

void Configuration::setCipherSuites(const char* setter, zemtc::string& field, const char* suites) const {
    field = orEmpty(suites);
    if (m_settings.removeCurveOptimization) {
        removeEllipticCurvesOptimizationFromCipherSuite(field);
    }
    traceSetting(setter, field);
}

void Configuration::removeEllipticCurvesOptimizationFromCipherSuites(bool always) {
    m_settings.removeCurveOptimization = always;
    removeEllipticCurvesOptimizationFromCipherSuite(m_settings.externalCipherSuites);
    removeEllipticCurvesOptimizationFromCipherSuite(m_settings.internalCipherSuites);
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << __func__ << " always=" << always
                                        << " external=" << m_settings.externalCipherSuites
                                        << ", internal=" << m_settings.internalCipherSuites;
}

void Configuration::removeEllipticCurvesOptimizationFromCipherSuite(zemtc::string& suites) {
    constexpr std::string_view MARKER = ":+EC_OPT";
    if (const std::size_t position = suites.find(MARKER); position != zemtc::string::npos) {
        suites.erase(position, MARKER.size());
    }
}

// ---- Plain values

// clang-format off
void Configuration::setHostname(const char* name) { setUnlessNull(__func__, m_settings.hostname, name); }
void Configuration::setTargetPrincipalName(const char* name) { setUnlessNull(__func__, m_settings.targetPrincipalName, name); }
void Configuration::setSNIName(const char* name) { setUnlessNull(__func__, m_settings.sniName, name); }
void Configuration::setExternalSSLCipherSuites(const char* suites) { setCipherSuites(__func__, m_settings.externalCipherSuites, suites); }
void Configuration::setInternalSSLCipherSuites(const char* suites) { setCipherSuites(__func__, m_settings.internalCipherSuites, suites); }
void Configuration::setSSLKeyLogFile(const char* name) { set(__func__, m_settings.keyLogFile, orEmpty(name)); }
void Configuration::setClientOpenSSLDefaultStoreUsed(bool used) { set(__func__, m_settings.defaultStoreUsed, used); }
void Configuration::setExternalCreateSelfSignedCertificate(bool create) { set(__func__, m_settings.createSelfSigned, create); }
void Configuration::setExternalSelfSignedCertificateKeySize(std::size_t bits) { set(__func__, m_settings.selfSignedKeySize, bits); }
void Configuration::setExternalCertificateVerificationRequired(bool required) { set(__func__, m_settings.externalVerification, required); }
void Configuration::setInternalCertificateVerificationRequired(bool required) { set(__func__, m_settings.internalVerification, required); }
void Configuration::setExternalEnforceClientCertificate(bool enforce) { set(__func__, m_settings.enforceClientCertificate, enforce); }
void Configuration::setValidateHostnameInCertificate(SSL::HostnameValidationOption option) { set(__func__, m_settings.hostnameValidation, option); }
void Configuration::setFipsEnabled(bool enabled) { set(__func__, m_settings.fipsEnabled, enabled); }
void Configuration::setExternalEnforceSSL(bool enforce) { set(__func__, m_settings.enforceSSL, enforce); }
void Configuration::setInternalTLS13Enabled(bool enabled) { set(__func__, m_settings.internalTLS13, enabled); }
void Configuration::setPathToPlimsecKeyFiles(const zemtc::string& path) { set(__func__, m_settings.plimsecPath, path); }
void Configuration::setPathToSystemPkiPlimsecKeyFiles(const zemtc::string& path) { set(__func__, m_settings.systemPKIPlimsecPath, path); }
void Configuration::setDisablePlimsecLocking(bool disable) { set(__func__, m_settings.disablePlimsecLocking, disable); }
void Configuration::setFcxSansecChinaAdapterEnabled(bool enabled) { set(__func__, m_settings.sansecAdapter, enabled); }
// clang-format on

}  // namespace Crypto
