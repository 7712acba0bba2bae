#include "Interfaces/Corvane/impl/transport/TlsOptions.hpp"

#include "BasisClient/StringUtil.hpp"
#include "BasisClient/System/Environment.hpp"
#include "BasisClient/System/ProcessInformation.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptTls.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/raise.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

using Crypto::Configuration;
using Crypto::SSL::ContextType;
using Crypto::SSL::ProtocolVersion;

struct VersionTexts {
    ProtocolVersion version;
    const char* texts;
};

constexpr VersionTexts VERSION_TEXTS[] = {
    {ProtocolVersion::TLS10, "tls1,tls10,tlsv1,tls1.0,tls1_0,tlsv10,tlsv1.0,tlsv1_0"},
    {ProtocolVersion::TLS11, "tls11,tls1.1,tls1_1,tlsv11,tlsv1.1,tlsv1_1"},
    {ProtocolVersion::TLS12, "tls12,tls1.2,tls1_2,tlsv12,tlsv1.2,tlsv1_2"},
    {ProtocolVersion::TLS13, "tls13,tls1.3,tls1_3,tlsv13,tlsv1.3,tlsv1_3"},
    {ProtocolVersion::Max, "max,maximum,high,highest"},
};

bool isListed(std::string_view text, std::string_view list) noexcept {
    for (std::size_t start = 0; start < list.size();) {
        const std::string_view entry = list.substr(start, list.find(',', start) - start);
        if (zemtc::ascii::equalIgnoringCase(entry, text)) {
            return true;
        }
        start += entry.size() + 1;
    }
    return false;
}

/// The error's text is all of `parts`.
template <class... Parts>
[[noreturn]] void refuse(const Parts&... parts) {
    zemtc::ostringstream text(Crypto::getAllocator());
    (text << ... << parts);
    zemtc::raise(Crypto__ErrorSSLConfiguration(),
                 zemtc::msgarg_text("ErrorText", text.rdbuf()->str(Crypto::getAllocator()).c_str()));
}

/// Returns null for an empty value too, as an unset shell variable leaves it.
const char* filledArgument(const ConnectionURI& uri, const char* option) noexcept {
    const char* const text = uri.getArgument(option);
    return text != nullptr && *text != '\0' ? text : nullptr;
}

/// For the switches by which a misspelt value would let the connection trust more than it was told to.
bool strictSwitch(const ConnectionURI& uri, const char* option, bool defaultValue) {
    const char* const text = filledArgument(uri, option);
    if (text != nullptr && !InterfacesCommon::validateBoolPropertySetting(text)) {
        refuse("invalid value for ", option);
    }
    return InterfacesCommon::getBoolPropertyValue(text, defaultValue);
}

void readVersion(const ConnectionURI& uri, const char* option, ProtocolVersion& version) {
    if (const char* const text = filledArgument(uri, option)) {
        version = TlsOptions::parseSslProtocolVersion(text, option);
    }
}

const char* keyLogFileOfEnvironment() {
    static const zemtc::impl::never_destroyed<zemtc::string> name(
        SystemClient::Environment::getenv("SSLKEYLOGFILE", ""), Crypto::getAllocator());
    return name.value.empty() ? nullptr : name.value.c_str();
}

zemtc::string withProcessId(const char* fileName, zemtc::allocator& allocator) {
    zemtc::string name(fileName, allocator);
    if (const std::size_t position = name.find("%p"); position != zemtc::string::npos) {
        char digits[16];
        BasisClient::snprintf(digits, sizeof digits, "%d", SystemClient::ProcessInformation::getProcessID());
        name.replace(position, 2, digits);
    }
    return name;
}

TlsOptions readReplicationOptions(const ConnectionURI& uri) {
    TlsOptions options;
    options.contextType = ContextType::DATABASE_REPLICATION;
    options.providerType = Crypto::Provider::Type::Ferrocrypt;
    options.hostNameInCertificate = uri.getArgument("sslHostNameInCertificate");
    return options;
}

TlsOptions readClientOptions(const ConnectionURI& uri) {
    TlsOptions options;
    options.providerName = uri.getArgument(Configuration::cSslCryptoProviderIniStr);
    options.providerType = Configuration::providerTypeNamed(options.providerName);
    options.keyStore = uri.getArgument(Configuration::cSslExternalKeyStoreNameIniStr);
    options.keyStorePassword = uri.getArgument(Configuration::cSslExternalKeyStorePasswordIniStr);
    options.trustStore = uri.getArgument("sslTrustStore");
    options.usesDefaultTrustStore = strictSwitch(uri, "sslUseDefaultTrustStore", true);
    options.createsSelfSignedCertificate = uri.getBooleanArgument("sslCreateSelfSignedCertificate", false);
    options.validatesCertificate = strictSwitch(uri, "sslValidateCertificate", true);
    options.hostNameInCertificate =
        options.validatesCertificate ? uri.getArgument("sslHostNameInCertificate") : nullptr;
    options.sniName = uri.getBooleanArgument("sslSNIRequest", true) ? uri.getArgument("sslSNIHostname") : "*";

    readVersion(uri, "sslMinProtocolVersion", options.minimumVersion);
    readVersion(uri, "sslMaxProtocolVersion", options.maximumVersion);
    if (options.maximumVersion < options.minimumVersion) {
        refuse("SSL Version configuration is not valid (", options.minimumVersion, " - ", options.maximumVersion, ")");
    }

    const char* const keyLogFile = filledArgument(uri, "sslKeyLogFile");
    options.keyLogFile = keyLogFile != nullptr ? keyLogFile : keyLogFileOfEnvironment();
    return options;
}

}  // namespace

std::optional<TlsOptions> TlsOptions::read(const ConnectionURI& uri) {
    const bool isEncrypted = strictSwitch(uri, Configuration::cSslEncrypt, false);
    const bool isReplication = uri.getBooleanArgument("sslDatabaseReplication", false);
    if (!isEncrypted && !isReplication) {
        return std::nullopt;
    }
    const TlsOptions options = isReplication ? readReplicationOptions(uri) : readClientOptions(uri);
    using Crypto::Provider::FerrocryptTls;
    if (options.providerType == Crypto::Provider::Type::Ferrocrypt &&
        !FerrocryptTls::getInstance().hasContextsAndStores()) {
        FerrocryptTls::refuse();
    }
    return options;
}

ProtocolVersion TlsOptions::parseSslProtocolVersion(const char* text, const char* option) {
    for (const VersionTexts& row : VERSION_TEXTS) {
        if (isListed(text, row.texts)) {
            return row.version;
        }
    }
    zemtc::raise(CORVANE__ERR_CORVANE_UNKNOWN_SSL_PROTOCOL_VERSION(), zemtc::msgarg_text("version", text),
                 zemtc::msgarg_text("param", option));
}

Crypto::ConfigurationHndl TlsOptions::createConfiguration(const char* host, zemtc::allocator& allocator) const {
    Crypto::ConfigurationHndl configuration = providerType == Crypto::Provider::Type::None
                                                  ? Configuration::create(allocator)
                                                  : Configuration::create(providerType, allocator);
    const bool isClient = contextType == ContextType::EXTERNAL;
    if (isClient) {
        configuration->setNewExternalConfiguration(providerName, keyStore, trustStore, keyStorePassword);
    }
    configuration->setExternalCertificateVerificationRequired(validatesCertificate);
    if (hostNameInCertificate != nullptr) {
        configuration->setTargetPrincipalName(hostNameInCertificate);
    }
    configuration->setHostname(host);
    if (!isClient) {
        configuration->setExternalCreateSelfSignedCertificate(false);
        return configuration;
    }

    if (sniName != nullptr) {
        configuration->setSNIName(sniName);
    }
    if (createsSelfSignedCertificate) {
        configuration->setExternalCreateSelfSignedCertificate(true);
    }
    if (!usesDefaultTrustStore) {
        configuration->setClientOpenSSLDefaultStoreUsed(false);
    }
    configuration->setSSLVersions(minimumVersion, maximumVersion);
    if (keyLogFile != nullptr) {
        configuration->setSSLKeyLogFile(withProcessId(keyLogFile, allocator).c_str());
    }
    return configuration;
}

}  // namespace Corvane
