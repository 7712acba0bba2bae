#pragma once

#include "zemt/impl/windows_security.hpp"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace Crypto::Provider {

/// The process's table of Windows' cryptographic functions. Any thread may call through it; a test may replace entries
/// while no other thread runs.
class MSCryptoAPI {
public:
    /// Returns the table, whether or not it could be loaded. Loading is tried once, and other threads wait for it. The
    /// first call throws `zemtc::runtime_error` when FIPS mode is asked for and Windows is not in it.
    static MSCryptoAPI& getInstance();

    /// Binds the functions and checks the FIPS mode. Returns false when a library or a function is missing.
    bool load();
    bool isInitialized() const noexcept { return m_isInitialized; }

    /// Returns "Windows 10.0" and the like; to a program without a manifest Windows says that it is 6.2.
    static const char* getWindowsVersion() noexcept;
    bool isFipsModeActive() const;

    /// Appends the system's text for an error or a status.
    static void appendErrorText(DWORD error, zemtc::string& text);
    /// Appends the text of the thread's last error, and returns that error.
    static DWORD getLastErrorText(zemtc::string& text);
    /// Throws `zemtc::runtime_error` with the name of the call that failed and the thread's last error.
    [[noreturn]] static void throwLastError(const char* method, zemtc::call_site site = zemtc::call_site());

    // Bound by `load`.
    decltype(&::CryptAcquireContextA) CryptAcquireContextA = nullptr;
    decltype(&::CryptReleaseContext) CryptReleaseContext = nullptr;
    decltype(&::CryptImportKey) CryptImportKey = nullptr;
    decltype(&::CryptDestroyKey) CryptDestroyKey = nullptr;
    decltype(&::CryptDuplicateKey) CryptDuplicateKey = nullptr;
    decltype(&::CryptDecrypt) CryptDecrypt = nullptr;
    decltype(&::CryptEncrypt) CryptEncrypt = nullptr;
    decltype(&::CryptSetKeyParam) CryptSetKeyParam = nullptr;
    decltype(&::CertFreeCertificateContext) CertFreeCertificateContext = nullptr;
    FREE_CREDENTIALS_HANDLE_FN FreeCredentialsHandle = nullptr;
    QUERY_SECURITY_PACKAGE_INFO_FN_A QuerySecurityPackageInfoA = nullptr;
    ENCRYPT_MESSAGE_FN EncryptMessage = nullptr;
    DECRYPT_MESSAGE_FN DecryptMessage = nullptr;
    ACQUIRE_CREDENTIALS_HANDLE_FN_A AcquireCredentialsHandleA = nullptr;
    QUERY_CONTEXT_ATTRIBUTES_FN_A QueryContextAttributesA = nullptr;
    INITIALIZE_SECURITY_CONTEXT_FN_A InitializeSecurityContextA = nullptr;
    ACCEPT_SECURITY_CONTEXT_FN AcceptSecurityContext = nullptr;
    FREE_CONTEXT_BUFFER_FN FreeContextBuffer = nullptr;
    DELETE_SECURITY_CONTEXT_FN DeleteSecurityContext = nullptr;

    // Imported like any other function, and here only so that a test can stand in for them.
    decltype(&::BCryptGetFipsAlgorithmMode) BCryptGetFipsAlgorithmMode = ::BCryptGetFipsAlgorithmMode;
    decltype(&::BCryptGetProperty) BCryptGetProperty = ::BCryptGetProperty;
    decltype(&::BCryptImportKeyPair) BCryptImportKeyPair = ::BCryptImportKeyPair;
    decltype(&::BCryptEncrypt) BCryptEncrypt = ::BCryptEncrypt;
    decltype(&::BCryptDecrypt) BCryptDecrypt = ::BCryptDecrypt;
    decltype(&::CryptDecodeObjectEx) CryptDecodeObjectEx = ::CryptDecodeObjectEx;
    decltype(&::CryptEncodeObjectEx) CryptEncodeObjectEx = ::CryptEncodeObjectEx;
    decltype(&::CryptGenKey) CryptGenKey = ::CryptGenKey;
    decltype(&::CryptFindCertificateKeyProvInfo) CryptFindCertificateKeyProvInfo = ::CryptFindCertificateKeyProvInfo;
    decltype(&::PFXImportCertStore) PFXImportCertStore = ::PFXImportCertStore;
    decltype(&::CertDeleteCertificateFromStore) CertDeleteCertificateFromStore = ::CertDeleteCertificateFromStore;

private:
    bool bindFunctions() noexcept;

    bool m_isInitialized = false;
};

}  // namespace Crypto::Provider
