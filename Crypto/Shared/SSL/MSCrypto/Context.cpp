#include "Crypto/Shared/SSL/MSCrypto/Context.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/Mutex.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/SSL/MSCrypto/Engine.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace Crypto::SSL::MSCrypto {
namespace {

const char* keyStoreNameOf(const Configuration& configuration, ContextType type) noexcept {
    switch (type) {
    case ContextType::INTERNAL: return configuration.getInternalKeyStoreName();
    case ContextType::SYSTEMPKI: return configuration.getSystemPKIKeyStoreName();
    default: return configuration.getExternalKeyStoreName();
    }
}

/// Processes that start together take turns: a key takes seconds, and the next one in the same container would replace
/// it, after a certificate that is in use by then.
void makeOwnCertificate(X509::CertificateStore& store) {
    constexpr DWORD PATIENCE = 60'000;
    const zemtc::impl::owned_handle mutex(::CreateMutexA(nullptr, FALSE, "talvo-client.ownCertificate"));
    const DWORD outcome = ::WaitForSingleObject(mutex.get(), PATIENCE);
    const bool isOurTurn = outcome == WAIT_OBJECT_0 || outcome == WAIT_ABANDONED;
    const zemtc::impl::owned<HANDLE, ::ReleaseMutex> turn(isOurTurn ? mutex.get() : nullptr);
    if (!store.getOwnCertificate()) {
        store.createSelfSignedCertificate("CN=MSCryptoCert", 4096);
    }
}

}  // namespace

Context::Context(Configuration& configuration, ContextType type, zemtc::allocator& allocator)
    : SSL::Context(configuration, type, allocator),
      m_keyStore(X509::CertificateStore::createInstance(Provider::Type::OpenSSL, keyStoreNameOf(configuration, type),
                                                        nullptr, allocator, 0)),
      m_api(Provider::MSCryptoAPI::getInstance()) {}

void Context::initialize() {
    if (!m_api.isInitialized()) {
        zemtc::raise(Crypto__ErrorMSCryptoAPINotAvailable());
    }
    // Two first connections must not both make a key.
    static zemtc::impl::never_destroyed<SynchronizationClient::Mutex> mutex("Crypto/MSCrypto/ownCertificate",
                                                                            zemtc::quenda_component(7));
    const SynchronizationClient::LockedScope scope(mutex.value);
    if (!m_keyStore->getOwnCertificate()) {
        makeOwnCertificate(*m_keyStore);
        m_keyStore->getOwnCertificate();  // the store keeps it now, and the engines only read
    }
}

EngineHndl Context::createEngine(SSL::Engine::Type type, zemtc::allocator& allocator) {
    if (type != SSL::Engine::Type::Initiator && type != SSL::Engine::Type::Acceptor) {
        return nullptr;
    }
    return zemtc::make_handle<Engine>(allocator, type, ContextHndl::share(this), m_api, allocator);
}

}  // namespace Crypto::SSL::MSCrypto
