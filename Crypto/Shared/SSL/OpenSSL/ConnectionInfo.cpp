// What an engine tells of the connection that it has negotiated.
#include <algorithm>

#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/SSL/OpenSSL/Engine.hpp"
#include "Crypto/Shared/X509/OpenSSL/Certificate.hpp"
#include "zemt/ext/ascii.hpp"

namespace Crypto::SSL::OpenSSL {
namespace {

using Api = Provider::OpenSSL;

struct CipherSuiteName {
    std::string_view ofOpenSSL;
    const char* reported;
};

// clang-format off
/// All other suites are reported as OpenSSL names them.
constexpr CipherSuiteName CipherSuiteNameMap[] = {
    {"NULL-MD5",                    "SSL_RSA_WITH_NULL_MD5"},
    {"NULL-SHA",                    "SSL_RSA_WITH_NULL_SHA"},
    {"EXP-RC4-MD5",                 "SSL_RSA_EXPORT_WITH_RC4_40_MD5"},
    {"RC4-MD5",                     "SSL_RSA_WITH_RC4_128_MD5"},
    {"RC4-SHA",                     "SSL_RSA_WITH_RC4_128_SHA"},
    {"EXP-RC2-CBC-MD5",             "SSL_RSA_EXPORT_WITH_RC2_CBC_40_MD5"},
    {"IDEA-CBC-SHA",                "SSL_RSA_WITH_IDEA_CBC_SHA"},
    {"EXP-DES-CBC-SHA",             "SSL_RSA_EXPORT_WITH_DES40_CBC_SHA"},
    {"DES-CBC-SHA",                 "SSL_RSA_WITH_DES_CBC_SHA"},
    {"DES-CBC3-SHA",                "SSL_RSA_WITH_3DES_EDE_CBC_SHA"},
    {"EXP-EDH-DSS-DES-CBC-SHA",     "SSL_DHE_DSS_EXPORT_WITH_DES40_CBC_SHA"},
    {"EDH-DSS-CBC-SHA",             "SSL_DHE_DSS_WITH_DES_CBC_SHA"},
    {"EDH-DSS-DES-CBC3-SHA",        "SSL_DHE_DSS_WITH_3DES_EDE_CBC_SHA"},
    {"EXP-EDH-RSA-DES-CBC-SHA",     "SSL_DHE_RSA_EXPORT_WITH_DES40_CBC_SHA"},
    {"EDH-RSA-DES-CBC-SHA",         "SSL_DHE_RSA_WITH_DES_CBC_SHA"},
    {"EDH-RSA-DES-CBC3-SHA",        "SSL_DHE_RSA_WITH_3DES_EDE_CBC_SHA"},
    {"EXP-ADH-RC4-MD5",             "SSL_DH_anon_EXPORT_WITH_RC4_40_MD5"},
    {"ADH-RC4-MD5",                 "SSL_DH_anon_WITH_RC4_128_MD5"},
    {"EXP-ADH-DES-CBC-SHA",         "SSL_DH_anon_EXPORT_WITH_DES40_CBC_SHA"},
    {"ADH-DES-CBC-SHA",             "SSL_DH_anon_WITH_DES_CBC_SHA"},
    {"ADH-DES-CBC3-SHA",            "SSL_DH_anon_WITH_3DES_EDE_CBC_SHA"},
    {"AES128-SHA",                  "TLS_RSA_WITH_AES_128_CBC_SHA"},
    {"AES256-SHA",                  "TLS_RSA_WITH_AES_256_CBC_SHA"},
    {"DHE-DSS-AES128-SHA",          "TLS_DHE_DSS_WITH_AES_128_CBC_SHA"},
    {"DHE-DSS-AES256-SHA",          "TLS_DHE_DSS_WITH_AES_256_CBC_SHA"},
    {"DHE-RSA-AES128-SHA",          "TLS_DHE_RSA_WITH_AES_128_CBC_SHA"},
    {"DHE-RSA-AES256-SHA",          "TLS_DHE_RSA_WITH_AES_256_CBC_SHA"},
    {"ADH-AES128-SHA",              "TLS_DH_anon_WITH_AES_128_CBC_SHA"},
    {"ADH-AES256-SHA",              "TLS_DH_anon_WITH_AES_256_CBC_SHA"},
    {"CAMELLIA128-SHA",             "TLS_RSA_WITH_CAMELLIA_128_CBC_SHA"},
    {"CAMELLIA256-SHA",             "TLS_RSA_WITH_CAMELLIA_256_CBC_SHA"},
    {"DHE-DSS-CAMELLIA128-SHA",     "TLS_DHE_DSS_WITH_CAMELLIA_128_CBC_SHA"},
    {"DHE-DSS-CAMELLIA256-SHA",     "TLS_DHE_DSS_WITH_CAMELLIA_256_CBC_SHA"},
    {"DHE-RSA-CAMELLIA128-SHA",     "TLS_DHE_RSA_WITH_CAMELLIA_128_CBC_SHA"},
    {"DHE-RSA-CAMELLIA256-SHA",     "TLS_DHE_RSA_WITH_CAMELLIA_256_CBC_SHA"},
    {"ADH-CAMELLIA128-SHA",         "TLS_DH_anon_WITH_CAMELLIA_128_CBC_SHA"},
    {"ADH-CAMELLIA256-SHA",         "TLS_DH_anon_WITH_CAMELLIA_256_CBC_SHA"},
    {"SEED-SHA",                    "TLS_RSA_WITH_SEED_CBC_SHA"},
    {"DHE-DSS-SEED-SHA",            "TLS_DHE_DSS_WITH_SEED_CBC_SHA"},
    {"DHE-RSA-SEED-SHA",            "TLS_DHE_RSA_WITH_SEED_CBC_SHA"},
    {"ADH-SEED-SHA",                "TLS_DH_anon_WITH_SEED_CBC_SHA"},
    {"EXP1024-DES-CBC-SHA",         "TLS_RSA_EXPORT1024_WITH_DES_CBC_SHA"},
    {"EXP1024-RC4-SHA",             "TLS_RSA_EXPORT1024_WITH_RC4_56_SHA"},
    {"EXP1024-DHE-DSS-DES-CBC-SHA", "TLS_DHE_DSS_EXPORT1024_WITH_DES_CBC_SHA"},
    {"EXP1024-DHE-DSS-RC4-SHA",     "TLS_DHE_DSS_EXPORT1024_WITH_RC4_56_SHA"},
    {"DHE-DSS-RC4-SHA",             "TLS_DHE_DSS_WITH_RC4_128_SHA"},
    {"RC2-MD5",                     "SSL_CK_RC2_128_CBC_WITH_MD5"},
    {"EXP-RC2-MD5",                 "SSL_CK_RC2_128_CBC_EXPORT40_WITH_MD5"},
    {"IDEA-CBC-MD5",                "SSL_CK_IDEA_128_CBC_WITH_MD5"},
    {"DES-CBC-MD5",                 "SSL_CK_DES_64_CBC_WITH_MD5"},
    {"DES-CBC3-MD5",                "SSL_CK_DES_192_EDE3_CBC_WITH_MD5"},
};
// clang-format on

struct SchemeHash {
    int nid;
    const char* name;
    const char* ecdsaScheme;  ///< Named by the hash alone, whatever the key's curve.
};

constexpr SchemeHash SCHEME_HASHES[] = {
    {NID_sha256, "sha256", "ecdsa_secp256r1_sha256"},
    {NID_sha384, "sha384", "ecdsa_secp384r1_sha384"},
    {NID_sha512, "sha512", "ecdsa_secp521r1_sha512"},
};

void nameSignatureScheme(zemtc::string& name, int type, int hash, const Api& api) {
    const auto* const known = std::ranges::find(SCHEME_HASHES, hash, &SchemeHash::nid);
    const bool isKnown = known != std::end(SCHEME_HASHES);
    switch (type) {
    case NID_rsaEncryption:
    case NID_rsassaPss:
        name = type == NID_rsassaPss ? "rsa_pss_rsae_" : "rsa_pkcs1_";
        if (const char* const hashName = isKnown ? known->name : api.OBJ_nid2sn(hash)) {
            name += hashName;
        }
        break;
    case NID_X9_62_id_ecPublicKey: name = isKnown ? known->ecdsaScheme : "ecdsa_unknown"; break;
    case NID_ED25519: name = "ed25519"; break;
    case NID_ED448: name = "ed448"; break;
    default: name = "unknown";
    }
}

}  // namespace

void Engine::fillEncInfo() {
    m_encryptionInfo.reset();
    m_encryptionInfo.mutualAuthentication =
        isClient() ? m_api.SSL_get_certificate(m_connection.get()) != nullptr : static_cast<bool>(getPeerCertificate());
    getCipherSuite(m_encryptionInfo.cipherSuite);
    getKeyExchangeAlgorithm(m_encryptionInfo.keyExchangeAlgorithm);
    getSignatureAlgorithm(m_encryptionInfo.signatureAlgorithm);
    getProtocolVersion(m_encryptionInfo.protocolVersion);
    m_api.ERR_clear_error();
}

X509::CertificateHndl Engine::getPeerCertificate() const {
    ::X509* const certificate = m_connection ? m_api.SSL_get1_peer_certificate(m_connection.get()) : nullptr;
    return X509::OpenSSL::Certificate::create({certificate, m_api.X509_free}, m_api, get_allocator());
}

bool Engine::getProtocolVersion(ProtocolVersion& version) const {
    const int number = m_api.SSL_version(m_connection.get());
    const bool isKnown = number >= TLS1_VERSION && number <= TLS1_3_VERSION;
    if (isKnown) {
        version = ProtocolVersion{number - TLS1_VERSION};
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "TLS version used: "
                                        << (isKnown ? protocolversion_tostring(version) : "unknown") << " (" << number
                                        << " | 0x" << hex << number << ")";
    return isKnown;
}

bool Engine::getCipherSuite(zemtc::string& name) const {
    const SSL_CIPHER* const cipher = m_api.SSL_get_current_cipher(m_connection.get());
    const char* const own = cipher != nullptr ? m_api.SSL_CIPHER_get_name(cipher) : nullptr;
    if (own == nullptr) {
        return false;
    }
    const auto* const found = std::ranges::find(CipherSuiteNameMap, std::string_view(own), &CipherSuiteName::ofOpenSSL);
    name = found != std::end(CipherSuiteNameMap) ? found->reported : own;
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "TLS cipher suite used: " << name;
    return true;
}

/// For 1.1.1, which can't tell the group itself. Returns `NID_undef` when the key doesn't either.
int Engine::groupOfTemporaryKey() const {
    EVP_PKEY* temporary = nullptr;
    m_api.SSL_ctrl(m_connection.get(), isClient() ? SSL_CTRL_GET_PEER_TMP_KEY : SSL_CTRL_GET_TMP_KEY, 0, &temporary);
    const auto key = Provider::own(temporary, m_api.EVP_PKEY_free);
    const int type = key ? m_api.EVP_PKEY_get_id(key.get()) : NID_undef;
    if (type != EVP_PKEY_EC) {
        return type;
    }
    const auto curveKey = Provider::own(m_api.EVP_PKEY_get1_EC_KEY(key.get()), m_api.EC_KEY_free);
    const EC_GROUP* const group = curveKey ? m_api.EC_KEY_get0_group(curveKey.get()) : nullptr;
    return group != nullptr ? m_api.EC_GROUP_get_curve_name(group) : NID_undef;
}

bool Engine::getKeyExchangeAlgorithm(zemtc::string& name) const {
    if (m_status != Result::Finished || m_api.getLevel() < Api::Level::V1_1_1) {
        return false;
    }
    const int group =
        m_api.isVersion3()
            ? static_cast<int>(m_api.SSL_ctrl(m_connection.get(), SSL_CTRL_GET_NEGOTIATED_GROUP, 0, nullptr))
            : groupOfTemporaryKey();
    if (group == NID_undef || group == TLSEXT_nid_unknown) {
        return false;
    }
    if (m_api.isVersion3()) {
        const char* const groupName = m_api.SSL_group_to_name(m_connection.get(), group);
        if (groupName == nullptr) {
            return false;
        }
        name = groupName;
        std::transform(name.begin(), name.end(), name.begin(), zemtc::ascii::toUpper);
    } else if (const char* const shortName = m_api.OBJ_nid2sn(group)) {
        name = shortName;
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "TLS key exchange algorithm used: " << name << " (NID=" << group << ")";
    return true;
}

bool Engine::getSignatureAlgorithm(zemtc::string& name) const {
    if (m_status != Result::Finished || m_api.getLevel() < Api::Level::V1_1_1) {
        return false;
    }
    // The server's, on either side.
    int type = NID_undef;
    int hash = NID_undef;
    (isClient() ? m_api.SSL_get_peer_signature_type_nid : m_api.SSL_get_signature_type_nid)(m_connection.get(), &type);
    m_api.SSL_ctrl(m_connection.get(), isClient() ? SSL_CTRL_GET_PEER_SIGNATURE_NID : SSL_CTRL_GET_SIGNATURE_NID, 0,
                   &hash);
    nameSignatureScheme(name, type, hash, m_api);
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "TLS authentication algorithm used: " << name << " (Cipher NID: " << type
                                        << "; Hash NID: " << hash << ")";
    return true;
}

bool Engine::getApplicationProtocol(zemtc::string& name) const {
    const unsigned char* selected = nullptr;
    unsigned int length = 0;
    m_api.SSL_get0_alpn_selected(m_connection.get(), &selected, &length);
    if (selected == nullptr || length == 0) {
        return false;
    }
    name.assign(reinterpret_cast<const char*>(selected), length);
    return true;
}

}  // namespace Crypto::SSL::OpenSSL
