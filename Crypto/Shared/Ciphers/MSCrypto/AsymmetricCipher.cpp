// Every blob, DER and PEM text here lies in a `DynamicBuffer`, which wipes it.
#include "Crypto/Shared/Ciphers/MSCrypto/AsymmetricCipher.hpp"

#include <string_view>

#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Trace.hpp"

namespace Crypto::Ciphers::MSCrypto {
namespace {

using namespace Provider::MSCrypto;
using Provider::KeyEncodeFormat;
using Provider::MSCryptoAPI;

constexpr std::string_view BEGIN_X509_PUBLIC = "-----BEGIN PUBLIC KEY-----";
constexpr std::string_view BEGIN_PKCS1_PUBLIC = "-----BEGIN RSA PUBLIC KEY-----";
constexpr std::string_view BEGIN_PKCS8_PRIVATE = "-----BEGIN PRIVATE KEY-----";
constexpr std::string_view BEGIN_PKCS1_PRIVATE = "-----BEGIN RSA PRIVATE KEY-----";

constexpr const char* WRONG_FORMAT = "Wrong key: Only keys of formats PKCS1/X509, PKCS8 are supported";
constexpr const char* NO_PUBLIC_KEY = "No public key loaded";
constexpr const char* NO_PRIVATE_KEY = "No private key loaded";

BCRYPT_KEY_HANDLE require(const CngKey& key, const char* message, zemtc::call_site site = zemtc::call_site()) {
    constexpr int WRONG_USE_OF_KEY = 2120042;
    if (!key) {
        zemtc::tThrow(zemtc::logic_error(site.file, site.line, WRONG_USE_OF_KEY, message));
    }
    return key.get();
}

// ---- PEM, DER and the blobs of CNG

bool contains(const Buffer& text, std::string_view part) noexcept {
    return text.view().find(part) != std::string_view::npos;
}

DynamicBuffer decodePEM(const Buffer& pem) {
    const char* const text = pem.empty() ? "" : pem.view().data();  // with a length of 0 Windows seeks a terminator
    DynamicBuffer der;
    fetch(der, [&](BYTE* bytes, DWORD& size) {
        checkResult(::CryptStringToBinaryA(text, toLength(pem.size_used()), CRYPT_STRING_BASE64HEADER, bytes, &size,
                                           nullptr, nullptr),
                    "CryptStringToBinaryA failed, error: $error$");
    });
    return der;
}

/// Writes what `CryptoUtil::createPEMFromDER` does, but leaves no copy in a string.
void appendPEM(const char* label, const Buffer& der, Buffer& out) {
    DynamicBuffer base64;
    fetch(base64, [&](BYTE* bytes, DWORD& size) {
        checkResult(
            ::CryptBinaryToStringA(der.get(), toLength(der.size_used()), CRYPT_STRING_BASE64 | CRYPT_STRING_NOCRLF,
                                   reinterpret_cast<char*>(bytes), &size),
            "CryptBinaryToStringA failed, error: $error$");
    });
    DynamicBuffer line;
    line << "-----BEGIN " << label << "-----" << base64 << "-----END " << label << "-----";
    CryptoUtil::formatPEMString(line.view(), out);
}

/// A structure of Windows, with all that it points to after it.
class Decoded : zemtc::non_copyable {
public:
    Decoded(const MSCryptoAPI& api, const char* structureType, const Buffer& der) {
        fetch(m_bytes, [&](BYTE* bytes, DWORD& size) {
            checkResult(api.CryptDecodeObjectEx(ANY_ENCODING, structureType, der.get(), toLength(der.size_used()), 0,
                                                nullptr, bytes, &size),
                        "CryptDecodeObjectEx failed, error:$error$");
        });
    }

    const Buffer& bytes() const noexcept { return m_bytes; }
    template <class Structure>
    Structure& as() const noexcept {
        return *reinterpret_cast<Structure*>(bytesOf(m_bytes));
    }

private:
    DynamicBuffer m_bytes;
};

DynamicBuffer encode(const MSCryptoAPI& api, const char* structureType, const void* structure) {
    DynamicBuffer der;
    fetch(der, [&](BYTE* bytes, DWORD& size) {
        checkResult(api.CryptEncodeObjectEx(X509_ASN_ENCODING, structureType, structure, 0, nullptr, bytes, &size),
                    "CryptEncodeObjectEx failed, error:$error$");
    });
    return der;
}

DynamicBuffer exportBlob(BCRYPT_KEY_HANDLE key, const wchar_t* blobType,
                         const char* failure = "BCryptExportKey failed, error:$status$") {
    DynamicBuffer blob;
    fetch(blob, [&](BYTE* bytes, DWORD& size) {
        checkStatus(::BCryptExportKey(key, nullptr, blobType, bytes, size, &size, 0), failure);
    });
    return blob;
}

CngKey importPublicKeyInfo(CERT_PUBLIC_KEY_INFO& info) {
    CngKey key;
    checkResult(::CryptImportPublicKeyInfoEx2(X509_ASN_ENCODING, &info, 0, nullptr, key.place()),
                "CryptImportPublicKeyInfoEx2 failed, error:$error$");
    return key;
}

Decoded privateBlobOf(const MSCryptoAPI& api, const Decoded& privateKeyInfo) {
    const CRYPT_DER_BLOB& key = privateKeyInfo.as<CRYPT_PRIVATE_KEY_INFO>().PrivateKey;
    return {api, CNG_RSA_PRIVATE_KEY_BLOB, ReferenceBuffer(key.pbData, key.cbData)};
}

/// An algorithm that we don't know counts as RSA.
bool countsAsRSA(std::string_view algorithm) noexcept {
    return algorithm != szOID_ECC_PUBLIC_KEY && algorithm != "1.3.101.112" && algorithm != "1.3.101.113";
}

/// Whether a key in one of the forms that name their algorithm can be read, and is one of RSA.
bool isReadableRSAKey(const MSCryptoAPI& api, const Buffer& pem, bool isPrivate) {
    try {
        const Decoded info(api, isPrivate ? PKCS_PRIVATE_KEY_INFO : X509_PUBLIC_KEY_INFO, decodePEM(pem));
        if (isPrivate) {
            privateBlobOf(api, info);
            return countsAsRSA(info.as<CRYPT_PRIVATE_KEY_INFO>().Algorithm.pszObjId);
        }
        importPublicKeyInfo(info.as<CERT_PUBLIC_KEY_INFO>());
        return countsAsRSA(info.as<CERT_PUBLIC_KEY_INFO>().Algorithm.pszObjId);
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        return false;
    }
}

// ---- Paddings

void runOAEP(decltype(&::BCryptEncrypt) function, BCRYPT_KEY_HANDLE key, const Buffer& input, Buffer& out,
             const char* failure) {
    BCRYPT_OAEP_PADDING_INFO padding{BCRYPT_SHA1_ALGORITHM, nullptr, 0};
    fetch(out, [&](BYTE* bytes, DWORD& size) {
        checkStatus(function(key, bytesOf(input), toLength(input.size_used()), &padding, nullptr, 0, bytes, size, &size,
                             BCRYPT_PAD_OAEP),
                    failure);
    });
}

/// What is signed.
struct Digest {
    Digest(Provider::HashType type, const Buffer& data) : padding{algorithmNameOf(type)} {
        if (padding.pszAlgId == nullptr) {
            zemtc::raise<zemtc::runtime_error>("Unsupported hash algorithm");
        }
        CryptoUtil::computeHash(data, bytes, type);
    }

    BCRYPT_PKCS1_PADDING_INFO padding;
    DynamicBuffer bytes;
};

}  // namespace

AsymmetricCipher::AsymmetricCipher(const MSCryptoAPI& api) : Ciphers::AsymmetricCipher(Type::RSA), m_api(api) {
    checkStatus(::BCryptOpenAlgorithmProvider(m_algorithm.place(), BCRYPT_RSA_ALGORITHM, nullptr, 0),
                "BCryptOpenAlgorithmProvider failed, error: $status$");
}

zemtc::auto_ptr<Ciphers::AsymmetricCipher> AsymmetricCipher::createForKey(const Buffer& pem, const MSCryptoAPI& api,
                                                                          zemtc::allocator& allocator) {
    const bool isPrivate = contains(pem, " PRIVATE ");
    if (!isPrivate && !contains(pem, " PUBLIC ")) {
        zemtc::raise<zemtc::invalid_argument>("Not a private or public key");
    }
    if (!contains(pem, isPrivate ? BEGIN_PKCS1_PRIVATE : BEGIN_PKCS1_PUBLIC) &&
        !isReadableRSAKey(api, pem, isPrivate)) {
        zemtc::raise<zemtc::runtime_error>(WRONG_FORMAT);
    }
    auto cipher = zemtc::make_auto<AsymmetricCipher>(allocator, api);
    if (isPrivate) {
        cipher->importPrivateKey(pem);
    } else {
        cipher->importPublicKey(pem);
    }
    return cipher;
}

// ---- Keys

CngKey AsymmetricCipher::importBlob(const wchar_t* blobType, const Buffer& blob, const char* failure) const {
    CngKey key;
    checkStatus(m_api.BCryptImportKeyPair(m_algorithm.get(), nullptr, blobType, key.place(), bytesOf(blob),
                                          toLength(blob.size_used()), 0),
                failure);
    return key;
}

CngKey AsymmetricCipher::publicPartOf(const CngKey& privateKey) const {
    return importBlob(BCRYPT_RSAPUBLIC_BLOB,
                      exportBlob(privateKey.get(), BCRYPT_RSAPUBLIC_BLOB, "BCryptExportKey failed, error: $status$"),
                      "BCryptImportKeyPair failed, error: $status$");
}

void AsymmetricCipher::generateKeyPair(std::size_t keySize) {
    CngKey privateKey;
    checkStatus(::BCryptGenerateKeyPair(m_algorithm.get(), privateKey.place(), zemtc::impl::one_piece(keySize), 0),
                "BCryptGenerateKeyPair failed, error:$status$");
    checkStatus(::BCryptFinalizeKeyPair(privateKey.get(), 0), "BCryptFinalizeKeyPair failed, error:$status$");
    m_publicKey = publicPartOf(privateKey);
    m_privateKey = std::move(privateKey);
    if (!m_publicKey) {
        zemtc::raise<zemtc::runtime_error>("public key was not set");
    }
}

void AsymmetricCipher::generatePublicKeyFromPrivateKey() {
    m_publicKey = publicPartOf(m_privateKey);
}

void AsymmetricCipher::importPublicKey(const Buffer& key) {
    const DynamicBuffer der = decodePEM(key);
    if (contains(key, BEGIN_X509_PUBLIC)) {
        const Decoded decoded(m_api, X509_PUBLIC_KEY_INFO, der);
        auto& info = decoded.as<CERT_PUBLIC_KEY_INFO>();
        m_publicKey = importPublicKeyInfo(info);
        if (std::string_view(info.Algorithm.pszObjId) != szOID_RSA_RSA) {
            zemtc::raise<zemtc::runtime_error>("Wrong key: Only RSA keys are supported; keyType=$pszObjId$",
                                               zemtc::msgarg_text("pszObjId", info.Algorithm.pszObjId));
        }
    } else if (contains(key, BEGIN_PKCS1_PUBLIC)) {
        m_publicKey = importBlob(BCRYPT_RSAPUBLIC_BLOB, Decoded(m_api, CNG_RSA_PUBLIC_KEY_BLOB, der).bytes());
    } else {
        zemtc::raise<zemtc::runtime_error>(WRONG_FORMAT);
    }
}

void AsymmetricCipher::importPrivateKey(const Buffer& key) {
    const DynamicBuffer der = decodePEM(key);
    if (contains(key, BEGIN_PKCS8_PRIVATE)) {
        const Decoded info(m_api, PKCS_PRIVATE_KEY_INFO, der);
        m_privateKey = importBlob(BCRYPT_RSAPRIVATE_BLOB, privateBlobOf(m_api, info).bytes());
    } else if (contains(key, BEGIN_PKCS1_PRIVATE)) {
        m_privateKey = importBlob(LEGACY_RSAPRIVATE_BLOB, Decoded(m_api, PKCS_RSA_PRIVATE_KEY, der).bytes());
    } else {
        zemtc::raise<zemtc::runtime_error>(WRONG_FORMAT);
    }
    if (!m_privateKey) {
        zemtc::raise<zemtc::runtime_error>("Failed to correctly set private key\n");
    }
}

void AsymmetricCipher::exportPublicKey(KeyEncodeFormat format, DynamicBuffer& out) const {
    const DynamicBuffer blob = exportBlob(require(anyKey(), NO_PUBLIC_KEY), BCRYPT_RSAPUBLIC_BLOB);
    const DynamicBuffer pkcs1 = encode(m_api, CNG_RSA_PUBLIC_KEY_BLOB, blob.get());
    if (format == KeyEncodeFormat::PKCS1) {
        appendPEM("RSA PUBLIC KEY", pkcs1, out);
    } else if (format == KeyEncodeFormat::X509OrPKCS8) {
        CERT_PUBLIC_KEY_INFO info{};
        info.Algorithm.pszObjId = const_cast<char*>(szOID_RSA_RSA);
        info.PublicKey = {toLength(pkcs1.size_used()), bytesOf(pkcs1), 0};
        appendPEM("PUBLIC KEY", encode(m_api, X509_PUBLIC_KEY_INFO, &info), out);
    }
}

void AsymmetricCipher::exportPrivateKey(KeyEncodeFormat format, DynamicBuffer& out) const {
    const DynamicBuffer blob = exportBlob(require(m_privateKey, NO_PRIVATE_KEY), BCRYPT_RSAFULLPRIVATE_BLOB);
    const DynamicBuffer pkcs1 = encode(m_api, CNG_RSA_PRIVATE_KEY_BLOB, blob.get());
    if (format == KeyEncodeFormat::PKCS1) {
        appendPEM("RSA PRIVATE KEY", pkcs1, out);
    } else if (format == KeyEncodeFormat::X509OrPKCS8) {
        CRYPT_PRIVATE_KEY_INFO info{};
        info.Algorithm.pszObjId = const_cast<char*>(szOID_RSA_RSA);
        info.PrivateKey = {toLength(pkcs1.size_used()), bytesOf(pkcs1)};
        appendPEM("PRIVATE KEY", encode(m_api, PKCS_PRIVATE_KEY_INFO, &info), out);
    } else {
        zemtc::raise<zemtc::runtime_error>("format not supported for MSCrypto");
    }
}

std::size_t AsymmetricCipher::getKeySize() const {
    if (!anyKey()) {
        zemtc::raise<zemtc::runtime_error>("No key available");
    }
    DWORD bits = 0;
    DWORD written = 0;
    checkStatus(m_api.BCryptGetProperty(anyKey().get(), BCRYPT_KEY_LENGTH, reinterpret_cast<BYTE*>(&bits), sizeof bits,
                                        &written, 0),
                "BCryptGetProperty failed, error:$status$");
    return bits;
}

zemtc::string AsymmetricCipher::getFingerprint() const {
    zemtc::raise<zemtc::runtime_error>("not implemented");
}

// ---- Messages

void AsymmetricCipher::encrypt(const Buffer& input, DynamicBuffer& out) const {
    runOAEP(m_api.BCryptEncrypt, require(m_publicKey, NO_PUBLIC_KEY), input, out,
            "BCryptEncrypt failed, error:$status$");
}

void AsymmetricCipher::decrypt(const Buffer& input, DynamicBuffer& out) const {
    runOAEP(m_api.BCryptDecrypt, require(m_privateKey, NO_PRIVATE_KEY), input, out,
            "BCryptDecrypt failed, error:$status$");
}

void AsymmetricCipher::sign(Provider::HashType hashType, const Buffer& data, DynamicBuffer& signature) const {
    const BCRYPT_KEY_HANDLE key = require(m_privateKey, NO_PRIVATE_KEY);
    if (data.empty()) {
        zemtc::raise<zemtc::runtime_error>("input is empty");
    }
    Digest digest(hashType, data);
    fetch(signature, [&](BYTE* bytes, DWORD& size) {
        checkStatus(::BCryptSignHash(key, &digest.padding, bytesOf(digest.bytes), toLength(digest.bytes.size_used()),
                                     bytes, size, &size, BCRYPT_PAD_PKCS1),
                    "BCryptSignHash failed, error:$status$");
    });
}

bool AsymmetricCipher::verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const {
    const BCRYPT_KEY_HANDLE key = require(m_publicKey, NO_PUBLIC_KEY);
    if (data.empty() || signature.empty()) {
        return false;
    }
    Digest digest(hashType, data);
    const NTSTATUS status =
        ::BCryptVerifySignature(key, &digest.padding, bytesOf(digest.bytes), toLength(digest.bytes.size_used()),
                                bytesOf(signature), toLength(signature.size_used()), BCRYPT_PAD_PKCS1);
    if (status < 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error)
            << "BCryptVerifySignature failed, error: " << hex << static_cast<std::uint32_t>(status);
    }
    return status >= 0;
}

}  // namespace Crypto::Ciphers::MSCrypto
