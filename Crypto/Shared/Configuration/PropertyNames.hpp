#pragma once

namespace Crypto {

/// The connect properties of the crypto code. Callers reach them as members of `Configuration`.
struct PropertyNames {
    static constexpr const char* cSslEncrypt = "ENCRYPT";
    static constexpr const char* cSslCryptoProviderIniStr = "sslCryptoProvider";
    static constexpr const char* cSslExternalKeyStoreNameIniStr = "sslKeyStore";
    static constexpr const char* cSslExternalKeyStorePasswordIniStr = "sslKeyStorePassword";
};

}  // namespace Crypto
