// Puts test certificates into the stores of Windows. Wine keeps only the key that was imported last, in any process:
// the tests that use this run one after the other (cmake/Tests.cmake).
#pragma once

#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"

// These take macros of Windows away.
#include <openssl/pkcs12.h>

#include "Crypto/Shared/X509/CertificateStore.hpp"
#include "testing/certificates.hpp"
#include "testing/crypto_stand_in.hpp"

namespace testing {

template <class Object>
std::string derOf(int (*encode)(const Object*, unsigned char**), const Object* object) {
    std::string der(static_cast<std::size_t>(encode(object, nullptr)), '\0');
    auto* next = reinterpret_cast<unsigned char*>(der.data());
    encode(object, &next);
    return der;
}

inline std::string derOf(const TestCertificate& certificate) {
    return derOf(i2d_X509, certificate.certificate());
}

inline std::string pkcs12Of(const TestCertificate& own, std::initializer_list<const TestCertificate*> issuers = {},
                            const char* password = "") {
    STACK_OF(X509)* const chain = sk_X509_new_null();
    for (const TestCertificate* issuer : issuers) {
        sk_X509_push(chain, issuer->certificate());
    }
    constexpr int CIPHER = NID_pbe_WithSHA1And3_Key_TripleDES_CBC;
    PKCS12* const data = PKCS12_create(password, nullptr, own.key(), own.certificate(), chain, CIPHER, CIPHER, 1, 1, 0);
    std::string der = derOf(i2d_PKCS12, data);
    PKCS12_free(data);
    sk_X509_free(chain);
    return der;
}

/// Makes a name that no other process or earlier run has used.
inline std::string uniqueName(const std::string& stem) {
    return stem + '-' + std::to_string(::GetCurrentProcessId()) + '-' + std::to_string(::GetTickCount64());
}

inline Crypto::X509::CertificateStoreHndl systemStore(const std::string& name) {
    useCryptoStandIn();
    return Crypto::X509::CertificateStore::createInstance(Crypto::Provider::Type::OpenSSL, name.c_str(), nullptr,
                                                          Crypto::getAllocator(), 0);
}

/// An authority that is in "ROOT" until the process ends. Ask for it before the first chain is built: Wine doesn't look
/// at the store again.
inline const TestCertificate& trustedAuthority() {
    static const struct Trusted {
        Trusted() {
            const std::string der = derOf(authority);
            ::CertAddEncodedCertificateToStore(roots.get(), X509_ASN_ENCODING,
                                               reinterpret_cast<const BYTE*>(der.data()),
                                               static_cast<DWORD>(der.size()), CERT_STORE_ADD_NEW, &entry);
            commit();
        }
        ~Trusted() {
            ::CertDeleteCertificateFromStore(entry);
            commit();
        }
        void commit() const { ::CertControlStore(roots.get(), 0, CERT_STORE_CTRL_COMMIT, nullptr); }

        TestCertificate authority{{.commonName = uniqueName("Root"), .isAuthority = true, .keyType = "RSA"}};
        Crypto::Provider::MSCrypto::OwnedStore roots{::CertOpenSystemStoreA(0, "ROOT")};
        PCCERT_CONTEXT entry = nullptr;
    } trusted;
    return trusted.authority;
}

}  // namespace testing
