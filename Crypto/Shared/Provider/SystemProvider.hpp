// The class of provider type 0.
#pragma once

#ifdef _WIN32
#include "Crypto/Shared/Provider/MSCrypto/MSCryptoProvider.hpp"
#else
#include "Crypto/Shared/Provider/OpenSSL/OpenSSLProvider.hpp"
#endif

namespace Crypto::Provider {

#ifdef _WIN32
using SystemProvider = MSCryptoProvider;
#else
using SystemProvider = OpenSSLProvider;
#endif

}  // namespace Crypto::Provider
