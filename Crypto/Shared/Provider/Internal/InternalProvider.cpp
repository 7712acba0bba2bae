#include "Crypto/Shared/Provider/Internal/InternalProvider.hpp"

#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/Pbkdf2HmacSha256.hpp"
#include "Crypto/Shared/Primitive/SHA1PRNG.hpp"
#include "Crypto/Shared/Primitive/SysRNG.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Provider {

bool InternalProvider::supports(Feature feature) {
    return feature == Feature::MD5 || feature == Feature::SHA1 || feature == Feature::PBKDF2;
}

const char* InternalProvider::featureRequirementsText(Feature feature) const {
    switch (feature) {
    case Feature::MD5: return "Internal crypto provider supports MD5";
    case Feature::SHA1: return "Internal crypto provider supports SHA1";
    case Feature::SHA3: return "Internal crypto provider does not support SHA3";
    case Feature::PBKDF2: return "Internal crypto provider supports PBKDF2";
    case Feature::DSA:
    case Feature::RSA:
    case Feature::ECDSA:
    case Feature::EdDSA25519:
    case Feature::EdDSA448: return "Internal crypto provider does not support asymetric ciphers (RSA/ECDSA/EdDSA)";
    case Feature::ARIA: return "Internal crypto provider does not support ARIA";
    case Feature::TLS13:
    case Feature::SSLKeyLogFile: return "Internal crypto provider does not support TLS";
    }
    return "Unknown feature";
}

void InternalProvider::hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt,
                                                        std::size_t keyLength, std::size_t iterations, Buffer& out) {
    Primitive::Pbkdf2HmacSha256::getDerivedKey(password, salt, keyLength, iterations, out);
}

void InternalProvider::getRandomBytes(std::uint8_t* out, std::size_t count) {
    if (Primitive::SysRNG().read(out, count)) {
        return;
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Crypto::Primitive::SysRNG.read failed, trying SHA1PRNG";
    if (!Primitive::SHA1PRNG().read(out, count)) {
        zemtc::raise<zemtc::runtime_error>("Crypto::Primitive::SHA1PRNG.read failed");
    }
}

zemtc::runtime_error InternalProvider::refusal() const {
    return {"Crypto/Shared/Provider/Internal/InternalProvider", __LINE__, "not implemented"};
}

}  // namespace Crypto::Provider
