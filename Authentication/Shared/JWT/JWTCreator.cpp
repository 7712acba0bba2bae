#include "Authentication/Shared/JWT/JWTCreator.hpp"

#include <charconv>

#include "BasisClient/Timer.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/raise.hpp"

namespace Authentication::JWT {
namespace {

using Crypto::Buffer;
using Crypto::DynamicBuffer;
using Crypto::Provider::HashType;
using Crypto::Provider::SignType;
using Crypto::X509::CertificateHndl;
using Crypto::X509::CertificateStoreHndl;

struct AlgorithmTraits {
    const char* name;
    SignType signType;
    HashType hashType;
    std::size_t width;  ///< Of r and of s, for ECDSA.
};

// clang-format off
/// Indexed by algorithm.
constexpr AlgorithmTraits ALGORITHMS[] = {
    {"RS256", SignType::RSA,        HashType::SHA256, 0},
    {"RS384", SignType::RSA,        HashType::SHA384, 0},
    {"RS512", SignType::RSA,        HashType::SHA512, 0},
    {"ES256", SignType::ECDSA,      HashType::SHA256, 32},
    {"ES384", SignType::ECDSA,      HashType::SHA384, 48},
    {"ES512", SignType::ECDSA,      HashType::SHA512, 66},
    {"EdDSA", SignType::EdDSA25519, HashType::SHA512, 0},
    {"EdDSA", SignType::EdDSA448,   HashType::SHA512, 0},
};
// clang-format on

constexpr std::size_t WIDEST_COMPONENT = 66;

const AlgorithmTraits& traitsOf(JWTCreator::Algorithm algorithm) noexcept {
    return ALGORITHMS[static_cast<std::size_t>(algorithm)];
}

std::int64_t now() noexcept {
    return static_cast<std::int64_t>(BasisClient::Timer::getTimer());
}

zemtc::string toBase64Url(std::string_view bytes, zemtc::allocator& allocator) {
    zemtc::string text(allocator);
    Crypto::Primitive::Base64::encodeInternal(bytes.data(), bytes.size(), text, true);
    return text;
}

// ---- JSON, without any white space

void writeJsonEscaped(zemtc::string& json, std::string_view text) {
    constexpr std::string_view SPECIAL = "\"\\/\b\t\n\f\r";
    constexpr std::string_view ESCAPED = "\"\\/btnfr";
    constexpr const char* HEX_DIGITS = zemtc::impl::hexCharTableLO();
    for (const char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        if (const std::size_t index = SPECIAL.find(character); index != std::string_view::npos) {
            json.push_back('\\');
            json.push_back(ESCAPED[index]);
        } else if (byte < 0x20) {
            json.append("\\u00");
            json.push_back(HEX_DIGITS[byte >> 4]);
            json.push_back(HEX_DIGITS[byte & 0x0F]);
        } else {
            json.push_back(character);
        }
    }
}

void writeJsonString(zemtc::string& json, std::string_view text) {
    json.push_back('"');
    writeJsonEscaped(json, text);
    json.push_back('"');
}

/// Begins a member of the object that `json` has opened last.
void writeJsonKey(zemtc::string& json, std::string_view name) {
    if (!json.view().ends_with('{')) {
        json.push_back(',');
    }
    writeJsonString(json, name);
    json.push_back(':');
}

/// Writes nothing for an empty value.
void writeJsonKeyValue(zemtc::string& json, std::string_view name, std::string_view value) {
    if (!name.empty() && !value.empty()) {
        writeJsonKey(json, name);
        writeJsonString(json, value);
    }
}

/// Writes nothing for 0, and any other number as unsigned.
void writeJsonKeyValue(zemtc::string& json, std::string_view name, std::int64_t value) {
    if (value != 0) {
        char digits[20];
        const char* const end = std::to_chars(digits, std::end(digits), static_cast<std::uint64_t>(value)).ptr;
        writeJsonKey(json, name);
        json.append(digits, static_cast<std::size_t>(end - digits));
    }
}

/// Writes the escaped values, with `separator` between them, inside one pair of quotation marks.
void writeJsonJoined(zemtc::string& json, const zemtc::vector<zemtc::string>& values, const char* separator) {
    json.push_back('"');
    for (std::size_t index = 0; index < values.size(); ++index) {
        json.append(index != 0 ? separator : "");
        writeJsonEscaped(json, values[index].view());
    }
    json.push_back('"');
}

/// Writes nothing for no value, a string for one, and else an array.
void writeJsonKeyValue(zemtc::string& json, std::string_view name, const zemtc::vector<zemtc::string>& values) {
    if (!values.empty()) {
        writeJsonKey(json, name);
        json.append(values.size() > 1 ? "[" : "");
        writeJsonJoined(json, values, R"(",")");
        json.append(values.size() > 1 ? "]" : "");
    }
}

zemtc::string thumbprintOf(const Crypto::X509::Certificate& certificate, zemtc::allocator& allocator) {
    DynamicBuffer der(allocator);
    DynamicBuffer digest(allocator);
    certificate.getASN1Encoded(der);
    Crypto::CryptoUtil::computeHash(der, digest, HashType::SHA256);
    return toBase64Url(digest.view(), allocator);
}

}  // namespace

JWTCreator::JWTCreator(zemtc::allocator& allocator, bool writeIssuedAt, bool writeNotBefore) noexcept
    : m_allocator(allocator),
      m_writeIssuedAt(writeIssuedAt),
      m_writeNotBefore(writeNotBefore),
      m_issuer(allocator),
      m_subject(allocator),
      m_audiences(allocator),
      m_scopes(allocator),
      m_tokenId(allocator),
      m_extraClaimName(allocator),
      m_extraClaimValue(allocator),
      m_errorText(allocator) {}

void JWTCreator::setExtraClaim(std::string_view name, std::string_view value) {
    m_extraClaimName.assign(name);
    m_extraClaimValue.assign(value);
}

void JWTCreator::setDuration(std::int64_t notBeforeOffset, std::int64_t expiryOffset) noexcept {
    m_issuedAt = now();
    m_expiry = expiryOffset != 0 ? m_issuedAt + expiryOffset : 0;
    m_notBefore = m_issuedAt + notBeforeOffset;
}

zemtc::string JWTCreator::createHeaderJson(const CertificateStoreHndl& store) {
    zemtc::string json("{", m_allocator);
    writeJsonKeyValue(json, "alg", traitsOf(m_algorithm).name);
    writeJsonKeyValue(json, "typ", "JWT");
    if (store) {
        Crypto::X509::CertificateList chain(m_allocator);
        if (!store->getCertificateChain(nullptr, chain)) {
            return fail("Failed to get certificate chain");
        }
        if (chain.empty()) {
            return fail("No certificate found in the certificate store");
        }
        writeJsonKey(json, "x5c");
        const char* opening = "[\"";
        for (const CertificateHndl& certificate : chain) {
            zemtc::string text(m_allocator);
            certificate->getB64Encoded(text);
            json.append(opening).append(text).append("\"");  // its slashes are not escaped
            opening = ",\"";
        }
        json.push_back(']');
    }
    json.push_back('}');
    return json;
}

zemtc::string JWTCreator::createPayloadJson(const CertificateHndl& certificate) {
    if (m_issuer.empty()) {
        return fail("No issuer set");
    }
    if (m_writeIssuedAt && m_issuedAt == 0) {
        m_issuedAt = now();
    }
    zemtc::string json("{", m_allocator);
    writeJsonKeyValue(json, "iss", m_issuer.view());
    writeJsonKeyValue(json, "sub", m_subject.view());
    writeJsonKeyValue(json, "aud", m_audiences);
    if (!m_scopes.empty()) {
        writeJsonKey(json, "scope");
        writeJsonJoined(json, m_scopes, " ");
    }
    writeJsonKeyValue(json, "jti", m_tokenId.view());
    writeJsonKeyValue(json, m_extraClaimName.view(), m_extraClaimValue.view());
    writeJsonKeyValue(json, "exp", m_expiry);
    writeJsonKeyValue(json, "nbf", m_writeNotBefore ? m_notBefore : 0);
    writeJsonKeyValue(json, "iat", m_writeIssuedAt ? m_issuedAt : 0);
    if (certificate) {
        writeJsonKey(json, "cnf");
        json.push_back('{');
        writeJsonKeyValue(json, "x5t#S256", thumbprintOf(*certificate, m_allocator).view());
        json.push_back('}');
    }
    json.push_back('}');
    return json;
}

template <class Signer>
zemtc::string JWTCreator::createSignedToken(const CertificateStoreHndl& chainOf, const CertificateHndl& confirmed,
                                            Signer sign) {
    const zemtc::string header = createHeaderJson(chainOf);
    const zemtc::string payload = header.empty() ? header : createPayloadJson(confirmed);
    if (payload.empty()) {
        return zemtc::string(m_allocator);
    }
    zemtc::string token = toBase64Url(header.view(), m_allocator);
    token.append(".").append(toBase64Url(payload.view(), m_allocator));

    DynamicBuffer signature(m_allocator);
    if (!sign(Crypto::ReferenceBuffer(token), signature)) {
        return zemtc::string(m_allocator);
    }
    if (traitsOf(m_algorithm).signType == SignType::ECDSA && !convertECDSASignature(signature)) {
        return fail("ECDSA signature conversion failed");
    }
    zemtc::string signatureText = toBase64Url(signature.view(), m_allocator);
    token.append(".").append(signatureText.data(), signatureText.size());
    InterfacesCommon::secureWipe(&signatureText[0], signatureText.size());  // the rest of the token can be guessed
    return token;
}

zemtc::string JWTCreator::createToken(const CertificateStoreHndl& store, bool writeChain, bool writeConfirmation) {
    m_errorText.clear();
    if (!store) {
        return fail("No certificate store provided");
    }
    const CertificateHndl own = store->getOwnCertificate();
    if (!own) {
        return fail("No private key in the certificate store");
    }
    const auto sign = [&](const Buffer& input, DynamicBuffer& signature) {
        const AlgorithmTraits& traits = traitsOf(m_algorithm);
        if (!store->signData(input.get(), input.size_used(), signature, traits.hashType, traits.signType)) {
            m_errorText.assign("Signing failed");
            return false;
        }
        return true;
    };
    return createSignedToken(writeChain ? store : nullptr, writeConfirmation ? own : nullptr, sign);
}

zemtc::string JWTCreator::createToken(const char* privateKey, std::size_t length) {
    m_errorText.clear();
    if (privateKey == nullptr || length == 0) {
        return fail("No private key provided");
    }
    return createSignedToken(nullptr, nullptr, [&](const Buffer& input, DynamicBuffer& signature) {
        const char* failure = "Importing private key failed: ";
        try {
            Crypto::Provider::Provider* const provider = Crypto::Provider::Provider::getInstance();
            if (provider == nullptr) {
                zemtc::raise<zemtc::runtime_error>("Failed to retrieve crypto provider");
            }
            const auto cipher = provider->createAsymmetricCipher(traitsOf(m_algorithm).signType);
            cipher->importPrivateKey(Crypto::ReferenceBuffer(privateKey, length));
            failure = "Signature creation failed: ";
            cipher->sign(traitsOf(m_algorithm).hashType, input, signature);
            return true;
        } catch (const zemtc::bad_alloc&) {
            throw;
        } catch (const zemtc::exception& error) {
            error.mark_processed();
            m_errorText.assign(failure);
            m_errorText.append(error.what(m_allocator));
            return false;
        }
    });
}

bool JWTCreator::convertECDSASignature(Buffer& signature) const {
    Crypto::FixedSizeBuffer<WIDEST_COMPONENT> r;
    Crypto::FixedSizeBuffer<WIDEST_COMPONENT> s;
    try {
        if (!Crypto::CryptoUtil::convertDSASignatureFromASN1(signature, r, s)) {
            return false;
        }
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& malformed) {
        malformed.mark_processed();
        return false;
    }
    // Both have the length of the longer one. That is too long when the key is of a larger curve than the algorithm.
    const std::size_t width = traitsOf(m_algorithm).width;
    if (r.size_used() > width) {
        return false;
    }
    static constexpr std::uint8_t ZEROS[WIDEST_COMPONENT] = {};
    signature.clear();
    for (const Buffer* const component : {&r, &s}) {
        signature.append(ZEROS, width - component->size_used());
        signature.append(*component);
    }
    return true;
}

zemtc::string JWTCreator::fail(const char* text) {
    m_errorText.assign(text);
    return zemtc::string(m_allocator);
}

}  // namespace Authentication::JWT
