#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/CSE/ciphers/BlockIVCipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/CipherRSAOAEP2048.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/CryptoLibrary.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/ExceptionText.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane::ClientEncryption {
namespace {

struct Algorithm {
    CipherEnum cipher;
    std::string_view name;
    std::size_t keyLength;
};

constexpr Algorithm ALGORITHMS[] = {
    {CipherEnum::AES256CBC, "AES-256-CBC", 32},
    {CipherEnum::RSAOAEP2048, "RSA-OAEP-2048", 256},
    {CipherEnum::ARIA256CBC, "ARIA-256-CBC", 32},
};

template <class Kind, class... Arguments>
zemtc::smart_ptr<Cipher> create(ConnectionItem& item, const Arguments&... arguments) {
    try {
        return zemtc::make_smart<Kind>(item.getAllocator(), arguments..., item.getAllocator());
    } catch (const zemtc::bad_alloc& exception) {
        exception.mark_processed();
        item.error().addMemoryAllocationFailed();
    } catch (const zemtc::exception& exception) {
        const ExceptionText text(exception);
        if (std::is_base_of_v<BlockIVCipher, Kind> && !isCryptoLibraryMissing(exception)) {
            item.error().setRuntimeError(item, ErrorCode::CipherCreationFailed, text.c_str());
        } else {
            item.error().setRuntimeError(item, ErrorCode::CryptoLibraryNotInitialized);
        }
    }
    return nullptr;
}

}  // namespace

CipherEnum CipherFactory::getCipherAlgorithmFromString(std::string_view name) noexcept {
    const auto* const found = std::ranges::find_if(
        ALGORITHMS, [name](const Algorithm& each) { return zemtc::ascii::equalIgnoringCase(each.name, name); });
    return found != std::end(ALGORITHMS) ? found->cipher : CipherEnum::Unknown;
}

CipherEnum CipherFactory::getCipherAlgorithmFromKeyStoreSpec(KeyStore::KeyAlgorithm algorithm) noexcept {
    return algorithm == KeyStore::KeyAlgorithm::RSAOAEP2048 ? CipherEnum::RSAOAEP2048 : CipherEnum::Unknown;
}

KeyStore::KeyAlgorithm CipherFactory::getKeyStoreAlgorithmFromCipher(CipherEnum algorithm) noexcept {
    return algorithm == CipherEnum::RSAOAEP2048 ? KeyStore::KeyAlgorithm::RSAOAEP2048
                                                : KeyStore::KeyAlgorithm::Unspecified;
}

std::size_t CipherFactory::getCipherKeyLength(CipherEnum algorithm) noexcept {
    const auto* const found = std::ranges::find(ALGORITHMS, algorithm, &Algorithm::cipher);
    return found != std::end(ALGORITHMS) ? found->keyLength : 0;
}

zemtc::smart_ptr<Cipher> CipherFactory::getCipher(const KeyPair& keyPair, CipherEnum algorithm, CipherModeEnum mode,
                                                  ConnectionItem& item) {
    return algorithm == CipherEnum::RSAOAEP2048 ? create<CipherRSAOAEP2048>(item, &keyPair, mode) : nullptr;
}

zemtc::smart_ptr<Cipher> CipherFactory::getCipher(const zemtc::smart_ptr<CipherKey>& key, CipherEnum algorithm,
                                                  CipherModeEnum mode, EncryptionTypeEnum type, ConnectionItem& item) {
    switch (algorithm) {
    case CipherEnum::AES256CBC: return create<CipherAES256CBC>(item, key, mode, type);
    case CipherEnum::ARIA256CBC: return create<CipherARIA256CBC>(item, key, mode, type);
    default: return nullptr;
    }
}

}  // namespace Corvane::ClientEncryption
