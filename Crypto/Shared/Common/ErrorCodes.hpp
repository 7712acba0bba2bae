// The error codes of the crypto components.
#pragma once

#include "zemt/error_code.hpp"

// clang-format off
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLConfiguration,              300001, "Invalid SSL configuration: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorOpenSSLNotAvailable,           300002, "OpenSSL is not available: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorOpenSSLNotAvailableGeneric,    300003, "OpenSSL is not available")
ZEMT_DEFINE_ERROR(Crypto, ErrorMSCryptoAPINotAvailable,       300004, "MS Crypto API is not available")
ZEMT_DEFINE_ERROR(Crypto, ErrorOrvikCryptoLibNotAvailable,    300005, "Orvik crypto lib is not available: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorX509StoreNameUnknown,          300006, "Cannot create certificate store")
ZEMT_DEFINE_ERROR(Crypto, ErrorX509CreateStore,               300007, "Cannot create certificate store")
ZEMT_DEFINE_ERROR(Crypto, ErrorX509ImportStore,               300008, "Certificate store import error")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLCreateFilter,               300009, "Cannot create SSL filter")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLCreateContext,              300010, "Cannot create SSL context: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLCreateContextGeneric,       300011, "Cannot create SSL context")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLCreateEngine,               300012, "Cannot create SSL engine: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLHandshake,                  300013, "SSL handshake failed: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLHandshakeGeneric,           300014, "SSL handshake failed")
ZEMT_DEFINE_ERROR(Crypto, ErrorSSLCertificateValidation,      300015, "SSL certificate validation failed: $ErrorText$")
ZEMT_DEFINE_ERROR(Crypto, ErrorEncryptionFailed,              301141, "SSL encryption routine error")
ZEMT_DEFINE_ERROR(Crypto, ErrorDecryptionFailed,              301142, "SSL decryption routine error")
ZEMT_DEFINE_ERROR(Crypto, ErrorOnlyValidForPlimsec,           301184, "Action valid only for Plimsec")
ZEMT_DEFINE_ERROR(Crypto, ErrorOnlyValidForKXD,               301185, "Action valid only for KXD")
ZEMT_DEFINE_ERROR(Crypto, ErrorAuthenticationTagVerification, 301211, "Authentication tag verification failed")
ZEMT_DEFINE_ERROR(Crypto, ErrorKeyForEncryptionGroupRevoked,  301212, "Key for encryption group revoked")
ZEMT_DEFINE_ERROR(Crypto, ErrorExternalKeyRevoked,            301215, "External key revoked")
// clang-format on
