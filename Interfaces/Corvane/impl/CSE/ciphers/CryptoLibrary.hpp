#pragma once

#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/exception.hpp"

namespace Corvane::ClientEncryption {

/// Returns the provider of all client-side encryption. Throws error 200602 unless the environment variable `SECUDIR` is
/// set, to anything, and error 300005 when the provider's library cannot be loaded.
Crypto::Provider::Provider& requireCryptoLibrary();

/// Returns whether the exception is one of those two.
bool isCryptoLibraryMissing(const zemtc::exception& exception) noexcept;

}  // namespace Corvane::ClientEncryption
