#include "Crypto/Shared/Provider/Provider.hpp"

#include <atomic>
#include <cmath>

#include "BasisClient/Synchronization/ForkMutex.hpp"
#include "Crypto/Shared/Common/Allocator.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptProvider.hpp"
#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"
#include "Crypto/Shared/Provider/SystemProvider.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Provider {
namespace {

void traceLibrary(const Provider& provider) {
    const char* const version = provider.getLibraryVersion() != nullptr ? provider.getLibraryVersion() : "";
    if (provider.getType() == Type::OpenSSL) {  // its version text names the library
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Using crypto lib " << version;
    } else {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Using crypto lib " << provider.getLibraryName() << ":" << version;
    }
}

template <class LibraryProvider>
Provider* libraryProvider() {
    const std::atomic_ref<LibraryProvider*> instance(LibraryProvider::s_pProvider);
    if (instance.load(std::memory_order_acquire) == nullptr) {
        const SynchronizationClient::LockedScope noFork(SynchronizationClient::forkMutex());
        if (instance.load(std::memory_order_relaxed) == nullptr) {
            auto made = zemtc::make_auto<LibraryProvider>(getAllocator(), getAllocator());
            traceLibrary(*made);
            instance.store(made.release(), std::memory_order_release);
        }
    }
    return instance.load(std::memory_order_relaxed);
}

bool issuesAnother(const zemtc::vector<Provider::CertificateHandle>& chain, std::size_t position) {
    const auto subject = chain[position]->getSubject();
    for (std::size_t other = 0; subject && other < chain.size(); ++other) {
        if (other != position) {
            const auto issuer = chain[other]->getIssuer();
            if (issuer && *subject == *issuer) {
                return true;
            }
        }
    }
    return false;
}

}  // namespace

Provider* Provider::getInstance(Type type) {
    switch (type) {
    case Type::OpenSSL: return libraryProvider<SystemProvider>();
    case Type::Ferrocrypt: return libraryProvider<FerrocryptProvider>();
    case Type::Internal: return &SynchronizationClient::onlyInstance<InternalProvider>(getAllocator());
    case Type::None: break;
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Wrong Provider";
    return nullptr;
}

Provider* Provider::getInstance() {
    return getInstance(Configuration::getConfiguration()->getProviderType());
}

void Provider::shutdown() {
    zemtc::destroy(FerrocryptProvider::s_pProvider, getAllocator());
    zemtc::destroy(SystemProvider::s_pProvider, getAllocator());
}

void Provider::computeHash(HashType type, const void* data, std::size_t length, Buffer& out) {
    const auto calculator = createHashCalculator(type);
    calculator->update(static_cast<const std::uint8_t*>(data), length);
    const std::size_t digestLength = calculator->getLength();
    out.resize(digestLength);
    out.size_used(calculator->final(out.getWritable(), digestLength));
}

void Provider::checkPBKDF2Arguments(const Buffer& salt, std::size_t keyLength, std::size_t iterations) {
    if (salt.empty()) {
        zemtc::raise<zemtc::invalid_argument>("salt is empty");
    }
    if (iterations == 0) {
        zemtc::raise<zemtc::invalid_argument>("rounds must be at least one");
    }
    if (keyLength == 0) {
        zemtc::raise<zemtc::invalid_argument>("outputSize must be set");
    }
}

template <>
void Provider::getRandomNumber<double>(double& out, double min, double max) {
    constexpr std::uint64_t MANTISSA = (std::uint64_t{1} << 52) - 1;
    std::uint64_t bits = 0;
    getRandomBytes(reinterpret_cast<std::uint8_t*>(&bits), sizeof(bits));
    out = std::fma(max - min, static_cast<double>(bits & MANTISSA) / static_cast<double>(MANTISSA), min);
}

Provider::CertificateHandle Provider::getCertificateLeafFromChain(const zemtc::vector<CertificateHandle>& chain) {
    for (std::size_t position = 0; position < chain.size(); ++position) {
        if (!issuesAnother(chain, position)) {
            return chain[position];
        }
    }
    return nullptr;
}

}  // namespace Crypto::Provider
