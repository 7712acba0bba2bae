#include "Crypto/Shared/Provider/SystemTls.hpp"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>

#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/SSL/OpenSSL/Context.hpp"
#include "Crypto/Shared/X509/OpenSSL/CertificateStore.hpp"

namespace Crypto::Provider::SystemTls {
namespace {

using SystemClient::Environment;

zemtc::string homeDirectory(zemtc::allocator& allocator) {
    constexpr std::size_t LARGEST_ENTRY = 1 << 20;
    zemtc::vector<char> texts(1024, allocator);
    passwd entry{};
    passwd* found = nullptr;
    while (::getpwuid_r(::getuid(), &entry, texts.data(), texts.size(), &found) == ERANGE &&
           texts.size() < LARGEST_ENTRY) {
        texts.resize(2 * texts.size());
    }
    return {found != nullptr ? found->pw_dir : Environment::getenv("HOME", ""), allocator};
}

}  // namespace

SSL::ContextHndl createContext(Configuration& configuration, SSL::ContextType type, zemtc::allocator& allocator) {
    return zemtc::make_handle<SSL::OpenSSL::Context>(allocator, configuration, type, allocator);
}

X509::CertificateStoreHndl createStore(const char* name, const char* password, zemtc::allocator& allocator) {
    return zemtc::make_handle<X509::OpenSSL::CertificateStore>(allocator, name, nullptr, password, allocator);
}

X509::InMemCertificateStore::Handle createStoreFromPEM(const char* name, const char* pem, const char* password,
                                                       std::uint32_t conversionFlags, zemtc::allocator& allocator) {
    return X509::OpenSSL::CertificateStore::createInstanceFromPEMString(name, pem, password, conversionFlags,
                                                                        allocator);
}

DefaultStores::DefaultStores(zemtc::allocator& allocator)
    : externalKeyStore(homeDirectory(allocator)),
      externalTrustStore(externalKeyStore),
      internalKeyStore(allocator),
      internalTrustStore(allocator) {
    externalKeyStore += "/.ssl/key.pem";
    externalTrustStore += "/.ssl/trust.pem";
    if (const char* const directory = Environment::getenv("ORVIK_RETRIEVAL_PATH")) {
        hasInternalStores = true;
        internalKeyStore.assign(directory).append("/ssl/key.pem");
        internalTrustStore.assign(directory).append("/ssl/trust.pem");
    }
}

}  // namespace Crypto::Provider::SystemTls
