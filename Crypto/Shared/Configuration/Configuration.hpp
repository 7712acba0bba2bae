#pragma once

#include <span>

#include "Crypto/Shared/Configuration/PropertyNames.hpp"
#include "Crypto/Shared/Configuration/SslStoreDetails.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "Crypto/Shared/SSL/ApplicationProtocols.hpp"
#include "Crypto/Shared/SSL/Context.hpp"

namespace Crypto {

class Configuration;
using ConfigurationHndl = zemtc::smartptr_handle<Configuration>;

/// The certificate with which a server answers clients that ask for one of these host names.
struct SNIEntry {
    explicit SNIEntry(zemtc::allocator& allocator) : hostNames(allocator), keyStoreName(allocator) {}
    SNIEntry(const SNIEntry& other, zemtc::allocator& allocator);

    SSL::HostNames hostNames;
    SecretText keyStoreName;
    bool verifyCertificate = false;
};

/// The crypto settings of one connection (`ClientConfiguration`) or of the process (`DefaultConfiguration`), and the
/// source of TLS contexts. "External" are the connections of a client to its server.
///
/// There is no lock: fill a configuration before it is shared. Setters trace the new value at level Debug. Unless said
/// otherwise a null text is the empty one.
class Configuration : public zemtc::allocated_refcounted, public PropertyNames {
public:
    using Names = zemtc::vector<zemtc::string>;

    /// Return a new client configuration, for the provider of `findProviderType` or for the given one.
    static ConfigurationHndl create(zemtc::allocator& allocator);
    static ConfigurationHndl create(Provider::Type type, zemtc::allocator& allocator);
    /// Returns the default configuration, and makes it on first need.
    static ConfigurationHndl getConfiguration();
    /// The same, but throws `InitializationException` when there is none.
    static ConfigurationHndl getConfigurationHndl();

    /// Returns the provider to use where none is named: Ferrocrypt when it has TLS and `SECUDIR` is set, else type 0.
    static Provider::Type findProviderType();
    /// Whether `ZQB_FIPS_MODE` was "1" at the first call.
    static bool isFipsModeEnvVarSet() noexcept;
    /// Makes the search for OpenSSL pass over the file names of version 3.
    static void skipOpenSSL3Loading(bool skip) noexcept;
    static bool isOpenSSL3LoadingSkipped() noexcept;

    /// Returns a copy of all settings but the SNI entries.
    virtual ConfigurationHndl copy(zemtc::allocator& allocator) const = 0;
    /// Only the default configuration has it; elsewhere it ends the process.
    virtual ConfigurationHndl copyWithoutLock(zemtc::allocator& allocator) const;

    // ---- Contexts. They refer to this configuration, which must outlive them.

    /// These drop cached contexts.
    virtual void reconfigure() = 0;
    virtual void cleanup() = 0;
    virtual void cleanupExternalSSLContext() = 0;
    virtual void cleanupInternalSSLContext() = 0;

    /// These return null for a provider without TLS.
    virtual SSL::ContextHndl getExternalSSLContext() = 0;
    virtual SSL::ContextHndl getDatabaseReplicationSSLContext() = 0;
    virtual SSL::ContextHndl getHttpsSSLContext() = 0;
    virtual SSL::ContextHndl getSystemPKISSLContext() = 0;
    virtual SSL::ContextHndl getInternalSSLContext() = 0;
    /// Returns the cached external context, and never makes one.
    virtual SSL::ContextHndl getExternalSSLContextHandle() const = 0;
    /// Is handed the context of each SNI entry with the copy that it was made from.
    virtual void addSNIContext(const SSL::ContextHndl& /*context*/, const ConfigurationHndl& /*configuration*/) {}

    /// Return a new, initialised context, or null for a provider without TLS. Throw when a store can't be loaded.
    SSL::ContextHndl createContext(Provider::Type providerType, SSL::ContextType type, zemtc::allocator& allocator);
    SSL::ContextHndl createContext(SSL::ContextType type, zemtc::allocator& allocator) {
        return createContext(getProviderType(), type, allocator);
    }

    // ---- Provider and stores

    /// Set the provider type and the names of its default stores.
    void setOpenSSLDefaults();
    void setFCXDefaults();
    /// Calls the one of `type`. Throws `zemtc::runtime_error` for a provider that has none.
    void setDefaultsOf(Provider::Type type);

    /// Take the texts of connect properties. Null changes nothing, and nor does a type that is not exactly a name.
    void setNewExternalConfiguration(const char* type, const char* keyStore, const char* trustStore,
                                     const char* keyStorePassword);
    void setNewInternalConfiguration(const char* type, const char* keyStore, const char* trustStore);
    /// Returns the provider with TLS whose name is exactly `text`, else `None`.
    static Provider::Type providerTypeNamed(const char* text) noexcept;

    Provider::Type getProviderType() const noexcept { return m_settings.providerType; }
    void setProviderType(Provider::Type type);

    const SslStoreDetails& getExternalStoreDetails() const noexcept { return m_settings.externalStores; }
    const char* getExternalKeyStoreName() const noexcept { return m_settings.externalStores.getKeyStoreName(); }
    const char* getExternalTrustStoreName() const noexcept { return m_settings.externalStores.getTrustStoreName(); }
    void setExternalKeyStoreName(const char* name);
    void setExternalTrustStoreName(const char* name);

    /// Null without a password.
    const char* getExternalKeyStorePassword() const noexcept {
        return m_settings.keyStorePassword.empty() ? nullptr : m_settings.keyStorePassword.c_str();
    }
    void setExternalKeyStorePassword(const char* password);

    const SslStoreDetails& getInternalStoreDetails() const noexcept { return m_settings.internalStores; }
    const char* getInternalKeyStoreName() const noexcept { return m_settings.internalStores.getKeyStoreName(); }
    const char* getInternalTrustStoreName() const noexcept { return m_settings.internalStores.getTrustStoreName(); }
    void setInternalKeyStoreName(const char* name);
    void setInternalTrustStoreName(const char* name);

    const char* getSystemPKIKeyStoreName() const noexcept { return m_settings.systemPKIKeyStoreName.c_str(); }
    void setSystemPKIKeyStoreName(const char* name);

    /// Whether the system's authorities are trusted beside the trust store.
    bool clientOpenSSLDefaultStoreUsed() const noexcept { return m_settings.defaultStoreUsed; }
    void setClientOpenSSLDefaultStoreUsed(bool used);

    /// Whether a key store that doesn't exist yet gets a new key, of this size in bits, and a certificate.
    bool getExternalCreateSelfSignedCertificate() const noexcept { return m_settings.createSelfSigned; }
    void setExternalCreateSelfSignedCertificate(bool create);
    std::size_t getExternalSelfSignedCertificateKeySize() const noexcept { return m_settings.selfSignedKeySize; }
    void setExternalSelfSignedCertificateKeySize(std::size_t bits);

    // ---- The peer. Null leaves one of its three names as it is.

    /// The host that the connection goes to.
    const zemtc::string& getHostname() const noexcept { return m_settings.hostname; }
    void setHostname(const char* name);
    /// The name that the certificate must have, in place of the host's; "*" for any.
    const zemtc::string& getTargetPrincipalName() const noexcept { return m_settings.targetPrincipalName; }
    void setTargetPrincipalName(const char* name);
    /// The server name to send, in place of the other two; "*" for none.
    const zemtc::string& getSNIName() const noexcept { return m_settings.sniName; }
    void setSNIName(const char* name);

    bool externalCertificateVerificationRequired() const noexcept { return m_settings.externalVerification; }
    void setExternalCertificateVerificationRequired(bool required);
    bool internalCertificateVerificationrequired() const noexcept { return m_settings.internalVerification; }
    void setInternalCertificateVerificationRequired(bool required);
    bool externalEnforceClientCertificate() const noexcept { return m_settings.enforceClientCertificate; }
    void setExternalEnforceClientCertificate(bool enforce);

    SSL::HostnameValidationOption getValidateHostnameInCertificate() const noexcept {
        return m_settings.hostnameValidation;
    }
    void setValidateHostnameInCertificate(SSL::HostnameValidationOption option);
    const Names& getValidateHostnameIgnoreHosts() const noexcept { return m_settings.ignoredHosts; }
    void setValidateHostnameIgnoreHosts(const Names& hosts);

    const zemtc::list<SNIEntry>& getSNIEntryList() const noexcept { return m_sniEntries; }
    void addSNIEntry(const SNIEntry& entry);

    // ---- The protocol

    void getSSLVersions(SSL::ProtocolVersion& minimum, SSL::ProtocolVersion& maximum) const noexcept {
        minimum = m_settings.minimumVersion;
        maximum = m_settings.maximumVersion;
    }
    /// An empty range is traced at level Error and changes nothing.
    void setSSLVersions(SSL::ProtocolVersion minimum, SSL::ProtocolVersion maximum);

    const char* getExternalSSLCipherSuites() const noexcept { return m_settings.externalCipherSuites.c_str(); }
    const char* getInternalSSLCipherSuites() const noexcept { return m_settings.internalCipherSuites.c_str(); }
    void setExternalSSLCipherSuites(const char* suites);
    void setInternalSSLCipherSuites(const char* suites);
    /// Removes the first ":+EC_OPT" from both lists, and with `always` from those that are set later.
    void removeEllipticCurvesOptimizationFromCipherSuites(bool always);
    static void removeEllipticCurvesOptimizationFromCipherSuite(zemtc::string& suites);

    const SSL::ApplicationProtocols& getSSLApplicationProtocols() const noexcept {
        return m_settings.applicationProtocols;
    }
    void setSSLApplicationProtocols(std::span<const zemtc::string> names);

    /// Where the session secrets are written; null for nowhere.
    const char* getSSLKeyLogFile() const noexcept {
        return m_settings.keyLogFile.empty() ? nullptr : m_settings.keyLogFile.c_str();
    }
    void setSSLKeyLogFile(const char* name);

    bool isFipsEnabled() const noexcept { return m_settings.fipsEnabled; }
    void setFipsEnabled(bool enabled);

    // ---- Settings of servers, which the client only stores and copies

    bool getExternalEnforceSSL() const noexcept { return m_settings.enforceSSL; }
    void setExternalEnforceSSL(bool enforce);
    bool internalTLS13Enabled() const noexcept { return m_settings.internalTLS13; }
    void setInternalTLS13Enabled(bool enabled);
    bool getSystemPKIActivated() const noexcept { return m_settings.systemPKIActivated; }
    void setSystemPKIActivated(bool activated) noexcept { m_settings.systemPKIActivated = activated; }

    const char* getPathToPlimsecKeyFiles() const noexcept { return m_settings.plimsecPath.c_str(); }
    void setPathToPlimsecKeyFiles(const zemtc::string& path);
    const char* getPathToSystemPkiPlimsecKeyFiles() const noexcept { return m_settings.systemPKIPlimsecPath.c_str(); }
    void setPathToSystemPkiPlimsecKeyFiles(const zemtc::string& path);
    bool getDisablePlimsecLocking() const noexcept { return m_settings.disablePlimsecLocking; }
    void setDisablePlimsecLocking(bool disable);

    const char* getFcxSecudir() const noexcept { return m_settings.fcxSecudir.c_str(); }
    void setFcxSecudir(const zemtc::string& directory) { m_settings.fcxSecudir = directory; }
    bool fcxSansecChinaAdapterEnabled() const noexcept { return m_settings.sansecAdapter; }
    void setFcxSansecChinaAdapterEnabled(bool enabled);

protected:
    explicit Configuration(zemtc::allocator& allocator);
    Configuration(const Configuration& other, zemtc::allocator& allocator);

private:
    /// All that a copy gets.
    struct Settings {
        explicit Settings(zemtc::allocator& allocator);

        Provider::Type providerType = Provider::Type::None;
        SSL::ProtocolVersion minimumVersion = SSL::ProtocolVersion::TLS10;
        SSL::ProtocolVersion maximumVersion = SSL::ProtocolVersion::Max;
        SSL::HostnameValidationOption hostnameValidation = SSL::HostnameValidationOption::ThrowError;
        std::size_t selfSignedKeySize = 4096;

        bool externalVerification = false;
        bool internalVerification = true;
        bool enforceClientCertificate = true;
        bool createSelfSigned = false;
        bool defaultStoreUsed = true;
        bool removeCurveOptimization = false;
        bool fipsEnabled = false;
        bool enforceSSL = false;
        bool internalTLS13 = false;
        bool systemPKIActivated = true;
        bool disablePlimsecLocking = false;
        bool sansecAdapter = false;

        SslStoreDetails externalStores;
        SslStoreDetails internalStores;
        SecretText keyStorePassword;
        SecretText systemPKIKeyStoreName;
        zemtc::string hostname;
        zemtc::string targetPrincipalName;
        zemtc::string sniName;
        zemtc::string externalCipherSuites;
        zemtc::string internalCipherSuites;
        zemtc::string keyLogFile;
        zemtc::string plimsecPath;
        zemtc::string systemPKIPlimsecPath;
        zemtc::string fcxSecudir;
        Names ignoredHosts;  ///< The names lie on the crypto allocator, so that any copy may share them.
        SSL::ApplicationProtocols applicationProtocols;
    };

    void setCipherSuites(const char* setter, zemtc::string& field, const char* suites) const;
    void buildVirtualHosts(const SSL::ContextHndl& mainContext, zemtc::allocator& allocator);

    Settings m_settings;
    zemtc::list<SNIEntry> m_sniEntries;
};

}  // namespace Crypto
