#include "Crypto/Shared/X509/OpenSSL/Certificate.hpp"

#include "BasisClient/System/SystemTime.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Primitive/Base64.hpp"
#include "Crypto/Shared/X509/OpenSSL/Keys.hpp"
#include "Crypto/Shared/X509/OpenSSL/Principal.hpp"

namespace Crypto::X509::OpenSSL {
namespace {

using Api = Provider::OpenSSL;

/// With its length, for it may hold zero bytes.
std::string_view textOf(const ASN1_STRING* string) noexcept {
    return {reinterpret_cast<const char*>(string->data), static_cast<std::size_t>(string->length)};
}

CertificateHndl parse(const void* data, std::size_t length, Api::Encoding encoding, const Api& api,
                      zemtc::allocator& allocator) {
    if (data == nullptr || length == 0) {
        return nullptr;
    }
    OwnedCertificate certificate = api.readCertificate(api.createReadBIO(data, length).get(), encoding);
    if (!certificate) {
        const Api::Errors errors = api.getErrorDescription();
        api.throwForBadAlloc(errors.firstCode);
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << "Error during certificate parsing: " << errors.text;
    }
    return Certificate::create(std::move(certificate), api, allocator);
}

std::uint64_t microsecondsOf(const ASN1_TIME* time, const char* whenAbsent) {
    if (time == nullptr) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << whenAbsent;
        return 0;
    }
    return CryptoUtil::convertGeneralizedTime(textOf(time));
}

void appendTime(zemtc::string& text, const ASN1_TIME* time, const Api& api) {
    zemtc::string printed(getAllocator());
    if (time != nullptr) {
        const Api::BIOWrapper bio = api.createWriteBIO();
        if (api.ASN1_TIME_print(bio.get(), time) == 1) {
            bio.readPending(printed);
        } else {
            api.traceLibError("ASN1_TIME_print");
        }
    }
    text.append(printed).append(" (").append(time != nullptr ? textOf(time) : "").append(")");
}

/// Returns whether `later` doesn't lie after `earlier`. One of the two is a certificate's `field`, the other null for
/// now.
bool isNotAhead(const Api& api, const ASN1_TIME* earlier, const ASN1_TIME* later, const char* field,
                const char* otherwise) {
    if (earlier == nullptr && later == nullptr) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "Can't check certificate validity: '" << field << "' not found";
        return true;
    }
    int days = 0;
    int seconds = 0;
    if (api.ASN1_TIME_diff(&days, &seconds, earlier, later) != 1) {
        api.ERR_clear_error();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Warning) << "Can't compare time, invalid time format (" << field << ")";
        return false;
    }
    if (days > 0 || seconds > 0) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << otherwise << " | days:" << days << " seconds:" << seconds;
        return false;
    }
    return true;
}

}  // namespace

CertificateHndl Certificate::create(OwnedCertificate certificate, const Api& api, zemtc::allocator& allocator) {
    return certificate ? zemtc::make_handle<Certificate>(allocator, std::move(certificate), api, allocator) : nullptr;
}

CertificateHndl Certificate::createCertficateFromDER(const void* data, std::size_t length, const Api& api,
                                                     zemtc::allocator& allocator) {
    return parse(data, length, Api::Encoding::DER, api, allocator);
}

CertificateHndl Certificate::createCertficateFromPEM(const void* text, std::size_t length, const Api& api,
                                                     zemtc::allocator& allocator) {
    return parse(text, length, Api::Encoding::PEM, api, allocator);
}

// ---- Names and key

PrincipalHndl Certificate::principalOf(X509_NAME* name, const char* failure) const {
    if (name == nullptr) {
        zemtc::raise<zemtc::runtime_error>(failure);
    }
    auto copy = Provider::own(m_api.X509_NAME_dup(name), m_api.X509_NAME_free);
    if (!copy) {
        zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__));
    }
    return zemtc::make_handle<Principal>(get_allocator(), std::move(copy), m_api, get_allocator());
}

PrincipalHndl Certificate::getSubject() const {
    return m_certificate
               ? principalOf(m_api.X509_get_subject_name(m_certificate.get()), "Unable to retreive certificate subject")
               : nullptr;
}

PrincipalHndl Certificate::getIssuer() const {
    return m_certificate
               ? principalOf(m_api.X509_get_issuer_name(m_certificate.get()), "Unable to retreive certificate issuer")
               : nullptr;
}

zemtc::shared_ptr<X509::PublicKey> Certificate::getPublicKey() const {
    if (!m_certificate) {
        return nullptr;
    }
    OwnedKey key(m_api.check(m_api.X509_get_pubkey(m_certificate.get()), "X509_get_pubkey"), m_api.EVP_PKEY_free);
    return zemtc::make_shared<X509::PublicKey, PublicKey>(get_allocator(), std::move(key), m_api);
}

void Certificate::getDNSNames(zemtc::vector<zemtc::string>& names) const {
    constexpr int SEVERAL_EXTENSIONS = -2;
    names.clear();
    if (!m_certificate) {
        return;
    }
    int criticality = -1;
    const auto alternatives =
        m_api.ownStack(m_api.X509_get_ext_d2i(m_certificate.get(), NID_subject_alt_name, &criticality, nullptr),
                       m_api.GENERAL_NAME_free);
    if (!alternatives) {
        m_api.ERR_clear_error();
        if (criticality > 0) {
            zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__));
        }
        if (criticality == SEVERAL_EXTENSIONS) {
            zemtc::raise<zemtc::runtime_error>("multiple subject_alt_name found in certificate");
        }
    }
    for (const GENERAL_NAME* name : m_api.elementsOf<GENERAL_NAME>(alternatives.get())) {
        if (name->type == GEN_DNS) {
            names.emplace_back(textOf(name->d.dNSName), names.get_allocator());
        }
    }
}

// ---- Validity

void Certificate::getValidity(zemtc::string& text) const {
    if (m_certificate) {
        text = "NotBefore: ";
        appendTime(text, m_api.getX509NotBefore(m_certificate.get()), m_api);
        text += " - NotAfter: ";
        appendTime(text, m_api.getX509NotAfter(m_certificate.get()), m_api);
    }
}

std::uint64_t Certificate::getValidFrom() const {
    return m_certificate ? microsecondsOf(m_api.getX509NotBefore(m_certificate.get()),
                                          "Can't get validFrom: 'notBefore' not found")
                         : 0;
}

std::uint64_t Certificate::getValidTo() const {
    return m_certificate
               ? microsecondsOf(m_api.getX509NotAfter(m_certificate.get()), "Can't get validTo: 'notAfter' not found")
               : 0;
}

bool Certificate::isValidNow() const {
    if (!m_certificate) {
        return false;
    }
    if (m_api.ASN1_TIME_diff == nullptr) {
        return isValidByOwnClock();
    }
    return isNotAhead(m_api, nullptr, m_api.getX509NotBefore(m_certificate.get()), "notBefore",
                      "Certificate not yet valid") &&
           isNotAhead(m_api, m_api.getX509NotAfter(m_certificate.get()), nullptr, "notAfter", "Certificate expired");
}

bool Certificate::isValidByOwnClock() const {
    constexpr std::uint64_t SECOND = 1'000'000;
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "pre OpenSSL 1.0.2: use fallback for valid now check";
    const std::uint64_t now = SystemClient::getSystemMilliTimeUTC() / 1000;
    const std::uint64_t from = getValidFrom() / SECOND;
    const std::uint64_t to = getValidTo() / SECOND;
    if (now < from) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Certificate not yet valid | seconds:" << from - now;
        return false;
    }
    if (to != 0 && to < now) {
        DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "Certificate expired | seconds:" << now - to;
        return false;
    }
    return true;
}

// ---- Encodings

void Certificate::getASN1Encoded(Buffer& der) const {
    if (m_certificate) {
        const Api::BIOWrapper bio = m_api.createWriteBIO();
        m_api.check(m_api.i2d_X509_bio(bio.get(), m_certificate.get()), "i2d_X509_bio");
        bio.readPending(der);
    }
}

void Certificate::getB64Encoded(zemtc::string& text) const {
    if (m_certificate) {
        DynamicBuffer der(get_allocator());
        getASN1Encoded(der);
        Primitive::Base64::encodeInternal(der.get(), der.size_used(), text, false);
    }
}

void Certificate::getPEMEncoded(zemtc::string& text) const {
    if (m_certificate) {
        const Api::BIOWrapper bio = m_api.createWriteBIO();
        m_api.check(m_api.PEM_write_bio_X509(bio.get(), m_certificate.get()), "PEM_write_bio_X509");
        bio.readPending(text);
    }
}

}  // namespace Crypto::X509::OpenSSL
