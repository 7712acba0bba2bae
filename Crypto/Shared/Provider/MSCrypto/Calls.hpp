// What all callers of Windows' cryptography share: owners of its handles, and the checks of its results.
#pragma once

#include <utility>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Provider/MSCrypto/MSCryptoAPI.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace Crypto::Provider::MSCrypto {

constexpr DWORD ANY_ENCODING = X509_ASN_ENCODING | PKCS_7_ASN_ENCODING;

/// Owns a handle, which may be a pointer or a number; 0 is none. Releasing leaves the thread's last error alone.
template <class Handle, auto releaseHandle>
class Owned {
public:
    Owned() noexcept = default;
    explicit Owned(Handle handle) noexcept : m_handle(handle) {}
    Owned(Owned&& other) noexcept : m_handle(other.release()) {}
    Owned& operator=(Owned other) noexcept {
        std::swap(m_handle, other.m_handle);
        return *this;
    }
    ~Owned() {
        if (*this) {
            zemtc::impl::releaser<releaseHandle>()(m_handle);
        }
    }

    explicit operator bool() const noexcept { return m_handle != Handle{}; }
    Handle get() const noexcept { return m_handle; }
    Handle operator->() const noexcept { return m_handle; }
    /// The place that a call fills. The owner must be empty.
    Handle* place() noexcept { return &m_handle; }
    [[nodiscard]] Handle release() noexcept { return std::exchange(m_handle, Handle{}); }

private:
    Handle m_handle{};
};

namespace impl {

// clang-format off
inline void releaseContext(HCRYPTPROV context) { MSCryptoAPI::getInstance().CryptReleaseContext(context, 0); }
inline void destroyKey(HCRYPTKEY key) { MSCryptoAPI::getInstance().CryptDestroyKey(key); }
inline void freeCertificate(PCCERT_CONTEXT context) { MSCryptoAPI::getInstance().CertFreeCertificateContext(context); }
inline void freeChain(PCCERT_CHAIN_CONTEXT chain) { ::CertFreeCertificateChain(chain); }
inline void closeStore(HCERTSTORE store) { ::CertCloseStore(store, 0); }
inline void closeAlgorithm(BCRYPT_ALG_HANDLE algorithm) { ::BCryptCloseAlgorithmProvider(algorithm, 0); }
// clang-format on

}  // namespace impl

// Of CryptoAPI
using OwnedContext = Owned<HCRYPTPROV, impl::releaseContext>;
using OwnedKey = Owned<HCRYPTKEY, impl::destroyKey>;
using OwnedCertificate = Owned<PCCERT_CONTEXT, impl::freeCertificate>;
using OwnedChain = Owned<PCCERT_CHAIN_CONTEXT, impl::freeChain>;
using OwnedStore = Owned<HCERTSTORE, impl::closeStore>;

// Of CNG
using CngAlgorithm = Owned<BCRYPT_ALG_HANDLE, impl::closeAlgorithm>;
using CngKey = Owned<BCRYPT_KEY_HANDLE, ::BCryptDestroyKey>;
using CngHash = Owned<BCRYPT_HASH_HANDLE, ::BCryptDestroyHash>;

enum class Radix { Hexadecimal, Decimal };

/// Throws `zemtc::runtime_error` for a negative status, which fills "$status$" in `message`.
inline void checkStatus(NTSTATUS status, zemtc::error_reason message, Radix radix = Radix::Hexadecimal) {
    if (status < 0) {
        zemtc::raise<zemtc::runtime_error>(message,
                                           zemtc::message_argument("status", status, radix == Radix::Hexadecimal));
    }
}

/// Throws `zemtc::runtime_error` for false. The thread's last error fills "$error$" in `message`.
inline void checkResult(BOOL result, zemtc::error_reason message) {
    if (!result) {
        const DWORD error = ::GetLastError();
        zemtc::raise<zemtc::runtime_error>(message, zemtc::message_argument("error", error, true));
    }
}

/// Returns the length for a call that can't be split. Throws `zemtc::length_error` when it has more than 32 bits.
inline DWORD toLength(std::size_t length) {
    if (length > MAXDWORD) {
        zemtc::raise<zemtc::length_error>("$length$ bytes are too many for one call of Windows",
                                          zemtc::message_argument("length", length));
    }
    return static_cast<DWORD>(length);
}

/// For Windows, which takes a pointer to changeable bytes also where it only reads.
inline BYTE* bytesOf(const Buffer& buffer) noexcept {
    return const_cast<BYTE*>(buffer.get());
}

/// Replaces `out` by the result of `call(bytes, size)`, which is first asked for the size with null, and then gets that
/// much room. It leaves the size of its result in `size`, and throws when it fails.
template <class Call>
void fetch(Buffer& out, Call call) {
    DWORD size = 0;
    call(nullptr, size);
    out.resize(std::max<DWORD>(size, 1));
    call(out.getWritable(), size);
    out.size_used(size);
}

/// Returns CNG's name of the hash, or null when it has none.
constexpr const wchar_t* algorithmNameOf(HashType type) noexcept {
    switch (type) {
    case HashType::MD5: return BCRYPT_MD5_ALGORITHM;
    case HashType::SHA1: return BCRYPT_SHA1_ALGORITHM;
    case HashType::SHA256: return BCRYPT_SHA256_ALGORITHM;
    case HashType::SHA384: return BCRYPT_SHA384_ALGORITHM;
    case HashType::SHA512: return BCRYPT_SHA512_ALGORITHM;
    default: return nullptr;
    }
}

/// Returns a context without a key container. Throws `zemtc::runtime_error` when there is none to be had.
inline OwnedContext acquireVerifyContext(DWORD providerType) {
    OwnedContext context;
    if (!::CryptAcquireContextA(context.place(), nullptr, nullptr, providerType, CRYPT_VERIFYCONTEXT)) {
        zemtc::raise<zemtc::runtime_error>("Cannot acquire security context for the container");
    }
    return context;
}

}  // namespace Crypto::Provider::MSCrypto
