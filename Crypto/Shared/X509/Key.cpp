#include "Crypto/Shared/X509/Key.hpp"

namespace Crypto::X509 {

bool PublicKey::verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const {
    if (data.empty() || signature.empty()) {
        return false;
    }
    Verification verification(*this, hashType);
    verifyUpdate(verification.context, data.get(), data.size_used());
    return verifyFinal(verification.context, signature.get(), static_cast<std::uint32_t>(signature.size_used()));
}

}  // namespace Crypto::X509
