#include "Interfaces/Corvane/impl/CSE/ciphers/CryptoLibrary.hpp"

#include "BasisClient/System/Environment.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Corvane::ClientEncryption {

Crypto::Provider::Provider& requireCryptoLibrary() {
    using Crypto::Provider::Provider;
    Crypto::Configuration::getConfiguration();
    Provider* const provider = SystemClient::Environment::getenv("SECUDIR") != nullptr
                                   ? Provider::getInstance(Crypto::Provider::Type::Ferrocrypt)
                                   : nullptr;
    if (provider == nullptr || !provider->initialize()) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_CRYPTO_PROVIDER_NOT_INITIALIZED());
    }
    return *provider;
}

bool isCryptoLibraryMissing(const zemtc::exception& exception) noexcept {
    return exception.error_no() == CORVANE__ERR_CORVANE_CSE_CRYPTO_PROVIDER_NOT_INITIALIZED().value() ||
           exception.error_no() == Crypto__ErrorOrvikCryptoLibNotAvailable().value();
}

}  // namespace Corvane::ClientEncryption
