#pragma once

#include <cstdint>
#include <string_view>

#include "Crypto/Shared/X509/CertificateStore.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Authentication::JWT {

/// Makes a signed JSON web token in compact form (RFC 7519, RFC 7515): set the claims, then call a `createToken`. One
/// thread uses it. After an empty result `getErrorText` says why. A lack of memory throws.
class JWTCreator : zemtc::non_copyable {
public:
    enum class Algorithm : std::int32_t { RS256, RS384, RS512, ES256, ES384, ES512, Ed25519, Ed448 };

    /// The flags ask for the claims "iat" and "nbf".
    JWTCreator(zemtc::allocator& allocator, bool writeIssuedAt, bool writeNotBefore) noexcept;

    /// RS256 unless it is set.
    void setAlgorithm(Algorithm algorithm) noexcept { m_algorithm = algorithm; }

    // The issuer is required. Any other claim is left out while it is empty.
    void setIssuer(std::string_view issuer) { m_issuer.assign(issuer); }
    void setSubject(std::string_view subject) { m_subject.assign(subject); }
    void addAudience(std::string_view audience) { m_audiences.push_back(zemtc::string(audience, m_allocator)); }
    void addScope(std::string_view scope) { m_scopes.push_back(zemtc::string(scope, m_allocator)); }
    void setTokenId(std::string_view id) { m_tokenId.assign(id); }
    void setExtraClaim(std::string_view name, std::string_view value);

    // Seconds since 1970-01-01 UTC. 0 stands for none, and for the time of issue for the moment of the first token.
    void setExpiry(std::int64_t time) noexcept { m_expiry = time; }
    void setNotBefore(std::int64_t time) noexcept { m_notBefore = time; }
    void setIssuedAt(std::int64_t time) noexcept { m_issuedAt = time; }
    /// Sets all three, in seconds from now. With an expiry offset of 0 the token doesn't expire.
    void setDuration(std::int64_t notBeforeOffset, std::int64_t expiryOffset) noexcept;

    /// Signs with the store's own key. The flags ask for its certificates as "x5c" and its thumbprint as "cnf".
    zemtc::string createToken(const Crypto::X509::CertificateStoreHndl& store, bool writeChain, bool writeConfirmation);
    /// Signs with a private key in PEM, through the default provider.
    zemtc::string createToken(const char* privateKey, std::size_t length);

    /// Return the two JSON texts. A null argument leaves out "x5c" and "cnf".
    zemtc::string createHeaderJson(const Crypto::X509::CertificateStoreHndl& store);
    zemtc::string createPayloadJson(const Crypto::X509::CertificateHndl& certificate);

    /// Rewrites DER as r and s side by side, each as wide as the algorithm's curve. Returns false when it can't be
    /// read, or a number is too wide.
    bool convertECDSASignature(Crypto::Buffer& signature) const;

    const char* getErrorText() const noexcept { return m_errorText.c_str(); }

private:
    /// `sign(input, signature)` returns false after it has set the error text.
    template <class Signer>
    zemtc::string createSignedToken(const Crypto::X509::CertificateStoreHndl& chainOf,
                                    const Crypto::X509::CertificateHndl& confirmed, Signer sign);
    /// Keeps the text, and returns the empty result.
    zemtc::string fail(const char* text);

    zemtc::allocator& m_allocator;
    const bool m_writeIssuedAt;
    const bool m_writeNotBefore;
    Algorithm m_algorithm = Algorithm::RS256;
    zemtc::string m_issuer;
    zemtc::string m_subject;
    zemtc::vector<zemtc::string> m_audiences;
    zemtc::vector<zemtc::string> m_scopes;
    zemtc::string m_tokenId;
    zemtc::string m_extraClaimName;
    zemtc::string m_extraClaimValue;
    std::int64_t m_expiry = 0;
    std::int64_t m_notBefore = 0;
    std::int64_t m_issuedAt = 0;
    zemtc::string m_errorText;
};

}  // namespace Authentication::JWT
