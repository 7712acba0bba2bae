#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptTls.hpp"

#include <atomic>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "zemt/impl/never_destroyed.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Provider {
namespace {

constinit std::atomic<FerrocryptTls*> s_replacement = nullptr;

}  // namespace

FerrocryptTls& FerrocryptTls::getInstance() noexcept {
    static zemtc::impl::never_destroyed<FerrocryptTls> withoutLibrary;
    FerrocryptTls* const replacement = s_replacement;
    return replacement != nullptr ? *replacement : withoutLibrary.value;
}

void FerrocryptTls::setInstance(FerrocryptTls* replacement) noexcept {
    s_replacement = replacement;
}

void FerrocryptTls::refuse() {
    zemtc::raise(Crypto__ErrorOrvikCryptoLibNotAvailable(),
                 zemtc::msgarg_text("ErrorText", "this client cannot load the Ferrocrypt library"));
}

}  // namespace Crypto::Provider
