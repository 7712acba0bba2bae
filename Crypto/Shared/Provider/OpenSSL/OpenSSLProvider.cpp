#include "Crypto/Shared/Provider/OpenSSL/OpenSSLProvider.hpp"

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Crypto/Shared/Ciphers/OpenSSL/AsymmetricCipher.hpp"
#include "Crypto/Shared/Ciphers/OpenSSL/SymmetricCipherImpl.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Hash/OpenSSL/HashCalculator.hpp"
#include "Crypto/Shared/Primitive/EntropyPool.hpp"
#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"
#include "Crypto/Shared/X509/OpenSSL/Certificate.hpp"

namespace Crypto::Provider {
namespace {

bool seedGenerator(const OpenSSL& api) {
    constexpr int SEED_SIZE = 64;
    Primitive::EntropyPool& pool = Primitive::EntropyPool::getInstance();
    if (!pool.initialize()) {
        return false;
    }
    FixedSizeBuffer<SEED_SIZE, true> seed;
    while (pool.read(seed.get_nc(), SEED_SIZE)) {
        api.RAND_seed(seed.get(), SEED_SIZE);
        if (api.RAND_status() == 1) {
            return true;
        }
    }
    return false;
}

/// OpenSSL takes a null pointer for a missing value, not for an empty one.
char* bytesOf(const Buffer& buffer) noexcept {
    return const_cast<char*>(buffer.empty() ? "" : buffer.view().data());
}

void deriveWithKdf(const OpenSSL& api, const Buffer& password, const Buffer& salt, std::uint64_t iterations,
                   std::uint8_t* key, std::size_t keyLength) {
    const auto kdf = own(api.check(api.EVP_KDF_fetch(api.getLibraryContext(), "PBKDF2", nullptr), "EVP_KDF_fetch"),
                         api.EVP_KDF_free);
    const auto context = own(api.check(api.EVP_KDF_CTX_new(kdf.get()), "EVP_KDF_CTX_new"), api.EVP_KDF_CTX_free);
    char digest[] = "SHA2-256";
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_octet_string("pass", bytesOf(password), password.size_used()),
        OSSL_PARAM_octet_string("salt", bytesOf(salt), salt.size_used()),
        OSSL_PARAM_int64("iter", &iterations),
        OSSL_PARAM_utf8_string("digest", digest, sizeof digest),
        OSSL_PARAM_END,
    };
    api.check(api.EVP_KDF_derive(context.get(), key, keyLength, parameters), "EVP_KDF_derive");
}

}  // namespace

OpenSSLProvider::OpenSSLProvider(zemtc::allocator& allocator) : OpenSSLProvider(OpenSSL::getInstance(), allocator) {}

OpenSSLProvider::~OpenSSLProvider() {
    if (m_api.isLoaded() && m_api.getLevel() == OpenSSL::Level::V1_0_2) {
        m_api.RAND_cleanup();
    }
}

bool OpenSSLProvider::initialize() {
    if (!m_api.isLoaded()) {
        OpenSSL::getInstance();
    }
    return m_api.isLoaded() && (m_api.isVersion3() || m_api.RAND_status() == 1 || seedGenerator(m_api));
}

const char* OpenSSLProvider::getLibraryVersion() const {
    return m_api.getVersion();
}

bool OpenSSLProvider::isFipsModeActive() const {
    return m_api.isFipsModeActive();
}

bool OpenSSLProvider::supports(Feature feature) {
    if (feature != Feature::SHA1 || !m_api.isLoaded()) {
        return m_api.supports(feature);
    }
    const SynchronizationClient::LockedScope scope(m_sha1Mutex);
    if (!m_supportsSHA1.has_value()) {
        m_supportsSHA1 = m_api.supports(Feature::SHA1) && canSignWithSHA1();
    }
    return *m_supportsSHA1;
}

bool OpenSSLProvider::canSignWithSHA1() {
    try {
        const auto cipher = createAsymmetricCipher(SignType::RSA);
        cipher->generateKeyPair(1024);
        DynamicBuffer signature(m_allocator);
        cipher->sign(HashType::SHA1, ReferenceBuffer("testtext"), signature);
        return true;
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
        return false;
    }
}

const char* OpenSSLProvider::featureRequirementsText(Feature feature) const {
    return OpenSSL::featureRequirementsText(feature);
}

zemtc::auto_ptr<Hash::HashCalculator> OpenSSLProvider::createHashCalculator(HashType type) {
    return zemtc::make_auto<Hash::OpenSSL::HashCalculator>(m_allocator, type, m_api.requireLoaded());
}

Provider::CertificateHandle OpenSSLProvider::X509FromDER(const void* data, std::size_t length) {
    return X509::OpenSSL::Certificate::createCertficateFromDER(data, length, m_api.requireLoaded(), m_allocator);
}

Provider::CertificateHandle OpenSSLProvider::X509FromPEM(const char* text, std::size_t length) {
    return X509::OpenSSL::Certificate::createCertficateFromPEM(text, length, m_api.requireLoaded(), m_allocator);
}

void OpenSSLProvider::createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>& out, Ciphers::Type type,
                                            Ciphers::Mode mode, Ciphers::Operation operation, bool padding) {
    if (operation == Ciphers::Operation::Encrypt || operation == Ciphers::Operation::Decrypt) {
        out = zemtc::make_auto<Ciphers::OpenSSL::SymmetricCipherImpl>(m_allocator, type, operation, mode, padding,
                                                                      m_api.requireLoaded());
    }
}

zemtc::auto_ptr<Ciphers::AsymmetricCipher> OpenSSLProvider::createAsymmetricCipher(SignType type) {
    using CipherType = Ciphers::AsymmetricCipher::Type;
    m_api.requireLoaded();
    const zemtc::msgarg_text name("type", SignType_tostring(type));
    if (type == SignType::DSA) {
        zemtc::raise<zemtc::runtime_error>("Cipher type $type$ not supported", name);
    }
    if ((type == SignType::EdDSA25519 && !supports(Feature::EdDSA25519)) ||
        (type == SignType::EdDSA448 && !supports(Feature::EdDSA448))) {
        zemtc::raise<zemtc::runtime_error>("Cipher type $type$ not supported by current OpenSSL version", name);
    }
    const bool isKnown = type >= SignType::RSA && type <= SignType::EdDSA448;
    return zemtc::make_auto<Ciphers::OpenSSL::AsymmetricCipher>(
        m_allocator, isKnown ? static_cast<CipherType>(type) : CipherType::RSA, m_api);
}

zemtc::auto_ptr<Ciphers::AsymmetricCipher> OpenSSLProvider::createAsymmetricCipherForKey(const char* key,
                                                                                         std::size_t length) {
    return Ciphers::OpenSSL::AsymmetricCipher::createForKey({key, length}, m_api.requireLoaded(), m_allocator);
}

void OpenSSLProvider::createKeyUsingKdf(const char* /*secret*/, KDFType /*type*/, std::size_t /*keyLength*/,
                                        const std::uint8_t* /*sharedInfo*/, unsigned int /*sharedInfoLength*/,
                                        Buffer& /*out*/) {
    zemtc::raise<zemtc::runtime_error>("not implemented");
}

void OpenSSLProvider::hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt,
                                                       std::size_t keyLength, std::size_t iterations, Buffer& out) {
    checkPBKDF2Arguments(salt, keyLength, iterations);
    out.resize(keyLength);
    if (m_api.requireLoaded().isVersion3()) {
        deriveWithKdf(m_api, password, salt, iterations, out.getWritable(), keyLength);
    } else {
        m_api.check(m_api.PKCS5_PBKDF2_HMAC(bytesOf(password), OpenSSL::toInt(password.size_used()), salt.get(),
                                            OpenSSL::toInt(salt.size_used()), OpenSSL::toInt(iterations),
                                            m_api.EVP_sha256(), OpenSSL::toInt(keyLength), out.getWritable()),
                    "PKCS5_PBKDF2_HMAC");
    }
    out.size_used(keyLength);
}

void OpenSSLProvider::getRandomBytes(std::uint8_t* out, std::size_t count) {
    if (m_api.requireLoaded().isVersion3()) {
        m_api.check(m_api.RAND_bytes_ex(m_api.getLibraryContext(), out, count, 0), "RAND_bytes_ex");
    } else {
        m_api.check(m_api.RAND_bytes(out, OpenSSL::toInt(count)), "RAND_bytes");
    }
}

}  // namespace Crypto::Provider
