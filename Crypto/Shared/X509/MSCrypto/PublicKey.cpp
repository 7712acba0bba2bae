#include "Crypto/Shared/X509/MSCrypto/PublicKey.hpp"

#include <algorithm>

#include "Crypto/Shared/Common/Trace.hpp"

namespace Crypto::X509::MSCrypto {
namespace {

using namespace Provider::MSCrypto;
using Provider::HashType;

HCRYPTHASH requireHash(void* context) {
    if (context == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("Verify context is nullptr");
    }
    return reinterpret_cast<HCRYPTHASH>(context);
}

}  // namespace

PublicKey::PublicKey(PCCERT_CONTEXT certificate) {
    if (certificate == nullptr) {
        zemtc::raise<zemtc::runtime_error>("No certificate provided");
    }
    OwnedContext context = acquireVerifyContext(PROV_RSA_AES);  // PROV_RSA_FULL has no SHA-256
    if (::CryptImportPublicKeyInfo(context.get(), X509_ASN_ENCODING, &certificate->pCertInfo->SubjectPublicKeyInfo,
                                   m_key.place())) {
        m_context = std::move(context);
    }
}

DWORD PublicKey::getParameter(DWORD parameter, const char* failure) const {
    DWORD value = 0;
    DWORD size = sizeof value;
    if (!m_key || !::CryptGetKeyParam(m_key.get(), parameter, reinterpret_cast<BYTE*>(&value), &size, 0)) {
        zemtc::raise<zemtc::runtime_error>(failure);
    }
    return value;
}

Provider::SignType PublicKey::getCryptoType() const {
    switch (getParameter(KP_ALGID, "Crypto type could not be determined!")) {
    case CALG_RSA_SIGN:
    case CALG_RSA_KEYX: return Provider::SignType::RSA;
    case CALG_DSS_SIGN:
    case CALG_DH_SF: return Provider::SignType::DSA;
    default: zemtc::raise<zemtc::runtime_error>("Crypto Type Not Known!");
    }
}

std::size_t PublicKey::getSize() const {
    return getParameter(KP_KEYLEN, "Key length could not be determined!");
}

void PublicKey::verifyInit(void*& context, HashType hashType) const {
    context = nullptr;
    ALG_ID algorithm = 0;
    switch (hashType) {
    case HashType::MD5: algorithm = CALG_MD5; break;
    case HashType::SHA1: algorithm = CALG_SHA1; break;
    case HashType::SHA256: algorithm = CALG_SHA_256; break;
    default: DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Unknown Hash Type!"; return;
    }
    if (HCRYPTHASH hash = 0; m_context && ::CryptCreateHash(m_context.get(), algorithm, 0, 0, &hash)) {
        context = reinterpret_cast<void*>(hash);
    }
}

void PublicKey::verifyUpdate(void*& context, const void* data, std::size_t length) const {
    const HCRYPTHASH hash = requireHash(context);
    if (data == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Wrong Parameters!";
        return;
    }
    for (std::size_t done = 0; done < length;) {
        const DWORD piece = zemtc::impl::one_piece(length - done);
        if (!::CryptHashData(hash, static_cast<const BYTE*>(data) + done, piece, 0)) {
            DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during Update!";
            verifyFree(context);  // or the signature of the rest alone would pass
            return;
        }
        done += piece;
    }
}

bool PublicKey::verifyFinal(void* context, const void* signature, std::uint32_t length) const {
    const HCRYPTHASH hash = requireHash(context);
    if (signature == nullptr || length == 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Wrong Parameters during validation of signature!";
        return false;
    }
    DynamicBuffer reversed;  // CryptoAPI wants the least significant byte first
    try {
        reversed.assign(signature, length);
    } catch (const zemtc::bad_alloc& error) {
        error.mark_processed();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Out-of-memory error during validation of signature!";
        return false;
    }
    std::reverse(reversed.get_nc(), reversed.get_nc() + length);
    if (::CryptVerifySignatureA(hash, reversed.get(), length, m_key.get(), nullptr, 0)) {
        return true;
    }
    const DWORD error = ::GetLastError();
    DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during validation of signature:" << error;
    return false;
}

void PublicKey::verifyFree(void*& context) const {
    if (context != nullptr) {
        ::CryptDestroyHash(reinterpret_cast<HCRYPTHASH>(std::exchange(context, nullptr)));
    }
}

}  // namespace Crypto::X509::MSCrypto
