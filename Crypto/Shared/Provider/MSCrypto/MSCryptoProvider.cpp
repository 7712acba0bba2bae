#include "Crypto/Shared/Provider/MSCrypto/MSCryptoProvider.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"
#include "Crypto/Shared/Ciphers/MSCrypto/AsymmetricCipher.hpp"
#include "Crypto/Shared/Ciphers/MSCrypto/SymmetricCipherImpl.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Hash/MSCrypto/HashCalculator.hpp"
#include "Crypto/Shared/X509/MSCrypto/Certificate.hpp"

namespace Crypto::Provider {

using namespace MSCrypto;

MSCryptoProvider::MSCryptoProvider(zemtc::allocator& allocator)
    : Provider(allocator), m_api(MSCryptoAPI::getInstance()) {
    if (!m_api.isInitialized()) {
        zemtc::raise<zemtc::runtime_error>("MSCrypto API not initialized");
    }
}

bool MSCryptoProvider::initialize() {
    return m_api.isInitialized();
}

const char* MSCryptoProvider::getLibraryVersion() const {
    return MSCryptoAPI::getWindowsVersion();
}

bool MSCryptoProvider::isFipsModeActive() const {
    return m_api.isFipsModeActive();
}

bool MSCryptoProvider::supports(Feature feature) {
    return feature == Feature::MD5 || feature == Feature::SHA1 || feature == Feature::PBKDF2;
}

const char* MSCryptoProvider::featureRequirementsText(Feature feature) const {
    switch (feature) {
    case Feature::MD5: return "MSCrypto supports MD5 in all versions";
    case Feature::SHA1: return "MSCrypto supports SHA1 in all versions";
    case Feature::SHA3: return "MSCrypto support for SHA3 not implemented";
    case Feature::PBKDF2: return "MSCrypto supports PBKDF2 in all versions";
    case Feature::DSA: return "MSCrypto support for DSA not implemented";
    case Feature::RSA: return "MSCrypto support for RSA not implemented";
    case Feature::ECDSA: return "MSCrypto support for ECDSA not implemented";
    case Feature::ARIA: return "MSCrypto does not support ARIA";
    case Feature::TLS13: return "MSCrypto support for TLS1.3 not implemented";
    case Feature::EdDSA25519: return "MSCrypto does not support EdDSA with curve Ed25519";
    case Feature::EdDSA448: return "MSCrypto does not support EdDSA with curve Ed448";
    case Feature::SSLKeyLogFile: return "MSCrypto does not support writing an SSL key log file";
    }
    return "Unknown feature";
}

zemtc::auto_ptr<Hash::HashCalculator> MSCryptoProvider::createHashCalculator(HashType type) {
    return zemtc::make_auto<Hash::MSCrypto::HashCalculator>(m_allocator, type);
}

Provider::CertificateHandle MSCryptoProvider::X509FromDER(const void* data, std::size_t length) {
    OwnedCertificate certificate(
        ::CertCreateCertificateContext(ANY_ENCODING, static_cast<const BYTE*>(data), toLength(length)));
    if (!certificate) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Error during certificate parsing";
        return nullptr;
    }
    try {
        return X509::MSCrypto::Certificate::create(std::move(certificate), m_allocator);
    } catch (const zemtc::bad_alloc& error) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Out of memory during certificate parsing: " << error;
        throw;
    }
}

Provider::CertificateHandle MSCryptoProvider::X509FromPEM(const char* /*text*/, std::size_t /*length*/) {
    zemtc::raise<zemtc::runtime_error>("not implemented");
}

void MSCryptoProvider::createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>& out, Ciphers::Type type,
                                             Ciphers::Mode mode, Ciphers::Operation operation, bool padding) {
    if (type != Ciphers::Type::AES256 || mode != Ciphers::Mode::CBC) {
        zemtc::raise<zemtc::runtime_error>("not implemented");
    }
    if (operation == Ciphers::Operation::Encrypt || operation == Ciphers::Operation::Decrypt) {
        out = zemtc::make_auto<Ciphers::MSCrypto::SymmetricCipherImpl>(m_allocator, operation, padding, m_api);
    }
}

zemtc::auto_ptr<Ciphers::AsymmetricCipher> MSCryptoProvider::createAsymmetricCipher(SignType type) {
    if (type >= SignType::DSA && type <= SignType::EdDSA448) {
        zemtc::raise<zemtc::runtime_error>("Cipher type $type$ not supported by current MSCrypto version",
                                           zemtc::msgarg_text("type", SignType_tostring(type)));
    }
    return zemtc::make_auto<Ciphers::MSCrypto::AsymmetricCipher>(m_allocator, m_api);
}

zemtc::auto_ptr<Ciphers::AsymmetricCipher> MSCryptoProvider::createAsymmetricCipherForKey(const char* key,
                                                                                          std::size_t length) {
    return Ciphers::MSCrypto::AsymmetricCipher::createForKey(ReferenceBuffer(key, length), m_api, m_allocator);
}

void MSCryptoProvider::createKeyUsingKdf(const char* /*secret*/, KDFType /*type*/, std::size_t /*keyLength*/,
                                         const std::uint8_t* /*sharedInfo*/, unsigned int /*sharedInfoLength*/,
                                         Buffer& /*out*/) {
    zemtc::raise<zemtc::runtime_error>("not implemented");
}

void MSCryptoProvider::hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt,
                                                        std::size_t keyLength, std::size_t iterations, Buffer& out) {
    checkPBKDF2Arguments(salt, keyLength, iterations);
    const DWORD length = toLength(keyLength);
    out.resize(length);
    CngAlgorithm hmac;
    checkStatus(
        ::BCryptOpenAlgorithmProvider(hmac.place(), BCRYPT_SHA256_ALGORITHM, nullptr, BCRYPT_ALG_HANDLE_HMAC_FLAG),
        "BCryptOpenAlgorithmProvider failed, error: $status$");
    checkStatus(::BCryptDeriveKeyPBKDF2(hmac.get(), bytesOf(password), toLength(password.size_used()), bytesOf(salt),
                                        toLength(salt.size_used()), iterations, out.getWritable(), length, 0),
                "BCryptDeriveKeyPBKDF2 failed, error: $status$");
    out.size_used(length);
}

void MSCryptoProvider::getRandomBytes(std::uint8_t* out, std::size_t count) {
    if (out == nullptr) {
        DiagnoseClient::failAssertion("buf != nullptr", "buf is nullptr");
    }
    if (count == 0) {
        DiagnoseClient::failAssertion("length > 0", "length <= 0");
    }
    const OwnedContext context = acquireVerifyContext(PROV_RSA_FULL);
    for (std::size_t done = 0; done < count;) {
        const DWORD piece = zemtc::impl::one_piece(count - done);
        if (!::CryptGenRandom(context.get(), piece, out + done)) {
            zemtc::raise<zemtc::runtime_error>("Unable to generate random bytes");
        }
        done += piece;
    }
}

}  // namespace Crypto::Provider
