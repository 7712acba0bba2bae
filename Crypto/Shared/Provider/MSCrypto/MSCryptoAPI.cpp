#include "Crypto/Shared/Provider/MSCrypto/MSCryptoAPI.hpp"

#include <array>
#include <cstdio>
#include <utility>

#include "BasisClient/System/SystemErrorText.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/DefaultConfiguration.hpp"

namespace Crypto::Provider {
namespace {

using ErrorText = std::array<char, 1024>;

ErrorText textOf(DWORD error) noexcept {
    ErrorText text;
    DiagnoseClient::getSystemErrorMessage(static_cast<int>(error), text.data(), text.size());
    return text;
}

/// The library stays loaded, and is never taken from the working directory.
HMODULE loadSystemLibrary(const char* name) noexcept {
    return ::LoadLibraryExA(name, nullptr, LOAD_LIBRARY_SEARCH_SYSTEM32);
}

template <class Function>
bool getProcAddress(HMODULE library, const char* name, Function& function) noexcept {
    function = reinterpret_cast<Function>(reinterpret_cast<void (*)()>(::GetProcAddress(library, name)));
    return function != nullptr;
}

}  // namespace

MSCryptoAPI& MSCryptoAPI::getInstance() {
    static MSCryptoAPI api;
    // After an exception the last line is run again, and must not load then.
    static bool isTried = false;
    [[maybe_unused]] static const bool once = std::exchange(isTried, true) || api.load();
    return api;
}

bool MSCryptoAPI::bindFunctions() noexcept {
    const HMODULE advapi32 = loadSystemLibrary("advapi32");
    const HMODULE crypt32 = loadSystemLibrary("crypt32");
    const HMODULE secur32 = loadSystemLibrary("secur32.dll");
#define BIND(library, function) getProcAddress(library, #function, function)
    // clang-format off
    return advapi32 != nullptr && crypt32 != nullptr && secur32 != nullptr &&
           BIND(advapi32, CryptReleaseContext) &&
           BIND(advapi32, CryptAcquireContextA) &&
           BIND(advapi32, CryptSetKeyParam) &&
           BIND(advapi32, CryptImportKey) &&
           BIND(advapi32, CryptDestroyKey) &&
           BIND(advapi32, CryptDuplicateKey) &&
           BIND(advapi32, CryptDecrypt) &&
           BIND(advapi32, CryptEncrypt) &&
           BIND(crypt32, CertFreeCertificateContext) &&
           BIND(secur32, DeleteSecurityContext) &&
           BIND(secur32, FreeCredentialsHandle) &&
           BIND(secur32, EncryptMessage) &&
           BIND(secur32, DecryptMessage) &&
           BIND(secur32, QuerySecurityPackageInfoA) &&
           BIND(secur32, AcquireCredentialsHandleA) &&
           BIND(secur32, QueryContextAttributesA) &&
           BIND(secur32, InitializeSecurityContextA) &&
           BIND(secur32, AcceptSecurityContext) &&
           BIND(secur32, FreeContextBuffer);
    // clang-format on
#undef BIND
}

bool MSCryptoAPI::load() {
    if (m_isInitialized) {
        return true;
    }
    if (!bindFunctions()) {
        return false;
    }
    if (DefaultConfiguration::isFipsRequested() && !isFipsModeActive()) {
        constexpr const char* REFUSAL = "FIPS requested, but local Windows is not configured to use FIPS algorithms";
        DIAGNOSE_TRACE(TRACE_CRYPTO, Error) << REFUSAL;
        zemtc::raise<zemtc::runtime_error>(REFUSAL);
    }
    DIAGNOSE_TRACE(TRACE_CRYPTO, Info) << "loading of MSCrypto completed: " << getWindowsVersion();
    m_isInitialized = true;
    return true;
}

const char* MSCryptoAPI::getWindowsVersion() noexcept {
    static const auto version = [] {
        OSVERSIONINFOA system{};
        system.dwOSVersionInfoSize = sizeof system;
        ::GetVersionExA(&system);
        std::array<char, 32> text{};
        std::snprintf(text.data(), text.size(), "Windows %lu.%lu", system.dwMajorVersion, system.dwMinorVersion);
        return text;
    }();
    return version.data();
}

bool MSCryptoAPI::isFipsModeActive() const {
    BOOLEAN isActive = FALSE;
    if (const NTSTATUS status = BCryptGetFipsAlgorithmMode(&isActive); status != 0) {
        zemtc::raise<zemtc::runtime_error>("Error checking FIPS mode: $RC$", zemtc::message_argument("RC", status));
    }
    return isActive != FALSE;
}

void MSCryptoAPI::appendErrorText(DWORD error, zemtc::string& text) {
    text.append(textOf(error).data());
}

DWORD MSCryptoAPI::getLastErrorText(zemtc::string& text) {
    const DWORD error = ::GetLastError();
    appendErrorText(error, text);
    return error;
}

void MSCryptoAPI::throwLastError(const char* method, zemtc::call_site site) {
    const DWORD error = ::GetLastError();
    zemtc::raise<zemtc::runtime_error>({"Error occurred in $method$ [$ERRNO$]: $text$", site},
                                       zemtc::msgarg_text("method", method), zemtc::message_argument("ERRNO", error),
                                       zemtc::msgarg_text("text", textOf(error).data()));
}

}  // namespace Crypto::Provider
