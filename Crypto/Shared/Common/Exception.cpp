#include "Crypto/Shared/Common/Exception.hpp"

#include <algorithm>

#include "zemt/string.hpp"

namespace Crypto {

using zemtc::message_argument;
using zemtc::msgarg_text;

ZEMT_DEFINE_EXCEPTION(Exception, 200);
ZEMT_DEFINE_EXCEPTION(RootKeyStoreRecordNotFoundException, 202);
ZEMT_DEFINE_EXCEPTION(RootKeyStoreException, 201);
ZEMT_DEFINE_EXCEPTION(RootKeyStoreInvalidFormatException, 203);
ZEMT_DEFINE_EXCEPTION(RootKeyStoreInvalidGlobalKeyException, 204);
ZEMT_DEFINE_EXCEPTION(RootKeyManagerKeyException, 205);
ZEMT_DEFINE_EXCEPTION(RootKeyManagerKeyStoreException, 206);

namespace {

struct CodeRange {
    std::int32_t first;
    std::int32_t last;
};

// clang-format off
/// The codes of the Ferrocrypt library that are no server errors.
constexpr CodeRange OTHER_THAN_SERVER_ERRORS[] = {
    {0x20000100, 0x20000101},
    {0x20000200, 0x20000201},
    {0x20000300, 0x2000030C},
    {0x2000030E, 0x20000313},
    {0x20000420, 0x20000423},
    {0x20000504, 0x20000504},
    {0x20000512, 0x2000051E},
    {0x20001000, 0x20001000},
    {0x20001010, 0x20001010},
    {0x20001020, 0x20001022},
    {0x20001030, 0x20001030},
    {0x20001040, 0x20001049},
    {0x20001050, 0x20001051},
    {0x20001060, 0x20001060},
    {0x20001070, 0x20001071},
    {0x20001080, 0x20001080},
    {0x20001090, 0x20001090},
    {0x20001100, 0x20001101},
    {0x20001111, 0x20001116},
};
// clang-format on

constexpr Exception::ErrorCode CERTIFICATE_DOES_NOT_EXIST{301114};
constexpr Exception::ErrorCode CERTIFICATE_ALREADY_EXISTS{301115};
constexpr Exception::ErrorCode PSE_STORE_DOES_NOT_EXIST{301125};
constexpr Exception::ErrorCode PUBLIC_KEY_DOES_NOT_EXIST{301206};
constexpr Exception::ErrorCode PSE_STORE_ASSIGNED_CREDENTIAL{301217};
constexpr Exception::ErrorCode CERTIFICATE_FILE_ACCESS{301227};

}  // namespace

bool SSLException::isServerError() const noexcept {
    return std::ranges::none_of(OTHER_THAN_SERVER_ERRORS, [this](CodeRange range) {
        return m_libraryErrorCode >= range.first && m_libraryErrorCode <= range.last;
    });
}

PSEStoreDoesNotExistException::PSEStoreDoesNotExistException(const zemtc::string& name, const char* file,
                                                             int line) noexcept
    : CertificateAdministrationException("No PSE store entry with name $pseStoreName$ found", PSE_STORE_DOES_NOT_EXIST,
                                         file, line) {
    *this << msgarg_text("pseStoreName", name.c_str());
}

PSEStoreDoesNotExistException::PSEStoreDoesNotExistException(std::uint64_t id, const char* file, int line) noexcept
    : CertificateAdministrationException("No PSE store entry with ID $pseStoreID$ found", PSE_STORE_DOES_NOT_EXIST,
                                         file, line) {
    *this << message_argument("pseStoreID", id);
}

PSEStoreAssignedCredentialException::PSEStoreAssignedCredentialException(const zemtc::string& name, const char* file,
                                                                         int line) noexcept
    : CertificateAdministrationException("PSE store associated with credentials", PSE_STORE_ASSIGNED_CREDENTIAL, file,
                                         line) {
    *this << msgarg_text("pseStoreName", name.c_str());
}

CertificateDoesNotExistException::CertificateDoesNotExistException(const char* message, const char* file,
                                                                   int line) noexcept
    : CertificateAdministrationException(message, CERTIFICATE_DOES_NOT_EXIST, file, line) {}

CertificateDoesNotExistException::CertificateDoesNotExistException(std::uint64_t id, const char* file,
                                                                   int line) noexcept
    : CertificateDoesNotExistException("Certificate with ID $certID$ does not exist", file, line) {
    *this << message_argument("certID", id);
}

CertificateDoesNotExistException::CertificateDoesNotExistException(const zemtc::string& name, const char* file,
                                                                   int line) noexcept
    : CertificateDoesNotExistException("Certificate with name '$certName$' does not exist", file, line) {
    *this << msgarg_text("certName", name.c_str());
}

CertificateAlreadyExistsException::CertificateAlreadyExistsException(const char* message, std::uint64_t certId,
                                                                     const char* identifier, const char* file,
                                                                     int line) noexcept
    : CertificateAdministrationException(message, CERTIFICATE_ALREADY_EXISTS, file, line),
      m_certificateId(certId),
      m_identifier(identifier) {
    *this << message_argument("certID", static_cast<std::int64_t>(certId)) << msgarg_text("identifier", identifier);
}

PublicKeyDoesNotExistException::PublicKeyDoesNotExistException(const zemtc::string& name, const char* file,
                                                               int line) noexcept
    : CertificateAdministrationException("No public key with name $publicKeyName$ found", PUBLIC_KEY_DOES_NOT_EXIST,
                                         file, line) {
    *this << msgarg_text("publicKeyName", name.c_str());
}

PublicKeyDoesNotExistException::PublicKeyDoesNotExistException(std::uint64_t id, const char* file, int line) noexcept
    : CertificateAdministrationException("No public key with ID $publicKeyId$ found", PUBLIC_KEY_DOES_NOT_EXIST, file,
                                         line) {
    *this << message_argument("publicKeyId", id);
}

CertificateFileAccessException::CertificateFileAccessException(const char* filePath, int systemReturnCode,
                                                               const char* file, int line) noexcept
    : CertificateAdministrationException("Failed to access certificate file at $filePath$: rc=$sysrc$ ($sysmsg$)",
                                         CERTIFICATE_FILE_ACCESS, file, line) {
    *this << msgarg_text("filePath", filePath) << zemtc::msgarg_sysrc(systemReturnCode);
}

}  // namespace Crypto
