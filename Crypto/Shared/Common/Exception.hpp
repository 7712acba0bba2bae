// The exceptions of the crypto components. Many are raised by no operation of the client: they exist so that their
// type and number are known when a peer sends them.
//
// `zemtc::tThrow` throws an object as the nearest class that overrides `do_throw`: `SSLException`, a class with a
// transport type of its own, or else `Crypto::Exception`. Handlers tell the others apart by their number.
#pragma once

#include <cstdint>

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "zemt/exception.hpp"

namespace Crypto {

/// Transport type 200.
class Exception : public zemtc::exception {
public:
    /// Any crypto error number. Those with a name here are passed in by the code that raises them; the others stand
    /// with their class below or in ErrorCodes.hpp.
    enum class ErrorCode : std::int32_t {
        EncryptionFailed = 301141,
        DecryptionFailed = 301142,
    };

    Exception() noexcept = default;
    Exception(const char* message, ErrorCode code, const char* file, int line, const void* caller = nullptr) noexcept
        : exception(file, line, static_cast<int>(code), message, caller) {}
    /// Shares the messages of `other`.
    explicit Exception(const zemtc::exception& other) noexcept : exception(other) {}

    ZEMT_DECLARE_EXCEPTION(Exception);
};

/// A class that only fixes the number.
#define CRYPTO_EXCEPTION(Class, Base, number)                           \
    class Class : public Base {                                         \
    public:                                                             \
        Class(const char* message, const char* file, int line) noexcept \
            : Base(message, ErrorCode{number}, file, line) {}           \
    }

/// The base of a group of such classes.
#define CRYPTO_EXCEPTION_GROUP(Class)                                                   \
    class Class : public Exception {                                                    \
    public:                                                                             \
        Class(const char* message, ErrorCode code, const char* file, int line) noexcept \
            : Exception(message, code, file, line) {}                                   \
    }

// ---- Libraries, TLS and encrypted data

// clang-format off
CRYPTO_EXCEPTION(CryptoLibInvalidException,       Exception, 300005);
CRYPTO_EXCEPTION(RootKeyMetadataStorageException, Exception, 301139);
CRYPTO_EXCEPTION(BackupReaderWriterException,     Exception, 301105);
// clang-format on

class InitializationException : public Exception {
public:
    InitializationException(const char* message, const char* file, int line, const void* caller = nullptr) noexcept
        : Exception(message, ErrorCode{301101}, file, line, caller) {}
};

/// A failure of a TLS library. It travels as a plain `Exception`, without the library's code.
class SSLException : public Exception {
public:
    SSLException(const char* message, ErrorCode code, const char* file, int line, std::int32_t libraryErrorCode,
                 bool suppressStackTrace) noexcept
        : Exception(message, code, file, line, suppressStackTrace ? CALLER_SUPPRESS_STACK_TRACE : nullptr),
          m_libraryErrorCode(libraryErrorCode) {}

    std::int32_t getErrorCode() const noexcept { return m_libraryErrorCode; }
    bool isServerError() const noexcept;

    ZEMT_THROW_AS(SSLException);

private:
    std::int32_t m_libraryErrorCode;
};

class AppDataEncryptionException : public Exception {
public:
    explicit AppDataEncryptionException(const zemtc::exception& other) noexcept : Exception(other) {}
};

class AppDataEncryptionKeyNotFoundException : public AppDataEncryptionException {
public:
    using AppDataEncryptionException::AppDataEncryptionException;
};

// ---- Root keys

/// Transport type 201.
class RootKeyStoreException : public Exception {
public:
    RootKeyStoreException() noexcept = default;
    RootKeyStoreException(const char* message, ErrorCode code, const char* file, int line, const void* caller,
                          std::int32_t plimsecErrorCode) noexcept
        : Exception(message, code, file, line, caller), m_plimsecErrorCode(plimsecErrorCode) {}

    /// The return code of the secure store in the file system.
    std::int32_t getPlimsecErrorCode() const noexcept { return m_plimsecErrorCode; }

    ZEMT_DECLARE_EXCEPTION(RootKeyStoreException);

private:
    std::int32_t m_plimsecErrorCode = 0;
};

/// A failure that the secure store reported, with a transport type of its own.
#define CRYPTO_PLIMSEC_EXCEPTION(Class, number)                                                          \
    class Class : public RootKeyStoreException {                                                         \
    public:                                                                                              \
        Class() noexcept = default;                                                                      \
        Class(const char* message, const char* file, int line, const void* caller,                       \
              std::int32_t plimsecErrorCode) noexcept                                                    \
            : RootKeyStoreException(message, ErrorCode{number}, file, line, caller, plimsecErrorCode) {} \
        ZEMT_DECLARE_EXCEPTION(Class);                                                                   \
    }

/// A failure of the root key store that the secure store has no code for.
#define CRYPTO_ROOT_KEY_STORE_EXCEPTION(Class, number)                                                \
    class Class : public RootKeyStoreException {                                                      \
    public:                                                                                           \
        Class(const char* message, const char* file, int line, const void* caller = nullptr) noexcept \
            : RootKeyStoreException(message, ErrorCode{number}, file, line, caller, -1) {}            \
    }

/// A failure of the key manager, with the caller's number and a transport type of its own.
#define CRYPTO_KEY_MANAGER_EXCEPTION(Class)                                             \
    class Class : public Exception {                                                    \
    public:                                                                             \
        Class() noexcept = default;                                                     \
        Class(const char* message, const char* file, int line, ErrorCode code) noexcept \
            : Exception(message, code, file, line) {}                                   \
        ZEMT_DECLARE_EXCEPTION(Class);                                                  \
    }

/// A failure of a key backup, with the caller's number.
#define CRYPTO_BACKUP_EXCEPTION(Class)                                                  \
    class Class : public Exception {                                                    \
    public:                                                                             \
        Class(const char* message, const char* file, int line, ErrorCode code) noexcept \
            : Exception(message, code, file, line) {}                                   \
    }

// clang-format off
CRYPTO_PLIMSEC_EXCEPTION(RootKeyStoreRecordNotFoundException,      301103);
CRYPTO_PLIMSEC_EXCEPTION(RootKeyStoreInvalidFormatException,       301104);
CRYPTO_PLIMSEC_EXCEPTION(RootKeyStoreInvalidGlobalKeyException,    301138);
CRYPTO_ROOT_KEY_STORE_EXCEPTION(RootKeyStoreRecordExistsException, 301152);
CRYPTO_ROOT_KEY_STORE_EXCEPTION(RootKeyStorePropagationException,  301153);
// clang-format on
CRYPTO_KEY_MANAGER_EXCEPTION(RootKeyManagerKeyException);
CRYPTO_KEY_MANAGER_EXCEPTION(RootKeyManagerKeyStoreException);
CRYPTO_BACKUP_EXCEPTION(RootKeysBackupException);
CRYPTO_BACKUP_EXCEPTION(RootKeysBackupInvalidPassPhraseException);
CRYPTO_BACKUP_EXCEPTION(RootKeysBackupInvalidChecksumException);

// ---- Credentials

CRYPTO_EXCEPTION_GROUP(CredentialStoreException);
// clang-format off
CRYPTO_EXCEPTION(CredentialNotFoundException,      CredentialStoreException, 301107);
CRYPTO_EXCEPTION(UserNotFoundException,            CredentialStoreException, 301108);
CRYPTO_EXCEPTION(CredentialNotStoredException,     CredentialStoreException, 301109);
CRYPTO_EXCEPTION(CredentialNotUpdatedException,    CredentialStoreException, 301110);
CRYPTO_EXCEPTION(CredentialAlreadyExistsException, CredentialStoreException, 301111);
CRYPTO_EXCEPTION(CredentialNotDeletedException,    CredentialStoreException, 301112);
CRYPTO_EXCEPTION(CredentialDecryptionException,    CredentialStoreException, 301113);
// clang-format on

// ---- Certificates, public keys and their stores

CRYPTO_EXCEPTION_GROUP(CertificateAdministrationException);
// clang-format off
CRYPTO_EXCEPTION(PSEStoreAlreadyExistsException,                 CertificateAdministrationException, 301124);
CRYPTO_EXCEPTION(PSEStorePurposeDoesNotExistsException,          CertificateAdministrationException, 301128);
CRYPTO_EXCEPTION(PSEStoreAlreadyInUseByOtherPurposeException,    CertificateAdministrationException, 301129);
CRYPTO_EXCEPTION(PSEStoreBlockedByIniFileException,              CertificateAdministrationException, 301130);
CRYPTO_EXCEPTION(PSEStoreNotAssignedToSuchPurposeException,      CertificateAdministrationException, 301131);
CRYPTO_EXCEPTION(PSEStoreNotAssignedToAnyPurposeException,       CertificateAdministrationException, 301137);
CRYPTO_EXCEPTION(PSEStoreDoesNotContainSuchCertificateException, CertificateAdministrationException, 301127);
CRYPTO_EXCEPTION(CertificateDefinitionInvalidException,          CertificateAdministrationException, 301116);
CRYPTO_EXCEPTION(CertificateStoreEntryIncompleteException,       CertificateAdministrationException, 301117);
CRYPTO_EXCEPTION(CertificateAssignedToPSEException,              CertificateAdministrationException, 301118);
CRYPTO_EXCEPTION(DecryptingPrivateKeyFailedException,            CertificateAdministrationException, 301133);
CRYPTO_EXCEPTION(SetOwnCertificateException,                     CertificateAdministrationException, 301119);
CRYPTO_EXCEPTION(SetOwnCertificateMissingCertificateException,   CertificateAdministrationException, 301120);
CRYPTO_EXCEPTION(SetOwnCertificateIncompleteChainException,      CertificateAdministrationException, 301121);
CRYPTO_EXCEPTION(SetOwnCertificateInvalidChainException,         CertificateAdministrationException, 301122);
CRYPTO_EXCEPTION(SetOwnCertificateDanglingCertificatesException, CertificateAdministrationException, 301123);
CRYPTO_EXCEPTION(SetOwnCertificateExpiredChainException,         CertificateAdministrationException, 301193);
CRYPTO_EXCEPTION(UnsetOwnCertificateException,                   CertificateAdministrationException, 301194);
CRYPTO_EXCEPTION(EncryptingPrivateKeyFailedException,            CertificateAdministrationException, 301132);
CRYPTO_EXCEPTION(CertificateAlreadyExpiredException,             CertificateAdministrationException, 301135);
CRYPTO_EXCEPTION(MissingPrivateKeyException,                     CertificateAdministrationException, 301136);
CRYPTO_EXCEPTION(AddCertificateException,                        CertificateAdministrationException, 301134);
CRYPTO_EXCEPTION(PurposeObjectDoesNotExistException,             CertificateAdministrationException, 301179);
CRYPTO_EXCEPTION(ObjectAlreadyInUseByOtherPSEStoreException,     CertificateAdministrationException, 301180);
CRYPTO_EXCEPTION(InvalidHostnameException,                       CertificateAdministrationException, 301181);
CRYPTO_EXCEPTION(PSEStoreHasNoOtherObjectsException,             CertificateAdministrationException, 301182);
CRYPTO_EXCEPTION(PSEStoreHasNoOtherHostsException,               CertificateAdministrationException, 301183);
CRYPTO_EXCEPTION(PublicKeyDefinitionInvalidException,            CertificateAdministrationException, 301205);
CRYPTO_EXCEPTION(PSEStoreDoesNotContainSuchPublicKeyException,   CertificateAdministrationException, 301213);
CRYPTO_EXCEPTION(ManagedPSELoadContentException,                 CertificateAdministrationException, 301234);
CRYPTO_EXCEPTION(ManagedPSERefreshException,                     CertificateAdministrationException, 301235);
// clang-format on

class PSEStoreDoesNotExistException : public CertificateAdministrationException {
public:
    PSEStoreDoesNotExistException(const zemtc::string& name, const char* file, int line) noexcept;
    PSEStoreDoesNotExistException(std::uint64_t id, const char* file, int line) noexcept;
};

class PSEStoreAssignedCredentialException : public CertificateAdministrationException {
public:
    PSEStoreAssignedCredentialException(const zemtc::string& name, const char* file, int line) noexcept;
};

class CertificateDoesNotExistException : public CertificateAdministrationException {
public:
    CertificateDoesNotExistException(const char* message, const char* file, int line) noexcept;
    CertificateDoesNotExistException(std::uint64_t id, const char* file, int line) noexcept;
    CertificateDoesNotExistException(const zemtc::string& name, const char* file, int line) noexcept;
};

class CertificateAlreadyExistsException : public CertificateAdministrationException {
public:
    /// `message` may use `$certID$` and `$identifier$`. `identifier` is kept as a pointer: pass a literal.
    CertificateAlreadyExistsException(const char* message, std::uint64_t certId, const char* identifier,
                                      const char* file, int line) noexcept;

    std::uint64_t getCertificateId() const noexcept { return m_certificateId; }
    const char* getIdentifier() const noexcept { return m_identifier; }

private:
    std::uint64_t m_certificateId;
    const char* m_identifier;
};

class PublicKeyDoesNotExistException : public CertificateAdministrationException {
public:
    PublicKeyDoesNotExistException(const zemtc::string& name, const char* file, int line) noexcept;
    PublicKeyDoesNotExistException(std::uint64_t id, const char* file, int line) noexcept;
};

class CertificateFileAccessException : public CertificateAdministrationException {
public:
    CertificateFileAccessException(const char* filePath, int systemReturnCode, const char* file, int line) noexcept;
};

// ---- Token exchange

CRYPTO_EXCEPTION_GROUP(TokenExchangeException);
CRYPTO_EXCEPTION(TokenExchangerInvalidException, TokenExchangeException, 301236);

// ---- The secure store in database tables

CRYPTO_EXCEPTION_GROUP(SqlSecureStoreException);
// clang-format off
CRYPTO_EXCEPTION(EncryptionKeyException,               SqlSecureStoreException, 301143);
CRYPTO_EXCEPTION(EncryptionFailedException,            SqlSecureStoreException, 301141);
CRYPTO_EXCEPTION(DecryptionFailedException,            SqlSecureStoreException, 301142);
CRYPTO_EXCEPTION(FailedToCheckTableExistenceException, SqlSecureStoreException, 301144);
CRYPTO_EXCEPTION(FailedToCreateTableException,         SqlSecureStoreException, 301145);
CRYPTO_EXCEPTION(FailedToDropTableException,           SqlSecureStoreException, 301146);
CRYPTO_EXCEPTION(FailedToInsertIntoTableException,     SqlSecureStoreException, 301147);
CRYPTO_EXCEPTION(FailedToSelectFromTableException,     SqlSecureStoreException, 301148);
CRYPTO_EXCEPTION(FailedToDeleteFromTableException,     SqlSecureStoreException, 301149);
CRYPTO_EXCEPTION(EntryNotFoundException,               SqlSecureStoreException, 301151);
// clang-format on

#undef CRYPTO_EXCEPTION
#undef CRYPTO_EXCEPTION_GROUP
#undef CRYPTO_PLIMSEC_EXCEPTION
#undef CRYPTO_ROOT_KEY_STORE_EXCEPTION
#undef CRYPTO_KEY_MANAGER_EXCEPTION
#undef CRYPTO_BACKUP_EXCEPTION

}  // namespace Crypto
