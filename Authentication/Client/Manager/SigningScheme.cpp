#include "Authentication/Client/Manager/SigningScheme.hpp"

#include "Authentication/Shared/Manager/Trace.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"

namespace Authentication::Client {
namespace {

using Algorithm = JWT::JWTCreator::Algorithm;
using Crypto::Provider::Feature;
using Crypto::Provider::HashType;
using Crypto::Provider::SignType;

SigningScheme schemeOfCurve(std::size_t bits) {
    const HashType hashType = Crypto::CryptoUtil::getECDSAPreferredHashTypeForKeySize(bits);
    switch (hashType) {
    case HashType::SHA256: return {SignType::ECDSA, hashType, Algorithm::ES256};
    case HashType::SHA384: return {SignType::ECDSA, hashType, Algorithm::ES384};
    default: return {SignType::ECDSA, hashType, Algorithm::ES512};
    }
}

}  // namespace

std::optional<SigningScheme> SigningScheme::of(const Crypto::X509::Certificate& certificate,
                                               Crypto::Provider::Provider& provider, zemtc::string& refusal) {
    const auto key = certificate.getPublicKey();
    const SignType type = key ? key->getCryptoType() : SignType::RSA;
    const auto refuse = [&](const char* keyName, const char* reason, const char* requirement) {
        refusal.assign("X.509 authentication with ");
        refusal.append(keyName).append(" keys is not supported").append(reason).append(requirement);
        DIAGNOSE_TRACE(TRACE_AUTHENTICATION, Error) << refusal;
        return std::optional<SigningScheme>();
    };
    const auto edwards = [&](const char* keyName, Feature feature, Algorithm algorithm) {
        if (provider.supports(feature)) {
            return std::optional(SigningScheme{type, HashType::SHA256, algorithm});  // EdDSA doesn't use the hash
        }
        return refuse(keyName, " by the current crypto provider version => ",
                      provider.featureRequirementsText(feature));
    };

    switch (type) {
    case SignType::DSA: return refuse("DSA", "", "");
    case SignType::ECDSA: return schemeOfCurve(key->getSize());
    case SignType::EdDSA25519: return edwards("Ed25519", Feature::EdDSA25519, Algorithm::Ed25519);
    case SignType::EdDSA448: return edwards("Ed448", Feature::EdDSA448, Algorithm::Ed448);
    default: return SigningScheme{SignType::RSA, HashType::SHA256, Algorithm::RS256};
    }
}

}  // namespace Authentication::Client
