#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptProvider.hpp"

#include "Crypto/Shared/Ciphers/Ferrocrypt/AsymmetricCipher.hpp"
#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptLib.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Provider {

Provider& FerrocryptProvider::library() const {
    if (m_library == nullptr) {
        m_library = &FerrocryptLib::getInstance().provider();
    }
    return *m_library;
}

bool FerrocryptProvider::initialize() {
    library();
    return true;
}

// `Provider::getInstance` asks for this under its lock, so it loads nothing.
const char* FerrocryptProvider::getLibraryVersion() const {
    const Provider* const loaded = m_library;
    return loaded != nullptr ? loaded->getLibraryVersion() : nullptr;
}

zemtc::auto_ptr<Ciphers::AsymmetricCipher> FerrocryptProvider::createAsymmetricCipher(SignType type) {
    return zemtc::make_auto<Ciphers::Ferrocrypt::AsymmetricCipher>(
        m_allocator, static_cast<Ciphers::AsymmetricCipher::Type>(type), library().createAsymmetricCipher(type));
}

zemtc::runtime_error FerrocryptProvider::refusal() const {
    return zemtc::make_error<zemtc::runtime_error>(
        Crypto__ErrorOrvikCryptoLibNotAvailable(),
        zemtc::msgarg_text("ErrorText", "this client cannot load the Ferrocrypt library"));
}

}  // namespace Crypto::Provider
