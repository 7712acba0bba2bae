#pragma once

#include "Crypto/Shared/SSL/Context.hpp"
#include "Crypto/Shared/X509/InMemCertificateStore.hpp"

namespace Crypto::Provider {

/// All that configurations and store factories need of provider type 1 for TLS. This client has no Ferrocrypt library,
/// so every operation throws `ErrorOrvikCryptoLibNotAvailable`: nothing else may stand in for a provider that was asked
/// for by name.
class FerrocryptTls {
public:
    using InMemStore = X509::InMemCertificateStore::Handle;

    static FerrocryptTls& getInstance() noexcept;
    /// For tests: makes `replacement` the instance, until the call with null.
    static void setInstance(FerrocryptTls* replacement) noexcept;

    virtual ~FerrocryptTls() = default;

    virtual bool hasContextsAndStores() const noexcept { return false; }

    /// Returns a context that is not initialised yet. Without `keyStore` it uses that of the configuration.
    virtual SSL::ContextHndl createContext(Configuration& /*configuration*/, SSL::ContextType /*type*/,
                                           const X509::CertificateStoreHndl& /*keyStore*/,
                                           zemtc::allocator& /*allocator*/) {
        refuse();
    }
    virtual zemtc::smartptr_handle<SSL::VHosts> createVHosts(zemtc::allocator& /*allocator*/) { refuse(); }

    /// Returns `FileInvalid` for a file that is not in the library's own format.
    virtual X509::OpenCertStoreResult tryPSE(const char* /*name*/, const char* /*password*/) { refuse(); }
    /// Returns `name` as seen from the library's directory of key stores.
    virtual zemtc::string resolveRelativePath(const char* /*name*/, zemtc::allocator& /*allocator*/) { refuse(); }

    virtual X509::CertificateStoreHndl createFileBasedStore(const char* /*name*/, const char* /*password*/,
                                                            zemtc::allocator& /*allocator*/) {
        refuse();
    }
    virtual InMemStore createEmptyStore(const char* /*name*/, zemtc::allocator& /*allocator*/) { refuse(); }
    virtual InMemStore createStoreFromPEM(const char* /*name*/, const char* /*pem*/, const char* /*password*/,
                                          std::uint32_t /*conversionFlags*/, zemtc::allocator& /*allocator*/) {
        refuse();
    }
    virtual InMemStore createStoreFromPseBlob(const char* /*name*/, const void* /*blob*/, std::size_t /*length*/,
                                              zemtc::allocator& /*allocator*/) {
        refuse();
    }

    [[noreturn]] static void refuse();
};

}  // namespace Crypto::Provider
