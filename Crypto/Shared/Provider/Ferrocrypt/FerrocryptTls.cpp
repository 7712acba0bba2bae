#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptTls.hpp"

#include <atomic>

#include "BasisClient/Synchronization/ForkMutex.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Provider {
namespace {

constinit std::atomic<FerrocryptTls*> s_replacement = nullptr;

}  // namespace

FerrocryptTls& FerrocryptTls::getInstance() noexcept {
    FerrocryptTls* const replacement = s_replacement;
    return replacement != nullptr ? *replacement : SynchronizationClient::onlyInstance<FerrocryptTls>();
}

void FerrocryptTls::setInstance(FerrocryptTls* replacement) noexcept {
    s_replacement = replacement;
}

void FerrocryptTls::refuse() {
    zemtc::raise(Crypto__ErrorOrvikCryptoLibNotAvailable(),
                 zemtc::msgarg_text("ErrorText", "this client cannot load the Ferrocrypt library"));
}

}  // namespace Crypto::Provider
