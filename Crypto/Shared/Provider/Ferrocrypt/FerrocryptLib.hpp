#pragma once

#include "Crypto/Shared/Provider/Provider.hpp"

namespace Crypto::Provider {

/// The library behind provider type 1. The system's own crypto library (type 0) does its work, so it counts as loaded
/// when that one initialises. Any thread may use it.
class FerrocryptLib {
public:
    /// Throws `ErrorOrvikCryptoLibNotAvailable` when the library cannot be loaded. Must not be called from the
    /// constructor of a provider.
    static FerrocryptLib getInstance();

    Provider& provider() const noexcept { return *m_provider; }

private:
    explicit FerrocryptLib(Provider& provider) noexcept : m_provider(&provider) {}

    Provider* m_provider;
};

}  // namespace Crypto::Provider
