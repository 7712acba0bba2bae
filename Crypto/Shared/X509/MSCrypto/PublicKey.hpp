#pragma once

#include "Crypto/Shared/Provider/MSCrypto/Calls.hpp"
#include "Crypto/Shared/X509/Key.hpp"

namespace Crypto::X509::MSCrypto {

/// A certificate's key in CryptoAPI. It verifies with MD5, SHA-1 and SHA-256. When Windows can't import the key, this
/// object verifies nothing, and its getters throw `zemtc::runtime_error`.
class PublicKey final : public X509::PublicKey {
public:
    /// Throws `zemtc::runtime_error` for null.
    explicit PublicKey(PCCERT_CONTEXT certificate);

    Provider::SignType getCryptoType() const override;
    std::size_t getSize() const override;
    zemtc::string getCurveName(zemtc::allocator& allocator) const override { return zemtc::string(allocator); }

    /// A failure leaves `context` null, for which the next two throw `zemtc::invalid_argument`.
    void verifyInit(void*& context, Provider::HashType hashType) const override;
    void verifyUpdate(void*& context, const void* data, std::size_t length) const override;
    bool verifyFinal(void* context, const void* signature, std::uint32_t length) const override;
    void verifyFree(void*& context) const override;

private:
    DWORD getParameter(DWORD parameter, const char* failure) const;

    Provider::MSCrypto::OwnedContext m_context;  ///< Both are set, or neither.
    Provider::MSCrypto::OwnedKey m_key;
};

}  // namespace Crypto::X509::MSCrypto
