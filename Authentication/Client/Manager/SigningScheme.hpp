#pragma once

#include <optional>

#include "Authentication/Shared/JWT/JWTCreator.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"

namespace Authentication::Client {

/// How the key of a certificate signs.
struct SigningScheme {
    /// Returns nothing, and says why in `refusal` and the trace, for a key that can't be used. Throws what the provider
    /// throws while it reads the key.
    static std::optional<SigningScheme> of(const Crypto::X509::Certificate& certificate,
                                           Crypto::Provider::Provider& provider, zemtc::string& refusal);

    Crypto::Provider::SignType signType;  ///< For a logon, with the next.
    Crypto::Provider::HashType hashType;
    JWT::JWTCreator::Algorithm tokenAlgorithm;
};

}  // namespace Authentication::Client
