#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptLib.hpp"

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Provider {

FerrocryptLib FerrocryptLib::getInstance() {
    Provider* const system = Provider::getInstance(Type::OpenSSL);
    if (system == nullptr || !system->initialize()) {
        zemtc::raise(Crypto__ErrorOrvikCryptoLibNotAvailable(),
                     zemtc::msgarg_text("ErrorText", "the system's crypto library cannot be loaded"));
    }
    return FerrocryptLib(*system);
}

}  // namespace Crypto::Provider
