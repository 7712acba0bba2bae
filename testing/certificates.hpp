// Keys and certificates that libcrypto makes when a test starts: none is committed, and none runs out.
#pragma once

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "testing/skip.hpp"

namespace testing {

class TestCertificate;

struct CertificatePlan {
    std::string commonName = "localhost";     ///< Any bytes.
    std::vector<std::string> dnsNames = {};   ///< Any bytes.
    const TestCertificate* issuer = nullptr;  ///< Null: it signs itself.
    bool isAuthority = false;
    long validFrom = -3600;  ///< Seconds from now.
    long validTo = 86400;
    /// "RSA", "DSA", "ED25519", "ED448", or a curve such as "P-384".
    std::string keyType = "P-256";
    /// As in OpenSSL's configuration: {NID_ext_key_usage, "clientAuth"}.
    std::vector<std::pair<int, std::string>> extensions = {};
    int commonNameType = V_ASN1_UTF8STRING;  ///< The bytes stay as they are.
};

class TestCertificate {
public:
    explicit TestCertificate(const CertificatePlan& plan = {})
        : m_key(newKey(plan.keyType), EVP_PKEY_free), m_certificate(X509_new(), X509_free) {
        static std::atomic<long> serialNumber = 0;
        ::X509* const certificate = m_certificate.get();
        const TestCertificate& issuer = plan.issuer != nullptr ? *plan.issuer : *this;
        X509_set_version(certificate, X509_VERSION_3);
        ASN1_INTEGER_set(X509_get_serialNumber(certificate), ++serialNumber);
        X509_gmtime_adj(X509_getm_notBefore(certificate), plan.validFrom);
        X509_gmtime_adj(X509_getm_notAfter(certificate), plan.validTo);
        X509_set_pubkey(certificate, m_key.get());
        X509_NAME_add_entry_by_NID(X509_get_subject_name(certificate), NID_commonName, plan.commonNameType,
                                   reinterpret_cast<const unsigned char*>(plan.commonName.data()),
                                   static_cast<int>(plan.commonName.size()), -1, 0);
        X509_set_issuer_name(certificate, X509_get_subject_name(issuer.certificate()));
        addDnsNames(plan.dnsNames);
        addExtension(NID_basic_constraints, plan.isAuthority ? "critical,CA:TRUE" : "CA:FALSE");
        for (const auto& [nid, value] : plan.extensions) {
            addExtension(nid, value);
        }
        const bool isEdwards = EVP_PKEY_is_a(issuer.key(), "ED25519") == 1 || EVP_PKEY_is_a(issuer.key(), "ED448") == 1;
        do {
            if (X509_sign(certificate, issuer.key(), isEdwards ? nullptr : EVP_sha256()) <= 0) {
                throw std::runtime_error("the certificate can't be signed");
            }
        } while (onWindows && isRefusedByWine(issuer.key()));
    }

    EVP_PKEY* key() const { return m_key.get(); }
    ::X509* certificate() const { return m_certificate.get(); }

    std::string pem() const {
        return written([&](BIO* out) { PEM_write_bio_X509(out, certificate()); });
    }
    /// As PKCS#8 or in the traditional form; encrypted when there is a password.
    std::string keyPem(std::string password = "", bool traditional = false) const {
        return written([&](BIO* out) {
            (traditional ? PEM_write_bio_PrivateKey_traditional : PEM_write_bio_PrivateKey)(
                out, key(), password.empty() ? nullptr : EVP_aes_256_cbc(), nullptr, 0, nullptr, password.data());
        });
    }
    /// The text of a key store: the key first.
    std::string store() const { return keyPem() + pem(); }

private:
    template <class Write>
    static std::string written(Write write) {
        const std::unique_ptr<BIO, int (*)(BIO*)> out(BIO_new(BIO_s_mem()), BIO_free);
        write(out.get());
        char* text = nullptr;
        const auto size = static_cast<std::size_t>(BIO_get_mem_data(out.get(), &text));
        return {text, size};
    }

    static EVP_PKEY* newKey(const std::string& type) {
        if (type == "DSA") {
            using Context = std::unique_ptr<EVP_PKEY_CTX, void (*)(EVP_PKEY_CTX*)>;
            const Context forParameters(EVP_PKEY_CTX_new_from_name(nullptr, "DSA", nullptr), EVP_PKEY_CTX_free);
            EVP_PKEY* key = nullptr;
            EVP_PKEY_paramgen_init(forParameters.get());
            EVP_PKEY_paramgen(forParameters.get(), &key);
            const Context forKey(EVP_PKEY_CTX_new(key, nullptr), EVP_PKEY_CTX_free);
            EVP_PKEY_free(std::exchange(key, nullptr));
            EVP_PKEY_keygen_init(forKey.get());
            EVP_PKEY_keygen(forKey.get(), &key);
            return key;
        }
        if (type == "RSA") {
            EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{2048});
            while (onWindows && isDamagedByWine(key)) {
                EVP_PKEY_free(key);
                key = EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{2048});
            }
            return key;
        }
        return type.starts_with("P-") ? EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", type.c_str())
                                      : EVP_PKEY_Q_keygen(nullptr, nullptr, type.c_str());
    }

    /// Wine puts a random byte in front of a private exponent that is shorter than the modulus. One in 20 is.
    static bool isDamagedByWine(const EVP_PKEY* key) {
        BIGNUM* exponent = nullptr;
        EVP_PKEY_get_bn_param(key, "d", &exponent);
        const int size = BN_num_bytes(exponent);
        BN_free(exponent);
        return size < EVP_PKEY_get_size(key);
    }

    /// Wine verifies no ECDSA signature of which one number is shorter than the curve. One in 120 is.
    bool isRefusedByWine(const EVP_PKEY* issuerKey) const {
        if (EVP_PKEY_is_a(issuerKey, "EC") != 1) {
            return false;
        }
        const ASN1_BIT_STRING* signature = nullptr;
        X509_get0_signature(&signature, nullptr, certificate());
        const unsigned char* next = signature->data;
        const std::unique_ptr<ECDSA_SIG, void (*)(ECDSA_SIG*)> numbers(d2i_ECDSA_SIG(nullptr, &next, signature->length),
                                                                       ECDSA_SIG_free);
        const int size = (EVP_PKEY_get_bits(issuerKey) + 7) / 8;
        return BN_num_bytes(ECDSA_SIG_get0_r(numbers.get())) < size ||
               BN_num_bytes(ECDSA_SIG_get0_s(numbers.get())) < size;
    }

    void addDnsNames(const std::vector<std::string>& names) {
        GENERAL_NAMES* const list = GENERAL_NAMES_new();
        for (const std::string& name : names) {
            ASN1_IA5STRING* const text = ASN1_IA5STRING_new();
            ASN1_STRING_set(text, name.data(), static_cast<int>(name.size()));
            GENERAL_NAME* const entry = GENERAL_NAME_new();
            GENERAL_NAME_set0_value(entry, GEN_DNS, text);
            sk_GENERAL_NAME_push(list, entry);
        }
        if (!names.empty()) {
            X509_add1_ext_i2d(certificate(), NID_subject_alt_name, list, 0, X509V3_ADD_APPEND);
        }
        GENERAL_NAMES_free(list);
    }

    void addExtension(int nid, const std::string& value) {
        X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, nullptr, nid, value.c_str());
        if (extension == nullptr) {
            throw std::invalid_argument("no extension: " + value);
        }
        X509_add_ext(certificate(), extension, -1);
        X509_EXTENSION_free(extension);
    }

    std::shared_ptr<EVP_PKEY> m_key;
    std::shared_ptr<::X509> m_certificate;
};

/// The authority of the whole test program.
inline const TestCertificate& testAuthority() {
    static const TestCertificate authority({.commonName = "Test Root", .isAuthority = true});
    return authority;
}

}  // namespace testing
