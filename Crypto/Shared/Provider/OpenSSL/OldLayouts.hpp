// The beginnings of the structures that LibreSSL and OpenSSL 1.0.2 leave open and have no functions for.
#pragma once

#include <cstddef>

#include "Crypto/Shared/Provider/OpenSSL/OpenSSLFunctions.hpp"

namespace Crypto::Provider::OldLayouts {

struct Validity {
    ASN1_TIME* notBefore;
    ASN1_TIME* notAfter;
};

struct CertificateInfo {
    void* version;
    void* serialNumber;
    void* signature;
    void* issuer;
    Validity* validity;
};

struct Certificate {
    CertificateInfo* info;
};

/// What a look-up in a store fills.
struct StoreObject {
    int type;
    ::X509* certificate;
};

struct Cipher {
    int nid;
    int blockSize;
    int keyLength;
    int ivLength;
};

/// The caller provides the memory.
struct CipherContext {
    const EVP_CIPHER* cipher;
    std::byte rest[160];
};

}  // namespace Crypto::Provider::OldLayouts
