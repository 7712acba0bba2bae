// Each stand-in answers as Windows' documentation says, and refuses arguments that we don't mean to pass.
#define OPENSSL_SUPPRESS_DEPRECATED
#include "testing/crypto_stand_in.hpp"

#include "Crypto/Shared/Provider/MSCrypto/MSCryptoAPI.hpp"

// These take macros of Windows away.
#include <openssl/pem.h>

#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

namespace testing {
namespace {

using namespace std::string_view_literals;
using Bytes = std::vector<BYTE>;
using Rsa = std::unique_ptr<RSA, decltype([](RSA* key) { RSA_free(key); })>;
using Key = std::unique_ptr<EVP_PKEY, decltype([](EVP_PKEY* key) { EVP_PKEY_free(key); })>;
using KeyInfo =
    std::unique_ptr<PKCS8_PRIV_KEY_INFO, decltype([](PKCS8_PRIV_KEY_INFO* info) { PKCS8_PRIV_KEY_INFO_free(info); })>;

constexpr auto BAD_PARAMETER = static_cast<NTSTATUS>(0xC000000D);

// A blob has its header, then the exponent and the modulus; a full private one also p, q, dp, dq, 1/q and d.

Rsa keyOfBlob(const void* blob) {
    const auto& header = *static_cast<const BCRYPT_RSAKEY_BLOB*>(blob);
    const auto* next = reinterpret_cast<const BYTE*>(&header + 1);
    const auto take = [&](ULONG size) {
        return BN_bin2bn(std::exchange(next, next + size), static_cast<int>(size), nullptr);
    };
    Rsa key(RSA_new());
    BIGNUM* const exponent = take(header.cbPublicExp);
    RSA_set0_key(key.get(), take(header.cbModulus), exponent, nullptr);
    if (header.Magic == BCRYPT_RSAFULLPRIVATE_MAGIC) {
        BIGNUM* const rest[] = {take(header.cbPrime1), take(header.cbPrime2), take(header.cbPrime1),
                                take(header.cbPrime2), take(header.cbPrime1), take(header.cbModulus)};
        RSA_set0_factors(key.get(), rest[0], rest[1]);
        RSA_set0_crt_params(key.get(), rest[2], rest[3], rest[4]);
        RSA_set0_key(key.get(), nullptr, nullptr, rest[5]);
    }
    return key;
}

Bytes fullBlobOf(const RSA* key) {
    const auto sizeOf = [](const BIGNUM* number) { return static_cast<ULONG>(BN_num_bytes(number)); };
    const BCRYPT_RSAKEY_BLOB header{BCRYPT_RSAFULLPRIVATE_MAGIC, static_cast<ULONG>(RSA_bits(key)),
                                    sizeOf(RSA_get0_e(key)),     sizeOf(RSA_get0_n(key)),
                                    sizeOf(RSA_get0_p(key)),     sizeOf(RSA_get0_q(key))};
    Bytes blob(reinterpret_cast<const BYTE*>(&header), reinterpret_cast<const BYTE*>(&header + 1));
    for (const auto& [number, size] : {std::pair{RSA_get0_e(key), header.cbPublicExp},
                                       {RSA_get0_n(key), header.cbModulus},
                                       {RSA_get0_p(key), header.cbPrime1},
                                       {RSA_get0_q(key), header.cbPrime2},
                                       {RSA_get0_dmp1(key), header.cbPrime1},
                                       {RSA_get0_dmq1(key), header.cbPrime2},
                                       {RSA_get0_iqmp(key), header.cbPrime1},
                                       {RSA_get0_d(key), header.cbModulus}}) {
        blob.resize(blob.size() + size);
        BN_bn2binpad(number, blob.data() + blob.size() - size, static_cast<int>(size));
    }
    return blob;
}

template <class Object>
Bytes derOf(int (*encode)(const Object*, unsigned char**), const Object* object) {
    Bytes der(static_cast<std::size_t>(encode(object, nullptr)));
    BYTE* next = der.data();
    encode(object, &next);
    return der;
}

BOOL failWith(HRESULT error) {
    ::SetLastError(static_cast<DWORD>(error));
    return FALSE;
}

BOOL deliver(const Bytes& result, void* out, DWORD* size) {
    const DWORD room = std::exchange(*size, static_cast<DWORD>(result.size()));
    if (out != nullptr) {
        if (room < result.size()) {
            return failWith(ERROR_MORE_DATA);
        }
        std::memcpy(out, result.data(), result.size());
    }
    return TRUE;
}

BOOL WINAPI decodeObject(DWORD encoding, LPCSTR type, const BYTE* der, DWORD length, DWORD flags,
                         PCRYPT_DECODE_PARA parameters, void* out, DWORD* size) {
    if (type == CNG_RSA_PRIVATE_KEY_BLOB) {
        const Rsa key(d2i_RSAPrivateKey(nullptr, &der, static_cast<long>(length)));
        return key ? deliver(fullBlobOf(key.get()), out, size) : failWith(CRYPT_E_ASN1_BADTAG);
    }
    if (type != PKCS_PRIVATE_KEY_INFO) {
        return ::CryptDecodeObjectEx(encoding, type, der, length, flags, parameters, out, size);
    }
    const KeyInfo info(d2i_PKCS8_PRIV_KEY_INFO(nullptr, &der, static_cast<long>(length)));
    const ASN1_OBJECT* algorithm = nullptr;
    const BYTE* key = nullptr;
    int keyLength = 0;
    if (!info || PKCS8_pkey_get0(&algorithm, &key, &keyLength, nullptr, info.get()) != 1) {
        return failWith(CRYPT_E_ASN1_BADTAG);
    }
    struct Head {
        CRYPT_PRIVATE_KEY_INFO info;
        char algorithm[64];
    };
    Bytes result(sizeof(Head));
    result.insert(result.end(), key, key + keyLength);
    if (!deliver(result, out, size)) {
        return FALSE;
    }
    if (auto* const head = static_cast<Head*>(out)) {
        OBJ_obj2txt(head->algorithm, sizeof head->algorithm, algorithm, 1);
        head->info.Algorithm.pszObjId = head->algorithm;
        head->info.PrivateKey = {static_cast<DWORD>(keyLength), reinterpret_cast<BYTE*>(head + 1)};
    }
    return TRUE;
}

BOOL WINAPI encodeObject(DWORD encoding, LPCSTR type, const void* structure, DWORD flags, PCRYPT_ENCODE_PARA parameters,
                         void* out, DWORD* size) {
    if (type == CNG_RSA_PRIVATE_KEY_BLOB) {
        return deliver(derOf(i2d_RSAPrivateKey, keyOfBlob(structure).get()), out, size);
    }
    if (type != PKCS_PRIVATE_KEY_INFO) {
        return ::CryptEncodeObjectEx(encoding, type, structure, flags, parameters, out, size);
    }
    const auto& given = *static_cast<const CRYPT_PRIVATE_KEY_INFO*>(structure);
    const KeyInfo info(PKCS8_PRIV_KEY_INFO_new());
    PKCS8_pkey_set0(info.get(), OBJ_txt2obj(given.Algorithm.pszObjId, 1), static_cast<int>(given.Version), V_ASN1_NULL,
                    nullptr, static_cast<BYTE*>(OPENSSL_memdup(given.PrivateKey.pbData, given.PrivateKey.cbData)),
                    static_cast<int>(given.PrivateKey.cbData));
    return deliver(derOf(i2d_PKCS8_PRIV_KEY_INFO, info.get()), out, size);
}

NTSTATUS WINAPI importKeyPair(BCRYPT_ALG_HANDLE algorithm, BCRYPT_KEY_HANDLE wrapper, LPCWSTR type,
                              BCRYPT_KEY_HANDLE* key, PUCHAR blob, ULONG size, ULONG flags) {
    Bytes converted(blob, blob + size);
    if (type == std::wstring_view(LEGACY_RSAPRIVATE_BLOB)) {
        const BYTE* next = blob;
        const Key legacy(b2i_PrivateKey(&next, static_cast<long>(size)));
        if (!legacy) {
            return BAD_PARAMETER;
        }
        converted = fullBlobOf(EVP_PKEY_get0_RSA(legacy.get()));
    }
    if (reinterpret_cast<const BCRYPT_RSAKEY_BLOB*>(converted.data())->Magic == BCRYPT_RSAFULLPRIVATE_MAGIC) {
        type = BCRYPT_RSAFULLPRIVATE_BLOB;
    }
    return ::BCryptImportKeyPair(algorithm, wrapper, type, key, converted.data(), static_cast<ULONG>(converted.size()),
                                 flags);
}

NTSTATUS WINAPI getProperty(BCRYPT_HANDLE object, LPCWSTR name, PUCHAR out, ULONG room, ULONG* size, ULONG flags) {
    if (name != std::wstring_view(BCRYPT_KEY_LENGTH) || flags != 0) {
        return BAD_PARAMETER;
    }
    Bytes blob(8192);
    const NTSTATUS status = ::BCryptExportKey(object, nullptr, BCRYPT_RSAPUBLIC_BLOB, blob.data(),
                                              static_cast<ULONG>(blob.size()), size, 0);
    const BYTE* const bits = blob.data() + offsetof(BCRYPT_RSAKEY_BLOB, BitLength);
    *size = room;
    return status == 0 && deliver({bits, bits + sizeof(ULONG)}, out, size) ? 0 : BAD_PARAMETER;
}

template <bool encrypts>
NTSTATUS WINAPI runOAEP(BCRYPT_KEY_HANDLE handle, PUCHAR input, ULONG length, void* padding, PUCHAR iv, ULONG,
                        PUCHAR out, ULONG room, ULONG* size, ULONG flags) {
    const auto* const oaep = static_cast<const BCRYPT_OAEP_PADDING_INFO*>(padding);
    Bytes blob(8192);
    ULONG blobSize = 0;
    if (flags != BCRYPT_PAD_OAEP || oaep->pszAlgId != L"SHA1"sv || oaep->cbLabel != 0 || iv != nullptr ||
        ::BCryptExportKey(handle, nullptr, encrypts ? BCRYPT_RSAPUBLIC_BLOB : BCRYPT_RSAFULLPRIVATE_BLOB, blob.data(),
                          static_cast<ULONG>(blob.size()), &blobSize, 0) != 0) {
        return BAD_PARAMETER;
    }
    const Rsa key = keyOfBlob(blob.data());
    Bytes result(static_cast<std::size_t>(RSA_size(key.get())));
    const int count = (encrypts ? RSA_public_encrypt : RSA_private_decrypt)(
        static_cast<int>(length), input, result.data(), key.get(), RSA_PKCS1_OAEP_PADDING);
    if (count < 0) {
        return BAD_PARAMETER;
    }
    result.resize(static_cast<std::size_t>(count));
    *size = room;
    return deliver(result, out, size) ? 0 : BAD_PARAMETER;
}

/// Wine overwrites a key without being allowed to, and refuses the permission.
HCERTSTORE WINAPI importPKCS12(CRYPT_DATA_BLOB* data, LPCWSTR password, DWORD flags) {
    return flags == (PKCS12_ALLOW_OVERWRITE_KEY | CRYPT_EXPORTABLE)
               ? ::PFXImportCertStore(data, password, CRYPT_EXPORTABLE)
               : nullptr;
}

}  // namespace

void useCryptoStandIn() {
    auto& api = Crypto::Provider::MSCryptoAPI::getInstance();
    api.CryptDecodeObjectEx = decodeObject;
    api.CryptEncodeObjectEx = encodeObject;
    api.BCryptImportKeyPair = importKeyPair;
    api.BCryptGetProperty = getProperty;
    api.BCryptEncrypt = runOAEP<true>;
    api.BCryptDecrypt = runOAEP<false>;
    api.PFXImportCertStore = importPKCS12;
}

}  // namespace testing
