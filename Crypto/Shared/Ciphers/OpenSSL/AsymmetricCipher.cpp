#include "Crypto/Shared/Ciphers/OpenSSL/AsymmetricCipher.hpp"

#include <algorithm>

#include "Crypto/Shared/X509/OpenSSL/Keys.hpp"

namespace Crypto::Ciphers::OpenSSL {
namespace {

using Api = Provider::OpenSSL;
using Functions = Provider::OpenSSLFunctions;
using KeyType = AsymmetricCipher::Type;
using Provider::own;
using X509::OpenSSL::PrivateKey;
using X509::OpenSSL::PublicKey;

struct Algorithm {
    KeyType type;
    int id;
    const char* name;  ///< By which 3.x generates it.
};

constexpr Algorithm ALGORITHMS[] = {
    {KeyType::RSA, EVP_PKEY_RSA, "RSA"},
    {KeyType::ECDSA, EVP_PKEY_EC, "EC"},
    {KeyType::EdDSA25519, EVP_PKEY_ED25519, "ED25519"},
    {KeyType::EdDSA448, EVP_PKEY_ED448, "ED448"},
};

Algorithm algorithmOf(KeyType type) noexcept {
    const auto* const found = std::ranges::find(ALGORITHMS, type, &Algorithm::type);
    return found != std::end(ALGORITHMS) ? *found : Algorithm{type, EVP_PKEY_NONE, ""};
}

int curveOf(std::size_t keySize) {
    switch (keySize) {
    case 256: return NID_X9_62_prime256v1;
    case 384: return NID_secp384r1;
    case 521:
    case 528: return NID_secp521r1;
    default:
        zemtc::raise<zemtc::invalid_argument>(
            "No curve for key size $keySize$: only 256, 384 or 521(528) are supported",
            zemtc::message_argument("keySize", keySize));
    }
}

[[noreturn]] void refuseUse(const char* message, zemtc::call_site site = zemtc::call_site()) {
    constexpr int WRONG_USE_OF_KEY = 2120042;
    zemtc::tThrow(zemtc::logic_error(site.file, site.line, WRONG_USE_OF_KEY, message));
}

/// Returns whether the format is the generic one.
bool isGenericForm(Provider::KeyEncodeFormat format) {
    if (format != Provider::KeyEncodeFormat::PKCS1 && format != Provider::KeyEncodeFormat::X509OrPKCS8) {
        zemtc::raise<zemtc::runtime_error>("not implemented");
    }
    return format == Provider::KeyEncodeFormat::X509OrPKCS8;
}

/// The functions of one direction of RSA.
struct RsaDirection {
    decltype(Functions::EVP_PKEY_encrypt_init) Functions::*init;
    const char* initName;
    decltype(Functions::EVP_PKEY_encrypt) Functions::*run;
    const char* runName;
    decltype(Functions::RSA_public_encrypt) Functions::*runBefore3;
    const char* runBefore3Name;
};

// clang-format off
constexpr RsaDirection ENCRYPTION{&Functions::EVP_PKEY_encrypt_init, "EVP_PKEY_encrypt_init",
                                  &Functions::EVP_PKEY_encrypt,      "EVP_PKEY_encrypt",
                                  &Functions::RSA_public_encrypt,    "RSA_public_encrypt"};
constexpr RsaDirection DECRYPTION{&Functions::EVP_PKEY_decrypt_init, "EVP_PKEY_decrypt_init",
                                  &Functions::EVP_PKEY_decrypt,      "EVP_PKEY_decrypt",
                                  &Functions::RSA_private_decrypt,   "RSA_private_decrypt"};
// clang-format on

void runRsa(const Api& api, const RsaDirection& direction, EVP_PKEY* key, const Buffer& input, DynamicBuffer& out) {
    if (!api.isVersion3()) {
        out.resize(static_cast<std::size_t>(api.EVP_PKEY_get_size(key)));
        const auto rsa = own(api.check(api.EVP_PKEY_get1_RSA(key), "EVP_PKEY_get1_RSA"), api.RSA_free);
        const int length = (api.*direction.runBefore3)(Api::toInt(input.size_used()), input.get(), out.getWritable(),
                                                       rsa.get(), RSA_PKCS1_OAEP_PADDING);
        if (length < 0) {
            api.throwLibError(direction.runBefore3Name);
        }
        out.size_used(static_cast<std::size_t>(length));
        return;
    }
    const auto context =
        own(api.EVP_PKEY_CTX_new_from_pkey(api.getLibraryContext(), key, nullptr), api.EVP_PKEY_CTX_free);
    api.check(context.get(), "EVP_PKEY_CTX_new_from_pkey");
    api.check((api.*direction.init)(context.get()), direction.initName);
    api.check(api.EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING), "EVP_PKEY_CTX_set_ras_padding");
    std::size_t length = 0;
    api.check((api.*direction.run)(context.get(), nullptr, &length, input.get(), input.size_used()), direction.runName);
    out.resize(length);
    api.check((api.*direction.run)(context.get(), out.getWritable(), &length, input.get(), input.size_used()),
              direction.runName);
    out.size_used(length);
}

}  // namespace

zemtc::auto_ptr<Ciphers::AsymmetricCipher> AsymmetricCipher::createForKey(std::string_view pem, const Api& api,
                                                                          zemtc::allocator& allocator) {
    const bool isPrivate = pem.find(" PRIVATE ") != std::string_view::npos;
    if (!isPrivate && pem.find(" PUBLIC ") == std::string_view::npos) {
        zemtc::raise<zemtc::invalid_argument>("Not a private or public key");
    }
    auto key = isPrivate ? PrivateKey::loadRawPrivateKeyFromPEM(pem, nullptr, api)
                         : PublicKey::loadRawPublicKeyFromPEM(pem, api);
    const int id = api.EVP_PKEY_get_id(key.get());
    const auto* const algorithm = std::ranges::find(ALGORITHMS, id, &Algorithm::id);
    if (algorithm == std::end(ALGORITHMS)) {
        zemtc::raise<zemtc::invalid_argument>("Unsupported key type: $type$", zemtc::message_argument("type", id));
    }
    auto cipher = zemtc::make_auto<AsymmetricCipher>(allocator, algorithm->type, api);
    cipher->importKey(std::move(key), isPrivate);
    return cipher;
}

void AsymmetricCipher::generateKeyPair(std::size_t keySize) {
    // The values of 3.x and of the older libraries alike.
    constexpr int PARAMETER_GENERATION = 2;
    constexpr int KEY_GENERATION = 4;

    const Algorithm algorithm = algorithmOf(m_type);
    const auto context =
        own(m_api.isVersion3()
                ? m_api.check(m_api.EVP_PKEY_CTX_new_from_name(m_api.getLibraryContext(), algorithm.name, nullptr),
                              "EVP_PKEY_CTX_new_from_name")
                : m_api.check(m_api.EVP_PKEY_CTX_new_id(algorithm.id, nullptr), "EVP_PKEY_CTX_new_id"),
            m_api.EVP_PKEY_CTX_free);
    m_api.check(m_api.EVP_PKEY_keygen_init(context.get()), "EVP_PKEY_keygen_init");
    if (m_type == Type::RSA) {
        m_api.check(m_api.EVP_PKEY_CTX_ctrl(context.get(), algorithm.id, KEY_GENERATION, EVP_PKEY_CTRL_RSA_KEYGEN_BITS,
                                            Api::toInt(keySize), nullptr),
                    "EVP_PKEY_CTX_set_rsa_keygen_bits");
    } else if (m_type == Type::ECDSA) {
        m_api.check(m_api.EVP_PKEY_CTX_ctrl(context.get(), algorithm.id, PARAMETER_GENERATION | KEY_GENERATION,
                                            EVP_PKEY_CTRL_EC_PARAMGEN_CURVE_NID, curveOf(keySize), nullptr),
                    "EVP_PKEY_CTX_set_ec_paramgen_curve_nid");
    }
    EVP_PKEY* key = nullptr;
    m_api.check(m_api.EVP_PKEY_keygen(context.get(), &key), "EVP_PKEY_keygen");
    m_key.reset(key);
    m_isPrivate = true;
}

void AsymmetricCipher::importKey(Provider::Owned<EVP_PKEY> key, bool isPrivate) {
    const int expected = algorithmOf(m_type).id;
    const int actual = m_api.EVP_PKEY_type(m_api.EVP_PKEY_get_id(key.get()));
    if (actual != expected) {
        zemtc::raise<zemtc::runtime_error>("Wrong key type; expected: $expected$ but got: $actual$",
                                           zemtc::message_argument("expected", expected),
                                           zemtc::message_argument("actual", actual));
    }
    m_key = std::move(key);
    m_isPrivate = isPrivate;
}

void AsymmetricCipher::importPublicKey(const Buffer& key) {
    importKey(PublicKey::loadRawPublicKeyFromPEM(key.view(), m_api), false);
}

void AsymmetricCipher::importPrivateKey(const Buffer& key) {
    importKey(PrivateKey::loadRawPrivateKeyFromPEM(key.view(), nullptr, m_api), true);
}

EVP_PKEY* AsymmetricCipher::requirePublicKey() const {
    if (!hasPublicKey()) {
        refuseUse("No public key loaded");
    }
    return m_key.get();
}

EVP_PKEY* AsymmetricCipher::requirePrivateKey() const {
    if (!hasPrivateKey()) {
        refuseUse("No private key loaded");
    }
    return m_key.get();
}

void AsymmetricCipher::exportPublicKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const {
    const PublicKey key(requirePublicKey(), m_api);
    key.getPEMEncoded(out, isGenericForm(format));
}

void AsymmetricCipher::exportPrivateKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const {
    const PrivateKey key(requirePrivateKey(), m_api);
    key.getPEMEncoded(out, isGenericForm(format));
}

std::size_t AsymmetricCipher::getKeySize() const {
    return m_key ? PublicKey(m_key.get(), m_api).getSize() : 0;
}

zemtc::string AsymmetricCipher::getCurveName() const {
    return m_key ? PublicKey(m_key.get(), m_api).getCurveName(getAllocator()) : zemtc::string(getAllocator());
}

zemtc::string AsymmetricCipher::getFingerprint() const {
    zemtc::raise<zemtc::runtime_error>("not implemented");
}

void AsymmetricCipher::encrypt(const Buffer& input, DynamicBuffer& out) const {
    if (m_type != Type::RSA) {
        refuseUse("encrypt not supported for this type");
    }
    runRsa(m_api, ENCRYPTION, requirePublicKey(), input, out);
}

void AsymmetricCipher::decrypt(const Buffer& input, DynamicBuffer& out) const {
    if (m_type != Type::RSA) {
        refuseUse("decrypt not supported for this type");
    }
    runRsa(m_api, DECRYPTION, requirePrivateKey(), input, out);
}

void AsymmetricCipher::sign(Provider::HashType hashType, const Buffer& data, DynamicBuffer& signature) const {
    PrivateKey(requirePrivateKey(), m_api).sign(hashType, data, signature);
}

bool AsymmetricCipher::verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const {
    return PublicKey(requirePublicKey(), m_api).verify(hashType, data, signature);
}

}  // namespace Crypto::Ciphers::OpenSSL
