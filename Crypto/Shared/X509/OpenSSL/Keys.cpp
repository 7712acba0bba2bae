#include "Crypto/Shared/X509/OpenSSL/Keys.hpp"

#include "Crypto/Shared/Common/Trace.hpp"

namespace Crypto::X509::OpenSSL {
namespace {

using Api = Provider::OpenSSL;
using Provider::HashType;
using Provider::own;
using Provider::Owned;
using Provider::SignType;

bool isEdwards(SignType type) noexcept {
    return !Provider::SignTypeSupportsStreaming(type);
}

bool isLibreSSL(const Api& api) noexcept {
    return api.getLevel() == Api::Level::LibreSSL;
}

Owned<EVP_MD> requireDigest(const Api& api, HashType type, const char* purpose) {
    Owned<EVP_MD> digest = api.getDigest(type);
    if (!digest) {
        api.ERR_clear_error();
        zemtc::raise<zemtc::invalid_argument>(
            "Cannot initialize $purpose$ context with unknown hash type: $hashType$ ($hashTypeNo$)",
            zemtc::msgarg_text("purpose", purpose), zemtc::msgarg_text("hashType", Provider::HashType_tostring(type)),
            zemtc::message_argument("hashTypeNo", static_cast<int>(type)));
    }
    return digest;
}

/// `start` is `EVP_DigestSignInit` or `EVP_DigestVerifyInit`, which LibreSSL doesn't have.
Owned<EVP_MD_CTX> startContext(const Api& api, decltype(Api::EVP_DigestSignInit) start, const char* startName,
                               const EVP_MD* digest, EVP_PKEY* key) {
    auto context = own(api.EVP_MD_CTX_new(), api.EVP_MD_CTX_free);
    if (!context) {
        zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__));
    }
    if (isLibreSSL(api)) {
        api.check(api.EVP_DigestInit_ex(context.get(), digest, nullptr), "EVP_DigestInit_ex");
    } else {
        api.check(start(context.get(), nullptr, digest, nullptr, key), startName);
    }
    return context;
}

void updateContext(const Api& api, EVP_MD_CTX* context, const void* data, std::size_t length, const char* failure) {
    if (api.EVP_DigestUpdate(context, data, length) != 1) {
        api.ERR_clear_error();
        zemtc::raise<zemtc::runtime_error>(failure);
    }
}

EVP_MD_CTX* requireContext(void* context) {
    if (context == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("Verify context is nullptr");
    }
    return static_cast<EVP_MD_CTX*>(context);
}

bool verdictOf(const Api& api, int result, const char* method) {
    if (result != 0 && result != 1) {
        api.throwLibError(method);
    }
    api.ERR_clear_error();  // an entry that stayed would turn the thread's next TLS step into an error
    return result == 1;
}

[[noreturn]] void refuseOwnForm() {
    zemtc::raise<zemtc::runtime_error>("only PKCS#8 is supported for PEM export");
}

void encodeTypeSpecific(const Api& api, BIO* bio, const EVP_PKEY* key, int selection) {
    const auto encoder = own(api.OSSL_ENCODER_CTX_new_for_pkey(key, selection, "PEM", "type-specific", nullptr),
                             api.OSSL_ENCODER_CTX_free);
    api.check(encoder.get(), "OSSL_ENCODER_CTX_new_for_pkey");
    api.check(api.OSSL_ENCODER_CTX_get_num_encoders(encoder.get()), "OSSL_ENCODER_CTX_get_num_encoders");
    api.check(api.OSSL_ENCODER_to_bio(encoder.get(), bio), "OSSL_ENCODER_to_bio");
}

Owned<RSA> rsaOf(const Api& api, EVP_PKEY* key) {
    return own(api.check(api.EVP_PKEY_get1_RSA(key), "EVP_PKEY_get1_RSA"), api.RSA_free);
}

OwnedKey readPublicKeyBefore3(std::string_view pem, const Api& api) {
    const auto has = [pem](const char* marker) { return pem.find(marker) != std::string_view::npos; };
    const bool isGeneric = has("-----BEGIN PUBLIC KEY-----");
    if (!isGeneric && !has("-----BEGIN RSA PUBLIC KEY-----")) {
        zemtc::raise<zemtc::runtime_error>("Key format not supported");
    }
    const Api::BIOWrapper bio = api.createReadBIO(pem.data(), pem.size());
    if (isGeneric) {
        return own(api.check(api.PEM_read_bio_PUBKEY(bio.get(), nullptr, Api::openssl_password_callback, nullptr),
                             "PEM_read_bio_PUBKEY"),
                   api.EVP_PKEY_free);
    }
    const auto rsa =
        own(api.PEM_read_bio_RSAPublicKey(bio.get(), nullptr, Api::openssl_password_callback, nullptr), api.RSA_free);
    api.check(rsa.get(), "PEM_read_bio_RSAPublicKey");
    OwnedKey key = own(api.check(api.EVP_PKEY_new(), "EVP_PKEY_new"), api.EVP_PKEY_free);
    api.check(api.EVP_PKEY_set1_RSA(key.get(), rsa.get()), "EVP_PKEY_set1_RSA");
    return key;
}

}  // namespace

// ---- Both keys

template <class Base>
EVP_PKEY* KeyHolder<Base>::requireKey() const {
    if (!m_key) {
        zemtc::raise<zemtc::runtime_error>(this->getKeyType() == Key::Type::Private ? "no private key loaded"
                                                                                    : "no public key loaded");
    }
    return m_key.get();
}

template <class Base>
SignType KeyHolder<Base>::getCryptoType() const {
    const int id = m_api.EVP_PKEY_type(m_api.EVP_PKEY_get_id(requireKey()));
    switch (id) {
    case EVP_PKEY_RSA: return SignType::RSA;
    case EVP_PKEY_DSA: return SignType::DSA;
    case EVP_PKEY_EC: return SignType::ECDSA;
    case EVP_PKEY_ED25519: return SignType::EdDSA25519;
    case EVP_PKEY_ED448: return SignType::EdDSA448;
    default:
        zemtc::raise<zemtc::runtime_error>("Crypto type not supported: $type$", zemtc::message_argument("type", id));
    }
}

template <class Base>
std::size_t KeyHolder<Base>::getSize() const {
    return (static_cast<std::size_t>(m_api.EVP_PKEY_get_bits(requireKey())) + 7) / 8 * 8;
}

template <class Base>
zemtc::string KeyHolder<Base>::getCurveName(zemtc::allocator& allocator) const {
    switch (getCryptoType()) {
    case SignType::ECDSA: return m_api.getKeyCurveName(m_key.get(), allocator);
    case SignType::EdDSA25519: return {"ED25519", allocator};
    case SignType::EdDSA448: return {"ED448", allocator};
    default: return zemtc::string(allocator);
    }
}

template class KeyHolder<Key>;
template class KeyHolder<X509::PublicKey>;

// ---- The private key

OwnedKey PrivateKey::loadRawPrivateKeyFromPEM(std::string_view pem, const Buffer* password, const Api& api) {
    OwnedKey key = api.readPrivateKey(api.createReadBIO(pem.data(), pem.size()).get(), password);
    api.check(key.get(), api.isVersion3() ? "PEM_read_bio_PrivateKey_ex" : "PEM_read_bio_PrivateKey");
    return key;
}

void PrivateKey::getPEMEncoded(Buffer& out, bool genericForm) const {
    EVP_PKEY* const key = requireKey();
    const Api::BIOWrapper bio = m_api.createWriteBIO();
    if (genericForm) {
        if (!m_api.writePrivateKey(bio.get(), key)) {
            m_api.throwLibError(m_api.isVersion3() ? "PEM_write_bio_PrivateKey_ex" : "PEM_write_bio_PrivateKey");
        }
    } else if (const SignType type = getCryptoType(); type != SignType::RSA && type != SignType::ECDSA) {
        refuseOwnForm();
    } else if (m_api.isVersion3()) {
        encodeTypeSpecific(m_api, bio.get(), key, OSSL_KEYMGMT_SELECT_PRIVATE_KEY | OSSL_KEYMGMT_SELECT_ALL_PARAMETERS);
    } else if (type == SignType::RSA) {
        m_api.check(m_api.PEM_write_bio_RSAPrivateKey(bio.get(), rsaOf(m_api, key).get(), nullptr, nullptr, 0, nullptr,
                                                      nullptr),
                    "PEM_write_bio_RSAPrivateKey");
    } else {
        const auto curveKey =
            own(m_api.check(m_api.EVP_PKEY_get1_EC_KEY(key), "EVP_PKEY_get1_EC_KEY"), m_api.EC_KEY_free);
        m_api.check(m_api.PEM_write_bio_ECPrivateKey(bio.get(), curveKey.get(), nullptr, nullptr, 0, nullptr, nullptr),
                    "PEM_write_bio_ECPrivateKey");
    }
    bio.readPending(out);
}

void PrivateKey::sign(HashType hashType, const Buffer& data, Buffer& signature) const {
    EVP_PKEY* const key = requireKey();
    if (data.empty()) {
        zemtc::raise<zemtc::runtime_error>("nothing to sign");
    }
    Owned<EVP_MD> digest(nullptr, nullptr);
    if (const SignType type = getCryptoType(); isEdwards(type)) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Ignore hash type for EdDSA signing";
    } else if (hashType == HashType::MD5 && type != SignType::RSA) {
        zemtc::raise<zemtc::invalid_argument>(
            "Cannot initialize signature context: hash type MD5 is only supported for RSA");
    } else {
        digest = requireDigest(m_api, hashType, "signature");
    }

    auto length = static_cast<std::size_t>(m_api.EVP_PKEY_get_size(key));
    if (dynamic_cast<const ReferenceBuffer*>(&signature) != nullptr) {
        zemtc::raise<zemtc::null_pointer>("Cannot write to readonly buffer");
    }
    signature.resize(length);
    std::uint8_t* const out = signature.getWritable();

    const auto context = startContext(m_api, m_api.EVP_DigestSignInit, "EVP_DigestSignInit", digest.get(), key);
    if (m_api.EVP_DigestSign != nullptr) {
        m_api.check(m_api.EVP_DigestSign(context.get(), out, &length, data.get(), data.size_used()), "EVP_DigestSign");
    } else {
        updateContext(m_api, context.get(), data.get(), data.size_used(), "Error during signature context update");
        if (isLibreSSL(m_api)) {
            unsigned int written = 0;
            m_api.check(m_api.EVP_SignFinal(context.get(), out, &written, key), "EVP_SignFinal");
            length = written;
        } else {
            m_api.check(m_api.EVP_DigestSignFinal(context.get(), out, &length), "EVP_DigestSignFinal");
        }
    }
    signature.size_used(length);
}

// ---- The public key

OwnedKey PublicKey::loadRawPublicKeyFromPEM(std::string_view pem, const Api& api) {
    if (!api.isVersion3()) {
        return readPublicKeyBefore3(pem, api);
    }
    const Api::BIOWrapper bio = api.createReadBIO(pem.data(), pem.size());
    EVP_PKEY* const key = api.PEM_read_bio_PUBKEY_ex(bio.get(), nullptr, Api::openssl_password_callback, nullptr,
                                                     api.getLibraryContext(), nullptr);
    return own(api.check(key, "PEM_read_bio_PUBKEY_ex"), api.EVP_PKEY_free);
}

void PublicKey::getPEMEncoded(Buffer& out, bool genericForm) const {
    EVP_PKEY* const key = requireKey();
    const Api::BIOWrapper bio = m_api.createWriteBIO();
    if (genericForm && m_api.isVersion3()) {
        m_api.check(m_api.PEM_write_bio_PUBKEY_ex(bio.get(), key, m_api.getLibraryContext(), nullptr),
                    "PEM_write_bio_PUBKEY_ex");
    } else if (genericForm) {
        m_api.check(m_api.PEM_write_bio_PUBKEY(bio.get(), key), "PEM_write_bio_PUBKEY");
    } else if (getCryptoType() != SignType::RSA) {
        refuseOwnForm();
    } else if (m_api.isVersion3()) {
        encodeTypeSpecific(m_api, bio.get(), key, OSSL_KEYMGMT_SELECT_PUBLIC_KEY);
    } else {
        m_api.check(m_api.PEM_write_bio_RSAPublicKey(bio.get(), rsaOf(m_api, key).get()), "PEM_write_bio_RSAPublicKey");
    }
    bio.readPending(out);
}

bool PublicKey::verify(HashType hashType, const Buffer& data, const Buffer& signature) const {
    // In LibreSSL the context holds no key, which only the last of the single steps is given.
    if (m_api.EVP_DigestVerify == nullptr || isLibreSSL(m_api) || data.empty() || signature.empty()) {
        return X509::PublicKey::verify(hashType, data, signature);
    }
    const Verification verification(*this, hashType);
    return verdictOf(m_api,
                     m_api.EVP_DigestVerify(requireContext(verification.context), signature.get(),
                                            signature.size_used(), data.get(), data.size_used()),
                     "EVP_DigestVerify");
}

void PublicKey::verifyInit(void*& context, HashType hashType) const {
    context = nullptr;
    Owned<EVP_MD> digest(nullptr, nullptr);
    if (isEdwards(getCryptoType())) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Ignore hash type for EdDSA verification";
    } else {
        digest = requireDigest(m_api, hashType, "verification");
    }
    context =
        startContext(m_api, m_api.EVP_DigestVerifyInit, "EVP_DigestVerifyInit", digest.get(), getHandle()).release();
}

void PublicKey::verifyUpdate(void*& context, const void* data, std::size_t length) const {
    EVP_MD_CTX* const digestContext = requireContext(context);
    if (data == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Wrong Parameters";
        return;
    }
    updateContext(m_api, digestContext, data, length, "Error during verification context update");
}

bool PublicKey::verifyFinal(void* context, const void* signature, std::uint32_t length) const {
    EVP_MD_CTX* const digestContext = requireContext(context);
    if (signature == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Wrong parameters";
        return false;
    }
    const auto* const bytes = static_cast<const unsigned char*>(signature);
    return isLibreSSL(m_api)
               ? verdictOf(m_api, m_api.EVP_VerifyFinal(digestContext, bytes, length, getHandle()), "EVP_VerifyFinal")
               : verdictOf(m_api, m_api.EVP_DigestVerifyFinal(digestContext, bytes, length), "EVP_DigestVerifyFinal");
}

void PublicKey::verifyFree(void*& context) const {
    if (context != nullptr) {
        m_api.EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(std::exchange(context, nullptr)));
    }
}

}  // namespace Crypto::X509::OpenSSL
