#include "Interfaces/Corvane/impl/CSE/keys/KeyGenerator.hpp"

#include <algorithm>

#include "Crypto/Shared/Ciphers/SymmetricCipher.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/BlockIVCipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/CryptoLibrary.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/strstream.hpp"

namespace Corvane::ClientEncryption {
namespace {

using Crypto::Ciphers::SymmetricCipher;
using Crypto::Ciphers::Type;
using Crypto::Primitive::Base64;
using Kind = KeyGenerator::PEMEncodedKeyEnum;

struct Boundaries {
    const char* begin;
    const char* end;
};

/// Returns null for a kind that has none.
const Boundaries* boundariesOf(Kind kind) noexcept {
    static constexpr Boundaries PRIVATE{"-----BEGIN PRIVATE KEY-----", "-----END PRIVATE KEY-----"};
    static constexpr Boundaries PUBLIC{"-----BEGIN PUBLIC KEY-----", "-----END PUBLIC KEY-----"};
    return kind == Kind::Private ? &PRIVATE : kind == Kind::Public ? &PUBLIC : nullptr;
}

bool isSymmetric(CipherEnum algorithm) noexcept {
    return algorithm == CipherEnum::AES256CBC || algorithm == CipherEnum::ARIA256CBC;
}

bool fail(ConnectionItem& item, ErrorCode code) {
    item.error().setRuntimeError(item, code);
    return false;
}

/// Returns what `work` returns, or false after recording an exception as `failed`, or as `withoutLibrary`.
template <class Work>
bool attempt(const char* method, ConnectionItem& item, ErrorCode failed, ErrorCode withoutLibrary, const Work& work) {
    const InterfacesCommon::TracedCall call(streamerOf(item), method);
    try {
        return work();
    } catch (const zemtc::bad_alloc& exception) {
        exception.mark_processed();
        item.error().addMemoryAllocationFailed();
        return false;
    } catch (const zemtc::exception& exception) {
        exception.mark_processed();
        return fail(item, isCryptoLibraryMissing(exception) ? withoutLibrary : failed);
    }
}

/// Encodes straight into the buffer, which unlike a string is wiped.
void appendBase64(Crypto::Buffer& text, std::string_view bytes) {
    struct Writer final : zemtc::ostrstream {
        Writer(char* array, std::size_t size) : ostrstream(array, size) {}
    };
    const std::size_t start = text.size_used();
    const std::size_t length = (bytes.size() + 2) / 3 * 4;
    text.resize(start + length + 1, /*keepContent=*/true);
    Writer stream(reinterpret_cast<char*>(text.getWritable()) + start, length + 1);
    Base64::encode(bytes.data(), bytes.size(), stream);
    text.size_used(start + length);
}

void eraseAll(Crypto::Buffer& text, std::string_view unwanted) {
    for (std::size_t at = 0; (at = text.view().find(unwanted)) != std::string_view::npos;) {
        std::uint8_t* const bytes = text.getWritable();
        std::copy(bytes + at + unwanted.size(), bytes + text.size_used(), bytes + at);
        text.size_used(text.size_used() - unwanted.size());
    }
}

}  // namespace

zemtc::smart_ptr<CipherKey> KeyGenerator::generateSymmetricKey(CipherEnum algorithm, zemtc::allocator& allocator,
                                                               ConnectionItem& item) {
    constexpr ErrorCode FAILED = ErrorCode::ColumnKeyCreationFailed;
    zemtc::smart_ptr<CipherKey> key;
    attempt("KeyGenerator::generateSymmetricKey", item, FAILED, FAILED, [&] {
        Crypto::Provider::Provider& provider = requireCryptoLibrary();
        if (!isSymmetric(algorithm)) {
            return fail(item, ErrorCode::UnknownKeyAlgorithm);
        }
        const Type type = algorithm == CipherEnum::AES256CBC ? Type::AES256 : Type::ARIA256;
        Crypto::FixedSizeBuffer<BlockIVCipher::KEY_LENGTH, true> bytes;
        bytes.size_used(SymmetricCipher::getKeyLengthFor({type, Crypto::Ciphers::Mode::CBC}));
        provider.getRandomBytes(bytes.get_nc(), bytes.size_used());
        key = zemtc::make_smart<CipherKey>(allocator, bytes.view(), allocator);
        return true;
    });
    return key;
}

zemtc::smart_ptr<KeyPair> KeyGenerator::generateAsymmetricKeypair(CipherEnum algorithm, zemtc::allocator& allocator,
                                                                  ConnectionItem& item) {
    constexpr std::size_t KEY_BITS = 2048;
    constexpr auto FORMAT = Crypto::Provider::KeyEncodeFormat::X509OrPKCS8;
    zemtc::smart_ptr<KeyPair> pair;
    attempt("KeyGenerator::generateAsymmetricKeypair", item, ErrorCode::KeypairCreationFailed,
            ErrorCode::CryptoLibraryNotInitialized, [&] {
                if (algorithm != CipherEnum::RSAOAEP2048) {
                    return fail(item, ErrorCode::UnknownKeyAlgorithm);
                }
                const auto key = requireCryptoLibrary().createAsymmetricCipher(Crypto::Provider::SignType::RSA);
                key->generateKeyPair(KEY_BITS);
                Crypto::DynamicBuffer publicText;
                Crypto::DynamicBuffer privateText;
                key->exportPublicKey(FORMAT, publicText);
                key->exportPrivateKey(FORMAT, privateText);
                pair = zemtc::make_smart<RSAKeyPair>(allocator, publicText.view(), privateText.view(), allocator);
                return true;
            });
    return pair;
}

bool KeyGenerator::createEncodedKey(CipherEnum algorithm, std::string_view bytes, Crypto::Buffer& text,
                                    ConnectionItem& item, PEMEncodedKeyEnum kind) {
    constexpr ErrorCode FAILED = ErrorCode::KeypairCreationFailed;
    return attempt("KeyGenerator::createEncodedKey", item, FAILED, FAILED, [&] {
        text.clear();
        const Boundaries* const lines = boundariesOf(kind);
        if (bytes.empty() || (algorithm == CipherEnum::RSAOAEP2048 && lines == nullptr)) {
            return fail(item, FAILED);
        }
        if (isSymmetric(algorithm)) {
            appendBase64(text, bytes);
            return true;
        }
        if (algorithm != CipherEnum::RSAOAEP2048) {
            return fail(item, ErrorCode::UnknownKeyAlgorithm);
        }
        appendBase64(text << lines->begin << "\n", bytes);
        text << "\n" << lines->end << "\n";
        return true;
    });
}

bool KeyGenerator::getRawKeyBytesFromPemEncodedKey(CipherEnum algorithm, std::string_view text, Crypto::Buffer& bytes,
                                                   ConnectionItem& item, PEMEncodedKeyEnum kind) {
    constexpr ErrorCode MALFORMED = ErrorCode::UnknownKeyAlgorithm;
    return attempt("KeyGenerator::getRawKeyBytesFromPemEncodedKey", item, MALFORMED, MALFORMED, [&] {
        bytes.clear();
        const Boundaries* const lines = boundariesOf(kind);
        if (text.empty() || (algorithm == CipherEnum::RSAOAEP2048 && lines == nullptr)) {
            return fail(item, ErrorCode::KeypairCreationFailed);
        }
        if (algorithm != CipherEnum::RSAOAEP2048) {
            return fail(item, ErrorCode::UnknownKeyAlgorithm);
        }
        Crypto::DynamicBuffer body(item.getAllocator(), text.data(), text.size() - (text.ends_with('\0') ? 1 : 0));
        for (const char* const unwanted : {lines->begin, lines->end, "\n", "\r", "\t", " "}) {
            eraseAll(body, unwanted);
        }
        Base64::decode(body.get(), body.size_used(), bytes);
        return true;
    });
}

}  // namespace Corvane::ClientEncryption
