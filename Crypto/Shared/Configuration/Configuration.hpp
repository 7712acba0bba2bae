#pragma once

#include "Crypto/Shared/Configuration/PropertyNames.hpp"
#include "Crypto/Shared/Provider/Types.hpp"

namespace Crypto {

/// The crypto settings. Nothing can be set yet, so the provider is always OpenSSL.
class Configuration : public PropertyNames {
public:
    /// The provider type of the process-wide default configuration.
    static Provider::Type getDefaultProviderType() noexcept { return Provider::Type::OpenSSL; }

    /// The provider type to use where none is configured.
    static Provider::Type findProviderType() noexcept { return Provider::Type::OpenSSL; }
};

}  // namespace Crypto
